#include "storage/command/enclosure_commands.hpp"

#include "storage/common/conversion.hpp"

namespace {

/// Adds a version to a text, unless it is empty.
void add(std::string& text, unsigned& count, const std::string& version) {
  if (version.empty()) return;
  if (count != 0) text += ", ";
  text += "(" + std::to_string(++count) + ") " + version;
}

using Version = std::array<std::uint8_t, 4>;

}  // namespace

std::string ReadEnclosureConfigurationDiagnosticPage::getSEPRevisionLevel() const {
  return Conversion::hexToVersion(result().part<Version>(44));
}

std::size_t ReadEnclosureConfigurationDiagnosticPage::elements(std::size_t kind) const {
  const std::size_t list = 12 + result().part<std::uint8_t>(11);
  return result().part<std::uint8_t>(list + 4 * kind + 1);
}

std::array<std::string, 7> ReadEnclosureSubcomponentVersions::getEnclosureSubcomponentVersions() const {
  struct Part {
    std::uint8_t tag;
    std::uint8_t other1;
    std::uint8_t kind;
    std::uint8_t other2;
    Version version;
  };
  std::array<std::string, 7> versions;
  std::array<unsigned, 7> counts{};
  for (std::size_t i = 0; i < 20; ++i) {
    const auto part = result().part<Part>(4 + i * sizeof(Part));
    if (part.tag != 0x10) break;
    if (part.kind < versions.size())
      add(versions[part.kind], counts[part.kind], Conversion::hexToVersion(part.version));
  }
  return versions;
}

std::array<std::string, 22> ReadEnclosureSubcomponentVersions2::getEnclosureSubcomponentVersions(
    const ReadEnclosureConfigurationDiagnosticPage& configuration) const {
  // Each kind has a descriptor of its own, then one for each part. All parts of a kind have descriptors of one length.
  constexpr std::size_t header = 4;
  const auto text_length = [&](std::size_t descriptor) { return result().part<std::uint8_t>(descriptor + 3); };
  const auto version = [&](std::size_t descriptor) {
    return Conversion::hexToVersion(result().part<Version>(descriptor + header));
  };
  constexpr std::size_t port_a_link_module = 6, port_b_link_module = 12;
  constexpr auto has_version = [](std::size_t kind) {
    for (const std::size_t with : {3, 4, 5, 6, 10, 12, 16, 18, 19})
      if (kind == with) return true;
    return false;
  };

  std::array<std::string, 22> versions;
  std::size_t descriptor = sizeof(DiagnosticPageHeader);
  for (std::size_t kind = 0; kind < versions.size(); ++kind) {
    const std::size_t count = configuration.elements(kind);
    const std::size_t first = descriptor + header + text_length(descriptor);
    const std::size_t step = header + text_length(first);
    unsigned counted = 0;
    if (has_version(kind) && count != 0 && text_length(descriptor) != 0)
      add(versions[kind], counted, version(descriptor));
    else if (has_version(kind) && text_length(first) != 0)
      for (std::size_t i = 0; i < count; ++i) add(versions[kind], counted, version(first + i * step));
    descriptor = first + count * step;
  }
  // One of the two link modules can be missing from the page.
  auto& a = versions[port_a_link_module];
  auto& b = versions[port_b_link_module];
  if (a.empty())
    a = b;
  else if (b.empty())
    b = a;
  return versions;
}
