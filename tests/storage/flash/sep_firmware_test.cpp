// New firmware for enclosure processors: what reaches them, who is refused, and how one is found again afterwards.
#include "simulator/scsi_device.hpp"
#include "storage/core/capability_mask.hpp"
#include "storage/core/operation_registry.hpp"
#include "storage/core/relatives.hpp"
#include "storage/flash/sep_products.hpp"
#include "storage/schema/enclosure.hpp"
#include "tests/support/told_controller.hpp"

namespace {

using namespace names;
using Core::OperationReturn;
using Operations::FlashProductInfo;
using simulator::Fault;
using simulator::Passage;
using simulator::ScsiDevice;

constexpr std::string_view flashing = OPERATION_WRITE_FLASH_SEP_FIRMWARE;
constexpr const char* cage = "CAGE8           ";

/// The processors' product as it is known while this lives. Its images are those of the simulated ones.
struct Products {
  explicit Products(FlashProductInfo product) {
    product.rawImage = true;
    Operations::flashProducts().push_back(product);
  }
  Products(const Products&) = delete;
  ~Products() { Operations::flashProducts().pop_back(); }
};

/// A controller or host bus adapter that has been read, with processors behind it.
struct Found {
  explicit Found(std::string_view behind = "enclosure\nenclosure-processor", std::string_view kind = "controller")
      : machine{kind, behind}, root(told::read(machine)) {
    controller = root->children().at(0);
    processors = Core::findDown<Schema::SEP>(*root);
    read = machine->traffic.log().size();
  }

  using Arguments = std::vector<std::pair<std::string_view, Core::AttributeValue>>;
  OperationReturn flash(Core::Device& device, const Arguments& arguments = {}) const {
    Core::DeviceOperation operation(flashing);
    operation.SetArgument(ATTR_NAME_BUFFER_ADDRESS, host::ConstBytes(image));
    for (const auto& [name, value] : arguments) operation.SetArgument(name, value);
    return device.perform(operation);
  }

  /// What was sent since the controller was read: "controller 98", or for firmware "enclosure-processor 0E 4096".
  std::vector<std::string> sent() const {
    std::vector<std::string> commands;
    const auto log = machine->traffic.log();
    for (auto passage = log.begin() + static_cast<std::ptrdiff_t>(read); passage != log.end(); ++passage) {
      char text[64];
      const simulator::Bytes& block = passage->block;
      const bool firmware = block[0] == 0x3B, ioctl = block.size() == 4;
      std::snprintf(text, sizeof text, firmware ? "%s %02X %zu" : "%s %02X", passage->device.c_str(),
                    block.at(firmware || block.size() == 16 ? 1
                             : ioctl                        ? 3
                                                            : 6),
                    passage->sent);
      if (ioctl || (block[0] != 0xC3 && block.at(6) != 0x15)) commands.push_back(text);
    }
    return commands;
  }

  const simulator::Firmware& firmware(const std::string& name = "enclosure-processor") const {
    return machine->device<ScsiDevice>(name).firmware();
  }

