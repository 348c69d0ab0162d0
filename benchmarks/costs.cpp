// Prints what the engine costs: an inventory run of hosts with few and many controllers, and the flash of a large image
// beside its bare commands.
#include <cstdio>
#include <ctime>
#include <fstream>
#include <iostream>
#include <sstream>
#include <stdexcept>

#include "engine/hal/open_storage.hpp"
#include "simulator/kestro_array.hpp"
#include "tests/support/controller.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/temporary_folder.hpp"

extern "C" int esxi_flash(int count, char** words);

namespace {

constexpr std::size_t controllers_per_driver = 10, image_size = 64 << 20;

/// In milliseconds, of all threads.
template <class Work>
double processor_time(Work&& work) {
  const std::clock_t begin = std::clock();
  work();
  return 1000.0 * static_cast<double>(std::clock() - begin) / CLOCKS_PER_SEC;
}

std::size_t count(const std::string& text, std::string_view word) {
  std::size_t found = 0;
  for (std::size_t at = 0; (at = text.find(word, at)) != text.npos; ++at) ++found;
  return found;
}

/// Prints a line about hosts with that many devices, each of which has the word in the listing.
void take_inventory(std::size_t devices, std::string_view word, const std::string& lines) {
  const TemporaryFolder folder;
  std::ofstream(folder / "host") << lines;
  const Machine machine{std::filesystem::path(folder / "host")};
  std::string words[] = {"benchmark", "--inventory", "--source", SOURCE_FOLDER "/sample/controller",
                         "--log-dir", folder.path()};
  std::vector<char*> arguments;
  for (std::string& each : words) arguments.push_back(each.data());

  std::ostringstream listing;
  std::streambuf* const terminal = std::cout.rdbuf(listing.rdbuf());
  const double time = processor_time([&] { esxi_flash(static_cast<int>(arguments.size()), arguments.data()); });
  std::cout.rdbuf(terminal);

  const double number = static_cast<double>(devices);
  const std::size_t commands = machine->traffic.log().size();
  std::printf("%11zu %6zu %12.1f ms %12.2f ms %8zu %14.1f\n", devices, count(listing.str(), word), time, time / number,
              commands, static_cast<double>(commands) / number);
}

void take_inventory_of_controllers(std::size_t controllers) {
  std::string lines;
  for (std::size_t i = 0; i < controllers; ++i) {
    const char* const driver = i < controllers_per_driver       ? "native"
                               : i < 2 * controllers_per_driver ? "native-pqi"
                                                                : "legacy";
    lines += std::string("controller driver=") + driver + "\nsas-drive\nsata-drive\n";
  }
  take_inventory(controllers, "\n* Kestro Array ", lines);
}

/// All of them in arrays, of ten drives at most.
void take_inventory_of_drives(std::size_t drives_per_controller) {
  constexpr std::size_t controllers = 8, drives_per_array = 10;
  std::string lines;
  for (std::size_t i = 0; i < controllers; ++i) {
    lines += "controller\n";
    for (std::size_t drive = 0; drive < drives_per_controller; ++drive) lines += "sas-drive\n";
    for (std::size_t first = 1; first <= drives_per_controller; first += drives_per_array)
      lines += "logical-drive drives=" + std::to_string(first) + "-" +
               std::to_string(std::min(first + drives_per_array - 1, drives_per_controller)) + "\n";
  }
  take_inventory(controllers * drives_per_controller, "| SAS ", lines);
}

/// Each SAS adapter with a drive, beside a quarter as many NVMe drives.
void take_inventory_of_adapters(std::size_t adapters) {
  std::string lines;
  for (std::size_t i = 0; i < adapters; ++i) lines += "host-bus-adapter\nsas-drive\n";
  for (std::size_t i = 0; i < adapters / 4; ++i) lines += "nvme-drive\n";
  take_inventory(adapters + adapters / 4, " HBA  ", lines);
}

void flash() {
  const simulator::Bytes image = simulator::firmware_image("controller", "5.20", image_size);
  const auto expect = [](bool good) {
    if (!good) throw std::runtime_error("the controller didn't take the image");
  };

  const double bare = processor_time([&] {
    const Machine machine{"controller firmware=5.00"};
    constexpr std::size_t segment_size = sizeof(payload::COLLECT_BUFFER_PAYLOAD);
    const std::size_t count = (image.size() + segment_size - 1) / segment_size;
    for (std::size_t number = 1; number <= count; ++number) {
      const std::size_t offset = (number - 1) * segment_size;
      const std::span segment = std::span(image).subspan(offset, std::min(segment_size, image.size() - offset));
      const auto place =
          static_cast<std::uint32_t>((number & 0xFF) | (count & 0xFF) << 8 | (number >> 8) << 16 | (count >> 8) << 24);
      expect(controller::send(controller::set_block(0xD2, segment.size(), place), segment).good);
    }
    expect(controller::send(controller::set_block(0xF7), {}).good);
  });

  const Machine machine{"controller firmware=5.00"};
  const auto storage = hal::open_storage(nullptr);
  storage->reenumerate();
  const std::string id = *storage->getAttachedDevices("").begin();
  const double engine = processor_time([&] { expect(storage->commands().KA_Flash(id, image)); });
  std::printf("bare commands %.1f ms, engine %.1f ms: %.2f to 1 (3 to 1 at most)\n", bare, engine, engine / bare);
}

}  // namespace

int main() try {
  constexpr char headings[] = "  found   processor time  for each one  commands  for each one";
  std::printf("An inventory run\ncontrollers%s\n", headings);
  for (const std::size_t controllers : {1, 8, 64}) take_inventory_of_controllers(controllers);
  std::printf("\nAn inventory run with 8 controllers (1 s at most for 800 drives)\n     drives%s\n", headings);
  for (const std::size_t drives : {1, 10, 100}) take_inventory_of_drives(drives);
  std::printf("\nAn inventory run with host bus adapters (1 s at most for 320)\n   adapters%s\n", headings);
  for (const std::size_t adapters : {4, 32, 256}) take_inventory_of_adapters(adapters);
  std::printf("\nThe flash of an image of %zu MiB\n", image_size >> 20);
  flash();
} catch (const std::exception& error) {
  std::fprintf(stderr, "The benchmark failed: %s.\n", error.what());
  return 1;
}
