// Writes the small memory of a backplane, or saves it to a file. Such memories hang on a bus of the controller, where a
// number tells them from each other.
#include <algorithm>
#include <cerrno>
#include <fstream>

#include "storage/common/debug_logger.hpp"
#include "storage/flash/flash_arguments.hpp"
#include "storage/flash/flash_choices.hpp"
#include "storage/flash/flash_filters.hpp"
#include "storage/flash/sep_products.hpp"
#include "storage/operations/operation.hpp"

namespace Operations {

using namespace names;
using Common::DebugLogger;
using Schema::ArrayController;

namespace {

enum : std::uint8_t { first = 1, of_first_box = 4, last = 8 };

/// A line of controllers that reaches such memories. Two of their numbers aren't on all of them.
struct Family {
  std::string_view name;
  bool has_first, has_last;
};
constexpr Family families[] = {{ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_ARDENVIK, false, false},
                               {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_MIRVOSTAN, false, false},
                               {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_OKRALUN, false, true},
                               {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_TELMIRA, true, true},
                               {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_ZANTRO, true, true},
                               {ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_CRENSHOLM, true, false}};

/// Without a name when it is none of these.
Family family_of(const Core::AttributeSource& controller) {
  const auto* const known =
      std::ranges::find(families, controller.getValueFor(ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY), &Family::name);
  return known == std::end(families) ? Family() : *known;
}

// --- What the operations accept

std::vector<int> readable(Core::Device& controller) {
  std::vector<int> numbers;
  if (family_of(controller).has_first) numbers.push_back(first);
  for (const std::uint32_t box : {0, 1})
    if (ask<SenseBusParametersTrait>(controller, box)->bBayCount != 0) numbers.push_back(of_first_box + box);
  return numbers;
}

std::vector<int> writable(Core::Device& controller) {
  std::vector<int> numbers = readable(controller);
  if (family_of(controller).has_last) numbers.push_back(last);
  return numbers;
}

/// Where the bytes come from or go to, and which memory it is. Nothing when there is none.
template <class Offer>
Core::Capability choices(const std::vector<int>& numbers, Offer offer_place) {
  Core::Capability root;
  if (numbers.empty()) {
    root.Publish(ATTR_NAME_UNAVAILABLE_REASON, ATTR_VALUE_UNAVAILABLE_REASON_NVRAM_NOT_FOUND);
    return root;
  }
  offer_place(root);
  Core::Capability& choice = root.Subscribe(Core::CapabilityClass(ATTR_NAME_BMIC_I2C_ID));
  for (const int number : numbers) choice.Subscribe(Core::CapabilityInstance(number));
  return root;
}

Core::Capability write_choices(Core::Device& controller) { return choices(writable(controller), offerImage); }

Core::Capability save_choices(Core::Device& controller) {
  return choices(readable(controller), [](Core::Capability& root) {
    root.Subscribe(openArgument(ATTR_NAME_OUTPUT_FILE_NAME, ATTR_VALUE_INSTANCE_TYPE_STRING))
        .Subscribe(Core::CapabilityInstance("", true));
  });
}

const Core::Filter only_known_families = {{[](Core::Device& controller) { return family_of(controller).name.empty(); },
                                           ATTR_VALUE_UNAVAILABLE_REASON_OPERATION_NOT_SUPPORTED}};
const Core::Filter for_writing = controllerStatus + Schema::notDuringOrBeforeActivation + only_known_families +
                                 Core::Filter{{[](Core::Device& controller) { return writable(controller).empty(); },
                                               ATTR_VALUE_UNAVAILABLE_REASON_NVRAM_NOT_FOUND}};
const Core::Filter for_saving = controllerStatus + Schema::notDuringActivation + only_known_families +
                                Core::Filter{{[](Core::Device& controller) {
                                                return controller.hasAttribute(ATTR_NAME_FIRMWARE_VERSION) &&
                                                       version_number(controller, ATTR_NAME_FIRMWARE_VERSION) < 0.02f;
                                              },
                                              ATTR_VALUE_UNAVAILABLE_REASON_REQUIRE_CONTROLLER_FIRMWARE_UPGRADE},
                                             {[](Core::Device& controller) { return readable(controller).empty(); },
                                              ATTR_VALUE_UNAVAILABLE_REASON_NVRAM_NOT_FOUND}};

// --- The operations

std::uint8_t memory_in(const DeviceOperation& operation, const ArrayController& controller, OperationReturn& result) {
  const auto number = number_argument<std::uint8_t>(operation, ATTR_NAME_BMIC_I2C_ID, std::nullopt, result);
  if (number == first && !family_of(controller).has_first)
    result.Fail(ATTR_VALUE_STATUS_ARGUMENT_INVALID, {{ATTR_NAME_ARGUMENT_NAME, ATTR_NAME_BMIC_I2C_ID}});
  return number;
}

auto read_memory(ArrayController& controller, std::uint8_t number, OperationReturn& result) {
  return ask_whole<NVRAMPassThroughTrait>(controller, std::uint32_t{number} << 24, result);
}

void verify(ArrayController& controller, std::uint8_t number, host::ConstBytes image, OperationReturn& result) {
  const auto memory = read_memory(controller, number, result);
  if (!memory) return DebugLogger::Log(2, "Failed to verify (read back) NVRAM flash");
  const auto& kept = memory->ARRAY;
  const auto written = image.first(std::min(image.size(), std::size(kept)));
  const bool same = std::equal(written.begin(), written.end(), std::begin(kept));
  DebugLogger::Log(2, same ? "NVRAM Flash verified" : "NVRAM Flash verification failed (data mismatch)");
  if (!same) result.Fail(ATTR_VALUE_STATUS_FAILURE);
}

OperationReturn write(ArrayController& controller, const DeviceOperation& operation) {
  constexpr std::uint32_t to_write = 0x10000;
  constexpr std::size_t longest = 0xFFFF;  // what the command block can say
  OperationReturn result;
  const std::uint8_t number = memory_in(operation, controller, result);
  if (number == last && !family_of(controller).has_last)
    result.Fail(ATTR_VALUE_STATUS_ARGUMENT_INVALID, {{ATTR_NAME_ARGUMENT_NAME, ATTR_NAME_BMIC_I2C_ID}});
  const ImageArgument image(operation, result, longest);
  if (!result) return result;

  DebugLogger::Log(2, "Flashing NVRAM with I2C ID of %u", number);
  SetControllerCommand<NVRAMPassThroughTrait> command(image.bytes(), std::uint32_t{number} << 24 | to_write);
  if (executeCommand(command, controller, result))
    verify(controller, number, image.bytes(), result);
  else
    DebugLogger::Log(2, "Failed to flash NVRAM");
  return result;
}

void write_file(const std::string& path, host::ConstBytes bytes, OperationReturn& result) {
  errno = 0;
  std::ofstream file(path, std::ios::binary);
  file.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
  file.close();
  if (!file) result.Fail(ATTR_VALUE_STATUS_FAILURE, {{ATTR_NAME_OPERATION_FAILURE_REASON_ERRNO, errno}});
}

OperationReturn save(ArrayController& controller, const DeviceOperation& operation) {
  OperationReturn result;
  const std::uint8_t number = memory_in(operation, controller, result);
  if (!operation.hasArgument(ATTR_NAME_OUTPUT_FILE_NAME))
    result.Fail(ATTR_VALUE_STATUS_ARGUMENT_MISSING, {{ATTR_NAME_ARGUMENT_NAME, ATTR_NAME_OUTPUT_FILE_NAME}});
  const std::string& path = operation.getArgValue(ATTR_NAME_OUTPUT_FILE_NAME);
  const auto memory = read_memory(controller, number, result);
  if (memory && !path.empty()) write_file(path, memory->ARRAY, result);
  return result;
}

const Core::OperationRows rows = {{OPERATION_WRITE_FLASH_NVRAM, Kind::write, on<write>, for_writing, write_choices},
                                  {OPERATION_READ_NVRAM, Kind::write, on<save>, for_saving, save_choices}};

}  // namespace

}  // namespace Operations
