// Which hosts a storage system lets in, and how it treats each of them. The commands carry its key, if it has one.
#pragma once

#include "storage/command/scsi_commands.hpp"

using AccessKey = std::array<std::uint8_t, 8>;

template <std::uint8_t Action, MadeOfBytes Record, std::uint32_t Length>
class AccessControlQuery : public Query<ScsiCommand, Record> {
 public:
  explicit AccessControlQuery(const AccessKey& key = {})
      : Query<ScsiCommand, Record>(Length, bytes_of(Block{.key = key})) {
    this->Request().hasSecret = true;
  }

 private:
  struct Block {
    std::uint8_t operation = 0x86;
    std::uint8_t action = Action;
    AccessKey key;
    be32 length = Length;
    std::uint8_t others[2]{};
  };
};

struct AccessControlList {
  std::uint8_t others1;
  std::uint8_t result;  ///< in bit 0
  be16 count;
  std::uint8_t others2[28];
};
struct AccessControlEntry {
  std::uint8_t others1[8];
  std::uint8_t identifier[8];
  std::uint8_t others2[24];
};
class SSP1ReportACL : public AccessControlQuery<0x00, AccessControlList, 2568> {
 public:
  using AccessControlQuery::AccessControlQuery;
  std::vector<AccessControlEntry> entries() const;

 protected:
  bool sendCommand(SCSIDevice& device) override;
};

struct HostModeHeader {
  be32 length;      ///< of what follows
  be32 generation;  ///< of the settings
};

struct HostMode {
  std::uint8_t number;
  std::uint8_t others[3];
  char name[16];
};
struct HostAttribute {
  std::uint8_t mode;
  std::uint8_t flags;  ///< only bit 7 can be set
  std::uint8_t others1[6];
  std::uint8_t identifier[8];
  char name[16];
  std::uint8_t value[4];
  std::uint8_t others2[4];
};

template <std::uint8_t Action, MadeOfBytes Entry, std::uint32_t Length>
class ReportHosts : public AccessControlQuery<Action, HostModeHeader, Length> {
 public:
  using AccessControlQuery<Action, HostModeHeader, Length>::AccessControlQuery;
  std::vector<Entry> entries() const {
    constexpr std::uint32_t counted = sizeof(HostModeHeader::generation);  // in the length, before the entries
    const std::uint32_t length = std::max(this->result()->length.value(), counted) - counted;
    return this->result().template records<Entry>(sizeof(HostModeHeader), length);
  }
};
/// The modes that the system has for hosts.
using ReportHostModes = ReportHosts<0x18, HostMode, 2588>;
using ReportHostAttributes = ReportHosts<0x19, HostAttribute, 5088>;

/// Sets the attributes of a host, all or none: with more than 127 nothing is sent. Their values can't be set. The
/// generation is the one that was read with them.
class MaintainHostAttributes : public ScsiCommand {
 public:
  MaintainHostAttributes(const std::vector<HostAttribute>& attributes, const std::array<std::uint8_t, 8>& host,
                         std::uint32_t generation, const AccessKey& key = {});

 protected:
  bool sendCommand(SCSIDevice& device) override {
    Request().data = data_;
    return ScsiCommand::sendCommand(device);
  }

 private:
  std::vector<std::uint8_t> data_;
};
