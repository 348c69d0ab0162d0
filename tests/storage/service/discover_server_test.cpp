// The machine itself, as its firmware describes it. The description comes from outside.
#include <gtest/gtest.h>

#include "simulator/smbios.hpp"
#include "storage/catalogue.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/schema/mod_root.hpp"
#include "storage/service/smbios.hpp"
#include "tests/support/machine.hpp"

namespace {

using namespace names;
using simulator::smbios_block;
using simulator::smbios_structure;

std::shared_ptr<Core::Device> discover() {
  Interface::StorageMod::InitializeModule();
  Core::Device::RegisterOperation(ATTR_VALUE_TYPE_SERVER, OPERATION_DISCOVER_SLOTS);
  const auto root = std::make_shared<Schema::ModRoot>();
  Core::DeviceOperation operation(OPERATION_DISCOVER_SERVER);
  EXPECT_TRUE(root->perform(operation));
  if (root->children().empty()) return nullptr;
  const auto server = root->children().front();
  server->Reenumerate();
  return server;
}

std::string told(const Core::Device& device, std::initializer_list<std::string_view> attributes) {
  std::string text;
  for (const std::string_view attribute : attributes) text += device.getValueFor(attribute) + '|';
  return text;
}

TEST(DiscoverServer, PublishesWhatTheFirmwareTells) {
  const Machine machine{"controller", "host-bus-adapter"};
  const auto server = discover();
  ASSERT_TRUE(server);
  EXPECT_EQ(server->toString(), "SERVER:Server 2");
  EXPECT_EQ(told(*server, {ATTR_NAME_SMBIOS_VERSION, ATTR_NAME_BIOS_VENDOR, ATTR_NAME_BIOS_VERSION,
                           ATTR_NAME_BIOS_RELEASE_DATE, ATTR_NAME_PRODUCT_MANUFACTURER, ATTR_NAME_PRODUCT_NAME,
                           ATTR_NAME_PRODUCT_SERIAL_NUMBER, ATTR_NAME_PROCESSOR_SOCKETS}),
            "2.7|Simulated BIOS|1.20|12/24/2025|Simulator|Server 2|SN-0001|2|");
  EXPECT_FALSE(server->hasAttribute(ATTR_NAME_PRODUCT_SKU));
  ASSERT_EQ(server->children().size(), 2);
  EXPECT_EQ(server->children().back()->toString(), "Slot:PCIe Slot 2");
}

TEST(DiscoverServer, RunsOnlyWhenItIsAskedFor) {
  const Machine machine{};
  Interface::StorageMod::InitializeModule();
  Core::Device::RegisterOperation(ATTR_VALUE_TYPE_MOD_ROOT, OPERATION_DISCOVER_SERVER);
  const auto root = std::make_shared<Schema::ModRoot>();
  root->Reenumerate();
  EXPECT_TRUE(root->children().empty());
  EXPECT_EQ(root->unavailableOperationReasons().at(OPERATION_DISCOVER_SERVER).getValueFor(ATTR_NAME_UNAVAILABLE_REASON),
            ATTR_VALUE_UNAVAILABLE_REASON_COMMAND_UNSUPPORTED);
}

TEST(DiscoverSlots, PublishesOnlyWhatAStructureHolds) {
  const Machine machine{};
  const simulator::Bytes slot = {1, 6, 0, 3, 0, 2, 1, 0, 0, 0, 0, 5, 8};
  const auto table = smbios_structure(9, slot, {"whole"}) +
                     smbios_structure(9, {slot.begin(), slot.begin() + 8}, {"old"}) + smbios_structure(9, {0, 7}, {});
  machine->entries["/dev/char/mem/smbios"] = [=] { return smbios_block(table); };
  const auto server = discover();
  ASSERT_TRUE(server);
  std::string slots;
  for (const auto& each : server->children())
    slots += told(*each, {ATTR_NAME_SLOT_DESIGNATION, ATTR_NAME_SLOT_IN_USE, ATTR_NAME_SLOT_TYPE, ATTR_NAME_SLOT_ID,
                          ATTR_NAME_SLOT_SEGMENT_NUMBER, ATTR_NAME_SLOT_BUS, ATTR_NAME_SLOT_DEVICE_FUNCTION}) +
             '\n';
  EXPECT_EQ(slots,
            "whole|ATTR_VALUE_SLOT_IN_USE_FALSE|6|258|0|5|8|\n"
            "old|ATTR_VALUE_SLOT_IN_USE_FALSE|6|258||||\n"
            "||7|||||\n");
}

/// The first text of each structure that is found.
std::string found() {
  std::string texts;
  for (const auto& structure : Core::SysMod::read_smbios().structures) texts.append(structure.text(4)) += '|';
  return texts;
}

TEST(Smbios, IsFoundWhereTheFirmwareSays) {
  const Machine machine{};
  const std::string table = smbios_structure(1, {1}, {"maker"}) + smbios_structure(9, {1}, {"slot"});
  const std::string length{static_cast<char>(table.size()), 0};
  std::string newer("_SM3_\0\0\3\2\0\0\0", 12), older("_SM_\0\0\2\10", 8);
  newer += length + std::string("\0\0\0\0\40\0\0\0\0\0", 10);
  older.resize(0x16);
  older += length + std::string("\0\0\40\0", 4);
  machine->memory = {{0x1000, newer}, {0x2000, older}, {0x200000, table}};
  std::function<std::string()>& block = machine->entries["/dev/char/mem/smbios"];
  block = [&] { return std::string(32, '\0') + newer; };
  EXPECT_EQ(found(), "maker|slot|");

  const struct {
    const char *places, *found;
  } cases[] = {{"ACPI20=0x3000\nSMBIOS3=0x1000\nSMBIOS=0x9000\n", "maker|slot|"},
               {"SMBIOS=0x2000\n", "maker|slot|"},
               {"SMBIOS=0x200000\n", ""},
               {"SMBIOS3X=0x1000\n", ""}};
  for (const auto& each : cases) {
    machine->entries["/sys/firmware/efi/systab"] = [&] { return each.places; };
    EXPECT_EQ(found(), each.found) << each.places;
  }
}

TEST(Smbios, EndsWithTheTableWhateverItSays) {
  const Machine machine{};
  const std::string table = smbios_structure(1, {1}, {"maker"}) + smbios_structure(9, {1}, {"slot"});
  for (std::size_t length = 0; length < table.size(); ++length) {
    machine->entries["/dev/char/mem/smbios"] = [&] { return smbios_block(table.substr(0, length)); };
    const std::string texts = found();
    EXPECT_TRUE(length < 13 ? texts.size() <= 6 : texts.starts_with("maker|")) << length << ": " << texts;
  }
}

}  // namespace
