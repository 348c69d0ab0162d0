#include "engine/flash/host_flash_task.hpp"

#include <gtest/gtest.h>

#include "engine/runtime/extensions.hpp"
#include "tests/support/package_run.hpp"

using namespace KestroComponent;

namespace {

struct HostFlash : PackageRun, testing::Test {
  HostFlash() {
    hardware->add("array", names::ATTR_VALUE_TYPE_ARRAY_CONTROLLER,
                  {{names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK},
                   {names::ATTR_NAME_FIRMWARE_VERSION, "0001"},
                   {names::ATTR_NAME_CACHE_STATUS, names::ATTR_VALUE_CACHE_STATUS_OK},
                   {names::ATTR_NAME_SUBSYSTEM_ID_HEX, "103C3354"}});
    add_processor("processor", "array");
    write_file("746374726c00.bin", "for controllers");
    write_file("7473657000.bin", "for processors");
  }

  void add_processor(const std::string& id, const std::string& controller) {
    hardware->add(id, names::ATTR_VALUE_TYPE_SEP,
                  {{names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_OK}, {names::ATTR_NAME_PRODUCT_ID, "Box 12"}},
                  controller);
  }

  int flash(std::initializer_list<const char*> ids, const std::string& special_enclosure = "") {
    take_inventory();
    hardware->sent.clear();
    FlashTask::Devices devices;
    for (const char* id : ids) devices.push_back(device(id));
    HostFlashTask task(context, devices, special_enclosure);
    task.run();
    said = task.toStr();
    return task.outcome().code();
  }

  /// All that was sent for the flash itself.
  std::string commands() const {
    std::vector<std::string> calls;
    for (const auto& [call, data] : hardware->sent)
      if (call.find("BackgroundActivity") == std::string::npos)
        calls.push_back(call + (data.size() > 1 ? " " + std::string(data.begin(), data.end()) : ""));
    return Extensions::Container::join(calls, ", ");
  }

  std::string said;
};

const std::string controller_twice = "KA_Flash array for controllers, KA_Flash array for controllers",
                  pause = "BMIC_PauseHotplugEvents array", flashed = "SEP_Flash processor for processors",
                  resume = "BMIC_ResumeHotplugEvents array";

TEST_F(HostFlash, SendsWholeImagesToControllersFirst) {
  add_processor("another", "adapter");
  EXPECT_EQ(flash({"processor", "another", "array"}), 21) << said;
  EXPECT_EQ(commands(),
            "SEP_Flash another for processors, " + controller_twice + ", " + pause + ", " + flashed + ", " + resume);
}

TEST_F(HostFlash, NeverTakesAFailureForSuccess) {
  const struct {
    const char* device;
    std::string failing;
    int time;  ///< at which the call fails
    int status;
    std::string commands;
  } cases[] = {
      {"array", "KA_Flash array", 1, 107, "KA_Flash array for controllers"},
      {"array", "KA_Flash array", 2, 107, controller_twice},
      {"processor", pause, 1, 130, pause},
      {"processor", "SEP_Flash processor", 1, 107, pause + ", " + flashed + ", " + resume},
      {"processor", resume, 1, 130, pause + ", " + flashed + ", " + resume},
      {"adapter", "", 1, 150, ""},
  };
  for (const auto& each : cases) {
    hardware->failing.clear();
    hardware->on_call = [&, time = 0](const std::string& call) mutable {
      if (call == each.failing && ++time == each.time) hardware->failing.insert(call);
    };
    EXPECT_EQ(flash({each.device}), each.status) << said;
    EXPECT_EQ(commands(), each.commands);
  }
}

TEST_F(HostFlash, LetsHotplugEventsGoOnWhateverHappens) {
  const std::string file = "7473657000.bin";
  write_file(file, "");
  EXPECT_EQ(flash({"processor"}), 150);
  EXPECT_EQ(commands(), pause + ", " + resume);

  write_file(file, image);
  hardware->on_call = [](const std::string& call) {
    if (call.starts_with("SEP_Flash")) throw host::Abandoned();
  };
  EXPECT_THROW(flash({"processor"}), host::Abandoned);
  EXPECT_EQ(commands(), pause + ", " + resume);
}

TEST_F(HostFlash, KeepsTheBootStrapInLineWithTheDrives) {
  const auto add_drives = [&](int count, std::string_view interface) {
    for (int i = 0; i < count; ++i)
      add_drive("drive " + std::to_string(i), {{names::ATTR_NAME_INTERFACE, interface}}, "array");
  };
  const std::string_view sas = names::ATTR_VALUE_INTERFACE_SAS, ssd = names::ATTR_VALUE_INTERFACE_SAS_SSD;
  const struct {
    int drives;
    std::string_view interface;
    std::uint8_t before;
    const char* written;  ///< offset and value
    const char* failing = "";
  } cases[] = {
      {0, sas, 0, ""},
      {4, sas, 0, "2045=2 2046=254 "},
      {4, sas, 1, ""},
      {4, sas, 2, ""},
      {4, sas, 0, "2045=2 ", "2045"},
      {4, sas, 7, "2045=2 2046=254 2045=7 ", "2046"},  // no value without its checksum
      {4, ssd, 2, "2045=0 2046=0 "},
      {9, sas, 2, "2045=0 2046=0 "},
      {9, sas, 0, ""},
  };
  for (const auto& each : cases) {
    add_drives(each.drives, each.interface);
    Hardware::Bytes& area = hardware->answers["KA_ReadBootStrap array"];
    area.assign(2048, 0);
    area[2045] = each.before;
    hardware->on_call = [&](const std::string& call) {
      hardware->failing.clear();
      if (*each.failing && call.ends_with(each.failing)) hardware->failing.insert("KA_WriteBootStrap");
    };
    EXPECT_EQ(flash({"array"}), 21);
    std::string written;
    for (const auto& [call, data] : hardware->sent)
      if (call.starts_with("KA_WriteBootStrap")) written += call.substr(24) + "=" + std::to_string(data.at(0)) + " ";
    EXPECT_EQ(written, each.written) << each.drives << " drives";
  }
  hardware->calls.clear();
  hardware->devices["array"].attributes[names::ATTR_NAME_CACHE_STATUS] = "failed";
  flash({"array"});
  EXPECT_EQ(std::ranges::count(hardware->calls, "KA_ReadBootStrap array"), 0);
}

TEST_F(HostFlash, TakesTheImageForAControllerWithASpecialEnclosure) {
  write_file("box 12.bin.fw", "special");
  EXPECT_EQ(flash({"array"}, "BOX 12"), 21) << said;
  EXPECT_EQ(commands(), "KA_Flash array special, KA_Flash array special");
  EXPECT_EQ(flash({"array"}, "BOX 13"), 21);
  EXPECT_EQ(commands(), controller_twice);
}

}  // namespace