  const Machine machine;
  const simulator::Bytes image = simulator::firmware_image("enclosure-processor", "2.00", 5000);
  std::shared_ptr<Core::Device> root, controller;
  std::vector<std::shared_ptr<Schema::SEP>> processors;
  std::size_t read = 0;
};

TEST(SepFirmware, ReachesAProcessorInTheWayOfItsProduct) {
  using Commands = std::vector<std::string>;
  const std::string to = "enclosure-processor ";
  const struct {
    FlashProductInfo product;
    std::string_view reset;
    Commands commands;  ///< between those that pause the controller and let it go on
    const char *running, *pending;
  } cases[] = {
      {{}, ATTR_VALUE_RESET_SEP_FALSE, {to + "0E 4096", to + "0E 904"}, "1.00", "2.00"},
      {{}, "", {to + "0E 4096", to + "0E 904", to + "0F 0"}, "2.00", ""},
      {{.productId = cage, .flashMode = FlashProductInfo::at_once}, "", {to + "07 4096", to + "07 904"}, "2.00", ""},
      {{.productId = cage, .flashMode = FlashProductInfo::deferred, .chunkSize = 2500},
       "",
       {to + "0E 2500", to + "0E 2500"},
       "1.00",
       "2.00"},
  };
  for (const auto& [product, reset, commands, running, pending] : cases) {
    const Products products(product);
    const Found found;
    ASSERT_EQ(found.processors.size(), 1);
    const auto result = found.flash(
        *found.processors[0], reset.empty() ? Found::Arguments() : Found::Arguments{{ATTR_NAME_RESET_SEP, reset}});
    EXPECT_TRUE(result) << result.getValueFor(ATTR_NAME_STATUS);
    Commands expected = {"controller 98"};
    expected.insert(expected.end(), commands.begin(), commands.end());
    expected.push_back("controller 99");
    EXPECT_EQ(found.sent(), expected);
    EXPECT_EQ(found.firmware().running(), running);
    EXPECT_EQ(found.firmware().pending(), pending);
  }
}

TEST(SepFirmware, ReachesProcessorsBehindAHostBusAdapter) {
  using Commands = std::vector<std::string>;
  const std::string pause = "host-bus-adapter 31", resume = "host-bus-adapter 32";
  const std::string first = "enclosure-processor ", second = "enclosure-processor-2 ";
  const struct {
    bool all;
    std::string_view reset;
    int seconds;
    Commands commands;
  } cases[] = {
      {false, ATTR_VALUE_RESET_SEP_FALSE, 0, {pause, first + "0E 4096", first + "0E 904", resume}},
      {false, ATTR_VALUE_RESET_SEP_TRUE, 0, {pause, first + "0E 4096", first + "0E 904", first + "0F 0", resume}},
      {true,
       ATTR_VALUE_RESET_SEP_TRUE,
       270,
       {pause, first + "0E 4096", first + "0E 904", first + "0F 0", resume,  //
        pause, second + "0E 4096", second + "0E 904", second + "0F 0", resume}},
  };
  for (const auto& [all, reset, seconds, commands] : cases) {
    const Found found("expander\nenclosure-processor\nexpander on=host-bus-adapter\nenclosure-processor",
                      "host-bus-adapter");
    EXPECT_TRUE(found.controller->hasOperation(flashing));
    const auto start = found.machine->now();
    EXPECT_TRUE(found.flash(all ? *found.controller : *found.processors.at(0),
                            {{ATTR_NAME_RESET_SEP, reset}, {ATTR_NAME_PRODUCT_ID, cage}}));
    const auto waited = std::chrono::duration_cast<std::chrono::seconds>(found.machine->now() - start);
    EXPECT_NEAR(static_cast<double>(waited.count()), seconds, 2) << "the adapter can't be asked who is back";
    EXPECT_EQ(found.sent(), commands);
    EXPECT_EQ(found.firmware().running(), reset == ATTR_VALUE_RESET_SEP_TRUE ? "2.00" : "1.00");
  }

  const Found found("expander\nenclosure-processor", "host-bus-adapter");
  found.controller->Publish(ATTR_NAME_ADAPTER_TYPE, ATTR_VALUE_ADAPTER_TYPE_GENERIC_HBA);
  found.controller->Refresh();
  EXPECT_FALSE(found.controller->hasOperation(flashing));
  EXPECT_EQ(found.flash(*found.processors.at(0)).getValueFor(ATTR_NAME_UNAVAILABLE_REASON),
            ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE);
  EXPECT_TRUE(found.sent().empty());
}

TEST(SepFirmware, IsRefusedForAReason) {
  using Change = void (*)(Core::Device & controller, Core::Device & processor);
  const FlashProductInfo newer{.productId = cage, .minimumFirmware = 1.2f};
  const auto family = [](Core::Device& controller, std::string_view name, const char* version) {
    controller.Publish(ATTR_NAME_CONTROLLER_FIRMWARE_FAMILY, name);
    controller.Publish(ATTR_NAME_FIRMWARE_VERSION, version);
  };
  static const auto set_family = family;
  const struct {
    FlashProductInfo product;
    bool any_product;
    Change change;
    std::string_view processor, controller;
  } cases[] = {
      {{}, true, nullptr, "", ""},
      {{},
       false,
       nullptr,
       ATTR_VALUE_UNAVAILABLE_REASON_SEP_NOT_FLASHABLE,
       ATTR_VALUE_UNAVAILABLE_REASON_SEP_FIRMWARE_BELOW_MINIMUM_REVISION},
      {newer, true, nullptr, ATTR_VALUE_UNAVAILABLE_REASON_SEP_FIRMWARE_BELOW_MINIMUM_REVISION,
       ATTR_VALUE_UNAVAILABLE_REASON_SEP_FIRMWARE_BELOW_MINIMUM_REVISION},
      {newer, true, [](Core::Device&, Core::Device& p) { p.Publish(ATTR_NAME_FIRMWARE_REVISION, "1.2"); }, "", ""},
      {{},
       true,
       [](Core::Device& c, Core::Device&) {
         c.Publish(ATTR_NAME_OFA_STATUS, ATTR_VALUE_OFA_STATUS_INITIATE_PENDING);
         c.Publish(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_NOT_OK);
       },
       ATTR_VALUE_UNAVAILABLE_REASON_OFA_ACTIVE,
       ATTR_VALUE_UNAVAILABLE_REASON_OFA_ACTIVE},
      {{},
       true,
       [](Core::Device& c, Core::Device&) { c.Publish(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_NOT_OK); },
       ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK,
       ATTR_VALUE_UNAVAILABLE_REASON_CONTROLLER_STATUS_NOT_OK},
      {{},
       true,
       [](Core::Device& c, Core::Device&) { set_family(c, ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_KORBINAL, "1.54"); },
       "",
       ""},
      {{},
       true,
       [](Core::Device& c, Core::Device&) { set_family(c, ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_KORBINAL, "1.53"); },
       ATTR_VALUE_UNAVAILABLE_REASON_REQUIRE_CONTROLLER_FIRMWARE_UPGRADE,
       ATTR_VALUE_UNAVAILABLE_REASON_REQUIRE_CONTROLLER_FIRMWARE_UPGRADE},
      {{},
       true,
       [](Core::Device& c, Core::Device&) { set_family(c, ATTR_VALUE_CONTROLLER_FIRMWARE_FAMILY_TAVIREK, "9.99"); },
       ATTR_VALUE_UNAVAILABLE_REASON_REQUIRE_CONTROLLER_FIRMWARE_UPGRADE,
       ATTR_VALUE_UNAVAILABLE_REASON_REQUIRE_CONTROLLER_FIRMWARE_UPGRADE},
  };
  bool& any_product = Interface::StorageMod::GlobalCapabilityMaskClass::m_EnableAnySEPFlash;
  for (int number = 1; const auto& [product, any, change, processor, controller] : cases) {
    SCOPED_TRACE(number++);
    const Products products(product);
    const Found found;
    any_product = any;
    if (change) change(*found.controller, *found.processors.at(0));
    const auto reason = [](Core::Device& device) {
      const auto refusal = Core::operation(flashing).filter.refusal(device);
      return refusal ? refusal->getValueFor(ATTR_NAME_UNAVAILABLE_REASON) : "";
    };
    EXPECT_EQ(reason(*found.processors[0]), processor);
    EXPECT_EQ(reason(*found.controller), controller);
    const OperationReturn result = found.flash(*found.processors[0]);
    any_product = true;
    EXPECT_EQ(result.getValueFor(ATTR_NAME_UNAVAILABLE_REASON), processor);
    EXPECT_EQ(static_cast<bool>(result), processor.empty()) << "nobody else may have asked";
    EXPECT_EQ(found.firmware().running(), processor.empty() ? "2.00" : "1.00");
  }
  const Found none("sas-drive");
  EXPECT_FALSE(none.controller->hasOperation(flashing));
}

TEST(SepFirmware, IsSaidToHaveComeOnlyWhenAllOfItDid) {
  for (const Fault fault : {Fault::refused, Fault::timed_out, Fault::failed})
    for (const int mode : {0x0E, 0x0F}) {
      const Found found;
      found.machine->traffic.disturb(
          fault, [=](const Passage& passage) { return passage.block[0] == 0x3B && passage.block[1] == mode; });
      const auto start = found.machine->now();
      const OperationReturn result = found.flash(*found.processors.at(0));
      EXPECT_FALSE(result) << static_cast<int>(fault);
      EXPECT_EQ(found.firmware().running(), "1.00");
      EXPECT_EQ(found.sent().back(), "controller 99");
      EXPECT_EQ(found.sent().size(), mode == 0x0E ? 3 : 5) << "no reset after a download that failed";
      EXPECT_LT(found.machine->now() - start, std::chrono::seconds(10)) << "nobody to wait for";
    }
}

/// The time that the search takes tells whether it was found.
TEST(SepFirmware, IsFollowedByASearchForTheProcessor) {
  using Status = payload::PHYSICAL_DRIVE_STATUS;
  using Change = void (*)(Status&);
  constexpr int found_at_once = 30, never_found = 390;
  const Change other_address = [](Status&s) { s.bWWID[7] = 0x77; },
               moved = [](Status&s) { s.bWWID[7] = static_cast<std::uint8_t>(s.bWWID[7] + 8); },
               elsewhere = [](Status&s) { s.bWWID[7] = 0x77, s.bPhysicalBox = 7; },
               elsewhere_as_another = [](Status&s) { s.bWWID[7] = 0x77, s.sDriveModel[8] = 'X'; },
               without_address = [](Status&s) { std::ranges::fill(s.bWWID, std::uint8_t{0}), s.bPhysicalBox = 0xFF; };
  const struct {
    FlashProductInfo product;
    Change before, after;
    int seconds;
  } cases[] = {
      {{}, nullptr, nullptr, found_at_once},
      {{}, nullptr, other_address, found_at_once},  // in the same box
      {{}, nullptr, elsewhere, never_found},
      {{}, nullptr, elsewhere_as_another, never_found},
      {{}, without_address, without_address, never_found},
      {{.productId = cage, .anyOfItsKind = true}, nullptr, elsewhere, found_at_once},
      {{.productId = cage, .movesItsAddress = true}, without_address, moved, never_found},
      {{.productId = cage, .movesItsAddress = true},
       nullptr,
       [](Status& s) { s.bWWID[7] = static_cast<std::uint8_t>(s.bWWID[7] + 8), s.bPhysicalBox = 7; },
       found_at_once},
  };
  for (int number = 1; const auto& [product, before, after, seconds] : cases) {
    SCOPED_TRACE(number++);
    const Products products(product);
    const Found found;
    auto& processor = found.machine->device<ScsiDevice>("enclosure-processor");
    processor.tells = [&](Status& status) {
      if (const Change change = processor.firmware().running() == "1.00" ? before : after) change(status);
    };
    const auto start = found.machine->now();
    EXPECT_TRUE(found.flash(*found.processors.at(0)));
    const auto waited = std::chrono::duration_cast<std::chrono::seconds>(found.machine->now() - start);
    EXPECT_NEAR(static_cast<double>(waited.count()), seconds, 2);
  }
}

constexpr const char* three = R"(
    enclosure
    enclosure-processor
    enclosure box=5
    enclosure-processor
    enclosure box=3
    enclosure-processor)";

