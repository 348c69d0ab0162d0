// A simulated controller that tells what a test wants, and what becomes of it when it is read:
//
//   check({{[](KestroArray& c) { identity(c).cMarketingRevision = 'B'; }, {{ATTR_NAME_HARDWARE_REVISION, "B"}}}, ...});
//
// A case can look at a device behind the controller as well:
//
//   check({{.expected = {{ATTR_NAME_BLOCK_SIZE, "512"}}, .device = "PD:0", .behind = "sas-drive"}, ...});
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <functional>

#include "simulator/kestro_array.hpp"
#include "storage/catalogue.hpp"
#include "storage/schema/feature_pages.hpp"
#include "storage/schema/mod_root.hpp"
#include "storage/system/command_gate.hpp"
#include "tests/support/machine.hpp"

namespace told {

using simulator::KestroArray;

/// How to ask for what isn't in the identify reply.
enum Opcode : std::uint8_t {
  identify = 0x11,
  drive_status = 0x12,
  encryption = 0x1E,
  drive_configuration = 0x50,
  expansion = 0x59,
  features = 0x61,
  parameters = 0x64,
  subsystem = 0x66,
  surface_analysis = 0x70,
  idle_checks = 0x72,
  sensors = 0x78,
  out_of_band = 0x80,
  cache = 0xC1,
  activation = 0xD4,
  managed_drives = 0xE8,
  board_power = 0xED,
  power_mode = 0xEE,
};

inline payload::IDENTIFY_CONTROLLER& identity(KestroArray& controller) {
  return controller.tells<payload::IDENTIFY_CONTROLLER>(identify);
}
inline payload::CACHE_CONFIG_STATUS& cache_of(KestroArray& controller) {
  return controller.tells<payload::CACHE_CONFIG_STATUS>(cache);
}

/// Adds a feature page, of `length` bytes behind its header. Without any the controller is one of the older ones.
template <class Page>
void add(KestroArray& controller, Page page, std::size_t length = sizeof(Page) - sizeof page.PageHeader) {
  identity(controller).dwEvenMoreControllerFlags = identity(controller).dwEvenMoreControllerFlags | 1u << 31;
  auto& reply = controller.tells<payload::SENSE_FEATURE>(features, 0xFFFF0000);
  const std::size_t end = std::max<std::size_t>(reply.StartingHeader.wTotalLength, sizeof reply.StartingHeader);
  page.PageHeader = {Schema::featurePageNumber<Page>.page, Schema::featurePageNumber<Page>.subPage,
                     static_cast<std::uint16_t>(length)};
  std::memcpy(reinterpret_cast<std::uint8_t*>(&reply) + end, &page, sizeof page.PageHeader + length);
  reply.StartingHeader.wTotalLength = static_cast<std::uint16_t>(end + sizeof page.PageHeader + length);
}

/// From the next look at the machine on, what controllers answer is remembered.
struct CommandCache {
  CommandCache() {
    Core::SysMod::SetCommandCacheState(true);
    Core::SysMod::SetDefaultCacheFlag(true);
  }
  CommandCache(const CommandCache&) = delete;
  ~CommandCache() { Core::SysMod::SetCommandCacheState(false); }
};

using Told = std::function<void(KestroArray&)>;

/// The simulated controller as a full read of it leaves it in the tree.
inline std::shared_ptr<Schema::ModRoot> read(const Machine& machine, const Told& told = {}) {
  Interface::StorageMod::InitializeModule();
  if (told) told(machine->device<KestroArray>("controller"));
  auto root = std::make_shared<Schema::ModRoot>();
  root->Reenumerate();
  return root;
}

/// Without the beginning of values that are called like their attribute. Of a list the elements, with blanks between
/// them. Nothing when there is no such attribute.
inline std::string value_of(const Core::AttributeSource& controller, std::string_view attribute) {
  const std::string beginning = "ATTR_VALUE_" + std::string(attribute.substr(sizeof "ATTR_NAME_" - 1)) + "_";
  const auto shown = [&](const Core::AttributeValue& value) {
    const std::string& text = value.toString();
    return text.starts_with(beginning) ? text.substr(beginning.size()) : text;
  };
  const Core::AttributeValue& value = controller.getPublicValueFor(attribute);
  const auto list = value.get<std::vector<Core::AttributeValue>>();
  if (list.empty()) return shown(value);
  std::string text = shown(list.front());
  for (std::size_t i = 1; i < list.size(); ++i) text += " " + shown(list[i]);
  return text;
}

struct Case {
  Told told;
  std::vector<std::pair<std::string_view, std::string_view>> expected;
  std::string_view settings = "";  ///< of the simulated controller
  std::string_view device = "";    ///< which one is looked at, by what its id adds to the controller's
  std::string_view behind = "";    ///< lines that declare what is behind the controller
};

inline void check(std::initializer_list<Case> cases) {
  for (int number = 1; const Case& each : cases) {
    const Machine machine{"controller " + std::string(each.settings), each.behind};
    const auto root = read(machine, each.told);
    ASSERT_EQ(root->children().size(), 1);
    std::string id = root->children().front()->toString();
    if (!each.device.empty()) id.append(",").append(each.device);
    const auto device = root->find(id);
    ASSERT_TRUE(device) << "case " << number << ": there is no " << id;
    for (const auto& [attribute, value] : each.expected)
      EXPECT_EQ(value_of(*device, attribute), value) << "case " << number << ": " << attribute;
    ++number;
  }
}

/// The indexes that the controller was asked for, in order.
inline std::vector<unsigned> asked(const Machine& machine, std::uint8_t opcode) {
  std::vector<unsigned> indexes;
  for (const auto& passage : machine->traffic.log())
    if (passage.block.at(6) == opcode) indexes.push_back(record_at<be32>(passage.block, 2));
  return indexes;
}

}  // namespace told
