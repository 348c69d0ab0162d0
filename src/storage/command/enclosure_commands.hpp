// What an enclosure processor tells of the parts of its enclosure. Versions come as texts, one for each kind of part:
// "(1) 1.20, (2) 1.21", or empty when the enclosure has none of them.
#pragma once

#include "storage/command/scsi_commands.hpp"

struct DiagnosticPageHeader {
  std::uint8_t page;
  std::uint8_t others[3];
  be32 generation;
};

class ReadEnclosureConfigurationDiagnosticPage
    : public SCSIQuery<DiagnosticPageHeader, 1032, 0x1C, 1, 0x01, 0x04, 0x0C, 0> {
 public:
  std::string getSEPRevisionLevel() const;
  /// How many parts there are of a kind, by its place in the enclosure's list.
  std::size_t elements(std::size_t kind) const;
};

/// For processors that list their parts by number.
class ReadEnclosureSubcomponentVersions : public SCSIQuery<be32, 164, 0x3C, 1, 0xD0, 0, 0, 0, 0, 0, 164, 0> {
 public:
  std::array<std::string, 7> getEnclosureSubcomponentVersions() const;
};

/// For processors that describe their parts by SES pages.
class ReadEnclosureSubcomponentVersions2 : public SCSIQuery<DiagnosticPageHeader, 1032, 0x1C, 1, 0x07, 0x04, 0x08, 0> {
 public:
  std::array<std::string, 22> getEnclosureSubcomponentVersions(
      const ReadEnclosureConfigurationDiagnosticPage& configuration) const;
};