TEST(SepFirmware, ReachesSeveralProcessorsBehindAController) {
  using Order = std::vector<std::string>;
  const auto order = [](const Found& found) {
    Order devices;
    for (const std::string& command : found.sent())
      if (command.ends_with("0E 4096")) devices.push_back(command.substr(0, command.find(' ')));
    return devices;
  };
  const Found::Arguments all = {{ATTR_NAME_PRODUCT_ID, cage}};
  {
    const Found found(three);
    EXPECT_TRUE(found.flash(*found.controller, all));
    EXPECT_EQ(order(found), (Order{"enclosure-processor-2", "enclosure-processor-3", "enclosure-processor"}))
        << "the farthest first";
    for (const char* name : {"enclosure-processor", "enclosure-processor-2", "enclosure-processor-3"})
      EXPECT_EQ(found.firmware(name).running(), "2.00");
  }
  for (const std::string_view type : {ATTR_VALUE_FLASH_TYPE_SERIAL, ATTR_VALUE_FLASH_TYPE_PARALLEL}) {
    const Found found(three);
    found.machine->traffic.disturb(Fault::failed, [](const Passage& passage) {
      return passage.device == "enclosure-processor-3" && passage.block[0] == 0x3B;
    });
    Found::Arguments arguments = all;
    arguments.push_back({ATTR_NAME_FLASH_TYPE, type});
    const OperationReturn result = found.flash(*found.controller, arguments);
    EXPECT_FALSE(result);
    ASSERT_EQ(result.results().size(), 1);
    EXPECT_EQ(result.results()[0].getValueFor(ATTR_NAME_UNIQUE_ID), found.processors.at(2)->toString());
    EXPECT_EQ(found.firmware().pending(), "2.00") << "it isn't reset after another failed";
    EXPECT_EQ(found.sent().back(), "controller 99");
  }
  {
    const Products products({.productId = "CAGE9           ", .flashMode = FlashProductInfo::deferred});
    const Found found("enclosure\nenclosure-processor\nenclosure-processor model=CAGE9");
    EXPECT_TRUE(found.flash(*found.controller, {{ATTR_NAME_UNIQUE_ID, found.processors.at(0)->toString()},
                                                {ATTR_NAME_UNIQUE_ID, found.processors.at(1)->toString()}}));
    EXPECT_EQ(found.firmware("enclosure-processor").running(), "2.00");
    EXPECT_EQ(found.firmware("enclosure-processor-2").pending(), "2.00") << "it can't be told to run it";
  }
  const Products products({.productId = cage, .onlyFirst = true});
  const Found found(three);
  EXPECT_TRUE(found.flash(*found.controller, {{ATTR_NAME_UNIQUE_ID, found.processors.at(1)->toString()},
                                              {ATTR_NAME_UNIQUE_ID, found.processors.at(0)->toString()}}));
  EXPECT_EQ(order(found), Order{"enclosure-processor-2"});
}

