// What a controller lists, asked by a command. The handles of the same devices come from system/logical_devices.hpp and
// system/physical_devices.hpp.
#pragma once

#include "storage/command/command.hpp"
#include "storage/system/listed_devices.hpp"

struct ListedLun {
  LunAddress lun;
  std::uint8_t others[16];  ///< of a logical drive the identifier of its volume
};

/// Fails, too, when the controller answers with a list of another form.
template <std::uint8_t Opcode, std::uint8_t Form, MadeOfBytes Entry>
class ReportLuns : public ScsiCommand {
 public:
  std::vector<Entry> entries() const { return Core::SysMod::entries_in<Entry>(list_); }

 protected:
  bool sendCommand(SCSIDevice& device) override {
    const auto ask = [&](std::vector<std::uint8_t> block, host::Bytes buffer) {
      return receive(device, std::move(block), buffer) && record_at<Core::SysMod::ListHeader>(buffer).form == Form;
    };
    list_ = Core::SysMod::list_of(ask, Opcode, Form);
    return static_cast<bool>(list_);
  }

 private:
  Reply<Core::SysMod::ListHeader> list_;
};
using ReportLogicalLuns = ReportLuns<0xC2, 0, LunAddress>;
using ReportLogicalLunsEx = ReportLuns<0xC2, 1, ListedLun>;
using ReportPhysicalLunsType2 = ReportLuns<0xC3, 2, ListedLun>;
