// Writes a firmware image that the simulated devices take.
#include <exception>
#include <iostream>
#include <string>

#include "simulator/simulated_host.hpp"

int main(int count, char** words) try {
  if (count != 4) {
    std::cerr << "Use: " << words[0] << " KIND VERSION SIZE > IMAGE, with a kind of device from simulator/README.md.\n";
    return 2;
  }
  const std::string kind = words[1], version = words[2], size = words[3];
  // Nine digits are at most 999999999, which fits an unsigned long, so std::stoul can't overflow.
  if (size.empty() || size.size() > 9 || size.find_first_not_of("0123456789") != size.npos)
    throw std::invalid_argument("the size is a number of bytes");
  // Only the construction matters: if the simulated host throws for this kind or version, the
  // program ends before a byte of the image is written.
  const simulator::SimulatedHost taker{"controller", kind + " firmware=\"" + version + '"'};

  const simulator::Bytes image = simulator::firmware_image(kind, version, std::stoul(size));
  std::cout.write(reinterpret_cast<const char*>(image.data()), static_cast<std::streamsize>(image.size()));
  // The flush makes a late write error show in the exit status.
  return std::cout.flush() ? 0 : 1;
} catch (const std::exception& error) {
  std::cerr << "No image was written: " << error.what() << ".\n";
  return 2;
}