TEST(SepFirmware, NeedsToBeToldForWhomAndHow) {
  const Found found(three);
  const std::string id = found.processors.at(0)->toString();
  const struct {
    Found::Arguments arguments;
    std::string_view status;
  } cases[] = {
      {{}, ATTR_VALUE_STATUS_ARGUMENT_MISSING},
      {{{ATTR_NAME_PRODUCT_ID, "UNKNOWN"}}, ATTR_VALUE_STATUS_ARGUMENT_MISSING},
      {{{ATTR_NAME_UNIQUE_ID, "another"}}, ATTR_VALUE_STATUS_ARGUMENT_INVALID},
      {{{ATTR_NAME_PRODUCT_ID, "another"}}, ATTR_VALUE_STATUS_ARGUMENT_INVALID},
      {{{ATTR_NAME_UNIQUE_ID, id}, {ATTR_NAME_PRODUCT_ID, cage}}, ATTR_VALUE_STATUS_FAILURE},
      {{{ATTR_NAME_UNIQUE_ID, id}, {ATTR_NAME_RESCAN_DELAY, "-1"}}, ATTR_VALUE_STATUS_ARGUMENT_INVALID},
      {{{ATTR_NAME_UNIQUE_ID, id}, {ATTR_NAME_RESCAN_DELAY, "4294968"}}, ATTR_VALUE_STATUS_ARGUMENT_INVALID},
      {{{ATTR_NAME_UNIQUE_ID, id}, {ATTR_NAME_MAX_SEPS_PARALLEL_FLASHABLE, "two"}}, ATTR_VALUE_STATUS_ARGUMENT_INVALID},
  };
  for (const auto& [arguments, status] : cases)
    EXPECT_EQ(found.flash(*found.controller, arguments).getValueFor(ATTR_NAME_STATUS), status);
  EXPECT_TRUE(found.sent().empty());
  EXPECT_TRUE(found.flash(*found.controller, {{ATTR_NAME_UNIQUE_ID, id}, {ATTR_NAME_PRODUCT_ID, "UNKNOWN"}}));
}

