// Writes a firmware image that the simulated devices take.
#include <cstdlib>
#include <iostream>

#include "simulator/firmware.hpp"

int main(int count, char** words) {
  if (count != 4) {
    std::cerr << "Use: " << words[0] << " KIND VERSION SIZE > IMAGE, with a kind of device from simulator/README.md.\n";
    return 2;
  }
  const simulator::Bytes image = simulator::firmware_image(words[1], words[2], std::strtoul(words[3], nullptr, 10));
  std::cout.write(reinterpret_cast<const char*>(image.data()), static_cast<std::streamsize>(image.size()));
  return std::cout.flush() ? 0 : 1;
}
