// How a management processor talks to the controller past the host: by I2C, MCTP or PBSI.
#include "storage/operations/operation.hpp"
#include "storage/operations/read/controller/publishers.hpp"

namespace Operations {

namespace {

using Core::as_number;
using Core::bit;
using I2C = payload::I2C_INFO;
using MCTP = payload::MCTP_INFO;
using Page = payload::SENSE_FEATURE_PAGE_E_COMMAND_SUB_PAGE_3_OOB_COMMAND;

// The third member is where tables for other pages test a bit of the identify data. Here it is
// never, which leaves these flags to the page alone.
constexpr FeatureFlag<Page> support[] = {
    {names::ATTR_NAME_CONTROLLER_I2C_SET_SUPPORTED, bit<&Page::bSubcommandsSupported, 0>, never},
    {names::ATTR_NAME_CONTROLLER_I2C_GET_SUPPORTED, bit<&Page::bSubcommandsSupported, 1>, never},
    {names::ATTR_NAME_CONTROLLER_MCTP_GET_SUPPORTED, bit<&Page::bSubcommandsSupported, 2>, never},
    {names::ATTR_NAME_CONTROLLER_MCTP_SET_SUPPORTED, bit<&Page::bSubcommandsSupported, 3>, never},
    {names::ATTR_NAME_CONTROLLER_I2C_ENABLED, bit<&Page::bInterfacesEnabled, 0>, never},
    {names::ATTR_NAME_CONTROLLER_MCTP_ENABLED, bit<&Page::bInterfacesEnabled, 1>, never},
    {names::ATTR_NAME_OOB_MESSAGING_INTERFACE_SUPPORTED, bit<&Page::bSubcommandsSupported, 4>, never},
};

// The field has three bits, so 5 to 7 can turn up without an entry here. publish_interface names a
// fallback for them.
constexpr Core::Code speeds[] = {{0, "DISABLED"}, {1, "10KHZ"}, {2, "100KHZ"}, {3, "400KHZ"}, {4, "800KHZ"}};
// All four values of a two-bit field are listed, so the lookup needs no fallback.
constexpr Core::Code smbus_types[] = {{0, "DEFAULT"}, {1, "FIXED"}, {2, "ARP"}, {3, "UNKNOWN"}};
// Used both as codes in the table below and in the branches of publish_interface, which keeps the
// text and the decoding in step.
enum : std::uint8_t { pbsi = 1, mctp = 2 };
// 0xFF and 0 have a text but no branch in publish_interface: for them the name of the interface is
// published without settings or address.
constexpr Core::Code interfaces[] = {{pbsi, "PBSI"}, {mctp, "MCTP"}, {0xFF, "DISABLE"}, {0, "UNKNOWN"}};

// The speed is in bits 0 to 2 and stretching in bit 3. A bConfiguration of 0x0B gives 3, which is
// 400KHZ, with stretching on.
constexpr Core::Rule<I2C> i2c_rules[] = {
    {names::ATTR_NAME_CONTROLLER_I2C_CLOCK_SPEED,
     [](const I2C& i) { return Core::Choice{Core::meaning_of(i.bConfiguration & 7, speeds)}; }},
    {names::ATTR_NAME_CONTROLLER_I2C_ADDRESS, as_number<&I2C::bSlaveAddress>},
    {names::ATTR_NAME_CONTROLLER_I2C_CLOCK_STRETCHING, Core::as_switch<&I2C::bConfiguration, 3>},
};
constexpr Core::Rule<MCTP> mctp_rules[] = {
    {names::ATTR_NAME_CONTROLLER_MCTP_EID, as_number<&MCTP::bEID>},
    {names::ATTR_NAME_CONTROLLER_MCTP_BUS, as_number<&MCTP::bBus>},
    {names::ATTR_NAME_CONTROLLER_MCTP_DEVICE, as_number<&MCTP::bDevice>},
    {names::ATTR_NAME_CONTROLLER_MCTP_FUNCTION, as_number<&MCTP::bFunction>},
};

/// The attributes of an interface: of the active one, and of the one after the next reboot.
struct InterfaceNames {
  // The order has to match the list in INTERFACE_NAMES, which fills the members by position. All
  // are string views, so two swapped entries would still compile and publish under each other's
  // name.
  std::string_view interface, slave_address, speed, stretching, smbus_type, notify, static_eids, channel;
};
// Pastes ACTIVE or PENDING into the attribute names, so that both sets are sure to have the same
// entries in the same order.
#define INTERFACE_NAMES(which)                                                                                         \
  {                                                                                                                    \
    names::ATTR_NAME_OOB_##which##_MESSAGING_INTERFACE, names::ATTR_NAME_OOB_I2C_##which##_SLAVE_ADDRESS,              \
        names::ATTR_NAME_OOB_I2C_##which##_PBSI_CLOCK_SPEED, names::ATTR_NAME_OOB_I2C_##which##_PBSI_CLOCK_STRETCHING, \
        names::ATTR_NAME_OOB_I2C_##which##_MCTP_SMBUS_DEVICE_TYPE,                                                     \
        names::ATTR_NAME_OOB_I2C_##which##_MCTP_VDM_DISCOVERY_NOTIFY,                                                  \
        names::ATTR_NAME_OOB_I2C_##which##_MCTP_USE_STATIC_EIDS,                                                       \
        names::ATTR_NAME_OOB_I2C_##which##_MCTP_SMBUS_CHANNEL_ENABLED                                                  \
  }
constexpr InterfaceNames active = INTERFACE_NAMES(ACTIVE), pending = INTERFACE_NAMES(PENDING);
#undef INTERFACE_NAMES

// The configuration byte is read differently for each interface. 0x0D under PBSI is speed 5, hence
// UNKNOWN, with stretching on; under MCTP it is type 1, FIXED, with notify, static EIDs and the
// channel all on.
void publish_interface(Core::AttributeSource& controller, const InterfaceNames& names, std::uint8_t interface,
                       std::uint8_t configuration, std::uint8_t slave_address) {
  const auto flag = [&](unsigned number) { return (configuration >> number & 1) != 0; };
  // What is decoded from the configuration byte is cleared first, since each branch sets only its
  // own part: after a change from PBSI to MCTP the old clock speed must not stay.
  for (const std::string_view name :
       {names.speed, names.stretching, names.smbus_type, names.notify, names.static_eids, names.channel})
    controller.Clear(name);
  controller.PublishChoice(names.interface, Core::meaning_of(interface, interfaces));
  if (interface == pbsi) {
    controller.PublishChoice(names.speed, Core::meaning_of(configuration & 7, speeds, "UNKNOWN"));
    controller.PublishFlag(names.stretching, flag(3));
  } else if (interface == mctp) {
    controller.PublishChoice(names.smbus_type, Core::meaning_of(configuration & 3, smbus_types));
    controller.PublishFlag(names.notify, flag(2));
    controller.PublishFlag(names.static_eids, flag(3));
    // This bit counts the other way round: set means that the channel is off.
    controller.PublishFlag(names.channel, !flag(4));
  }
  if (interface == pbsi || interface == mctp) controller.Publish(names.slave_address, slave_address);
}

}  // namespace

// Leaves flags on the controller that publishOOBInfo reads back to choose its queries, so this has
// to run first.
void publishOOBSupport(const ControllerReplies& replies) {
  // Comes before the test below, which looks at the I2C flag that is published here.
  publish(replies, support);
  // Older controllers of one line don't tell: they are asked for the settings.
  if (replies.controller.hasAttributeAndIsTrue(names::ATTR_NAME_CONTROLLER_I2C_GET_SUPPORTED) ||
      !replies.controller.isKelmarController())
    return;
  // An answer is itself the proof that I2C can be read. Without one the flags stay as the page
  // gave them; the MCTP flags aren't touched either way.
  if (!ask<SenseI2CInfoTrait>(replies.controller)) return;
  for (const std::string_view name :
       {names::ATTR_NAME_CONTROLLER_I2C_GET_SUPPORTED, names::ATTR_NAME_CONTROLLER_I2C_SET_SUPPORTED,
        names::ATTR_NAME_CONTROLLER_I2C_ENABLED})
    replies.controller.PublishFlag(name, true);
}

// Each query hangs on its own flags and none on the result of another, so one that fails doesn't
// keep the rest from being sent.
void publishOOBInfo(Schema::ArrayController& controller) {
  const auto has = [&](std::string_view name) { return controller.hasAttributeAndIsTrue(name); };
  OperationReturn result;
  if (has(names::ATTR_NAME_OOB_MESSAGING_INTERFACE_SUPPORTED))
    if (const auto told = ask<SenseOOBMessageInterfaceTrait>(controller, result)) {
      publish_interface(controller, active, told->bActiveInterface, told->bActiveI2CConfig, told->bActiveI2CSlaveAddr);
      publish_interface(controller, pending, told->bPendingInterface, told->bPendingI2CConfig,
                        told->bPendingI2CSlaveAddr);
    }
  const bool has_i2c =
      has(names::ATTR_NAME_CONTROLLER_I2C_GET_SUPPORTED) && has(names::ATTR_NAME_CONTROLLER_I2C_ENABLED);
  // A Kelmar controller is asked whatever its flags say, as in publishOOBSupport.
  if (has_i2c || controller.isKelmarController()) ask<SenseI2CInfoTrait>(controller, i2c_rules, result);
  if (has(names::ATTR_NAME_CONTROLLER_MCTP_GET_SUPPORTED) && has(names::ATTR_NAME_CONTROLLER_MCTP_ENABLED))
    ask<SenseMCTPInfoTrait>(controller, mctp_rules, result);
}

}  // namespace Operations