/// "RESET_SEP(TRUE FALSE*)": an argument, its values, and which one holds when none is given. What belongs to one value
/// only follows it in the same form.
std::string offered(const Core::Capability& parent) {
  std::string text;
  for (const Core::Capability& argument : parent.children()) {
    const std::string name = argument.getValueFor(ATTR_NAME_ATTRIBUTE_NAME);
    text += name.substr(sizeof "ATTR_NAME_" - 1) + "(";
    for (const Core::Capability& value : argument.children())
      text += value.getValueFor(name) + (value.hasAttributeAndIsTrue(ATTR_NAME_DEFAULT_VALUE) ? "* " : " ") +
              offered(value);
    text.back() = ')';
    text += " ";
  }
  return text;
}

TEST(SepFirmware, OffersItsArguments) {
  const Products products({.productId = cage, .takesResetOption = true});
  const auto offer = [&](Core::Device& device) {
    return offered(Core::DeviceOperation(flashing).getCapability(device));
  };
  const std::string reset_only = "RESET_SEP(ATTR_VALUE_RESET_SEP_TRUE ATTR_VALUE_RESET_SEP_FALSE*) ";
  EXPECT_EQ(offer(*Found("expander\nenclosure-processor", "host-bus-adapter").processors.at(0)),
            "FIRMWARE_FILE_NAME(*) " + reset_only);
  const Found found(three);
  const std::string reset =
      reset_only +
      "DISABLE_HOTPLUG_EVENTS(ATTR_VALUE_DISABLE_HOTPLUG_EVENTS_TRUE* ATTR_VALUE_DISABLE_HOTPLUG_EVENTS_FALSE) ";
  EXPECT_EQ(offer(*found.processors.at(0)), "FIRMWARE_FILE_NAME(*) " + reset);
  const auto id = [&](std::size_t number) { return found.processors.at(number)->toString(); };
  const std::string others =
      "FIRMWARE_FILE_NAME(*) MAX_SEPS_PARALLEL_FLASHABLE(0*) "
      "FLASH_TYPE(ATTR_VALUE_FLASH_TYPE_SERIAL* ATTR_VALUE_FLASH_TYPE_PARALLEL) ";
  EXPECT_EQ(offer(*found.controller), "PRODUCT_ID(" + std::string(cage) + " " + reset + "UNKNOWN) UNIQUE_ID(" + id(0) +
                                          " " + id(1) + " " + id(2) + ") " + others);

  Operations::flashProducts().back().minimumFirmware = 2;  // only one of them runs that
  found.processors[1]->Publish(ATTR_NAME_FIRMWARE_REVISION, "2.00");
  EXPECT_EQ(offer(*found.controller), "UNIQUE_ID(" + id(1) + ") " + others);
  found.processors[1]->Publish(ATTR_NAME_FIRMWARE_REVISION, "1.99");
  EXPECT_EQ(offer(*found.controller), "");
}

}  // namespace
