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

void take_inventory(std::size_t controllers) {
  const TemporaryFolder folder;
  {
    std::ofstream host(folder / "host");
    for (std::size_t i = 0; i < controllers; ++i)
      host << "controller driver="
           << (i < controllers_per_driver       ? "native"
               : i < 2 * controllers_per_driver ? "native-pqi"
                                                : "legacy")
           << "\nsas-drive\nsata-drive\n";
  }
  const Machine machine{std::filesystem::path(folder / "host")};
  std::string words[] = {"benchmark", "--inventory", "--source", SOURCE_FOLDER "/sample", "--log-dir", folder.path()};
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());

  std::ostringstream listing;
  std::streambuf* const terminal = std::cout.rdbuf(listing.rdbuf());
  const double time = processor_time([&] { esxi_flash(static_cast<int>(arguments.size()), arguments.data()); });
  std::cout.rdbuf(terminal);

  std::size_t listed = 0;
  for (std::size_t at = 0; (at = listing.str().find("\n* Kestro Array ", at)) != std::string::npos; ++at) ++listed;
  const std::size_t commands = machine->traffic.log().size();
  std::printf("%11zu %6zu %12.1f ms %12.2f ms %8zu %18.1f\n", controllers, listed, time,
              time / static_cast<double>(controllers), commands,
              static_cast<double>(commands) / static_cast<double>(controllers));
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
  std::puts("An inventory run\ncontrollers  found   processor time  for each one  commands  for each controller");
  for (const std::size_t controllers : {1, 8, 64}) take_inventory(controllers);
  std::printf("\nThe flash of an image of %zu MiB\n", image_size >> 20);
  flash();
} catch (const std::exception& error) {
  std::fprintf(stderr, "The benchmark failed: %s.\n", error.what());
  return 1;
}
