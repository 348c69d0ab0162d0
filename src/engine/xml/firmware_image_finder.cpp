#include "engine/xml/firmware_image_finder.hpp"

#include <algorithm>
#include <cstdint>
#include <map>
#include <string_view>

#include "base/text.hpp"
#include "engine/runtime/extensions.hpp"
#include "engine/runtime/files.hpp"

namespace KestroComponent {
namespace {

using Records = std::map<char, std::string>;

Records records_of(const std::string& path) {
  const std::string name = FileManager::FileInterface::basename(path);
  const std::string_view digits = std::string_view(name).substr(0, name.find('.'));
  Records records;
  char key = 0;
  for (std::size_t at = 0; at + 2 <= digits.size(); at += 2) {
    const char byte = static_cast<char>(leading_number<std::uint32_t>(digits.substr(at, 2), 16));
    if (key && byte) {
      records[key] += byte;
    } else {
      records[key = byte].clear();  // a record that comes again replaces the first
    }
  }
  return records;
}

bool is_image(const std::string& name) {
  constexpr const char* endings[] = {".bet", ".bin", ".rel", ".dob", ".fuf", ".lod"};
  return std::ranges::any_of(endings, [&](const char* ending) { return Extensions::String::endsWithi(name, ending); });
}

std::string type_of(const hal::FlashDeviceBase& device) {
  if (dynamic_cast<const hal::FlashDevice::Ctrl*>(&device)) return "ctrl";
  if (dynamic_cast<const hal::FlashDevice::Disk*>(&device)) return "disk";
  if (dynamic_cast<const hal::FlashDevice::SEP*>(&device)) return "sep";
  return {};
}

}  // namespace

std::string FirmwareImageFinder::operator[](const hal::FlashDeviceBase& device) const {
  std::map<std::string, Records> images;
  for (const std::string& name : FileManager::Directory(directory_).names())
    if (is_image(name)) images[FileManager::FileInterface::join(directory_, name)] = records_of(name);

  const std::string type = type_of(device), model = device.flashModel();
  const auto fits = [&](const Records& image, char key, const std::string& value) {
    const auto record = image.find(key);
    return record != image.end() && record->second == value;
  };
  std::string for_any_model;
  for (const auto& [path, image] : images) {
    if (type.empty() || !fits(image, 't', type)) continue;
    if (fits(image, 'i', model)) return path;
    if (for_any_model.empty() && !image.contains('i')) for_any_model = path;
  }
  return for_any_model.empty() && images.size() == 1 ? images.begin()->first : for_any_model;
}

std::string FirmwareImageFinder::getImageVersion(const std::string& path) { return records_of(path)['v']; }

}  // namespace KestroComponent
