// A run of a package over storage hardware made of texts.
#pragma once

#include <memory>
#include <sstream>
#include <string>

#include "engine/flash/run_context.hpp"
#include "tests/support/hardware.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/temporary_folder.hpp"

/// The package holds version 0002 for drives, and an image for all of them. A test adds devices to `hardware` and takes
/// the inventory.
class PackageRun {
 public:
  inline static const std::string image = std::string("a drive's new firmware").append(490, '.');
  static constexpr const char* description =
      "<component><filename>CP000001.zvexe</filename><version value='0002'/>"
      "<name><name_xlate lang='en'>Drives</name_xlate></name>"
      "<alt_name><alt_name_xlate lang='en'>Drives</alt_name_xlate></alt_name>"
      "<sw_keys><sw_keys_and><sw_key name='XY100'><sw_key_expectedpath>firmware:sd:SAS</sw_key_expectedpath></sw_key>"
      "</sw_keys_and></sw_keys></component>";

  PackageRun();

  /// Adds a healthy drive that runs version 0001, but for what `attributes` say. It is behind the host bus adapter, or
  /// behind a controller that the test added.
  void add_drive(const std::string& id, Hardware::Attributes attributes = {},
                 const std::string& controller = "adapter");
  void take_inventory() { context->system.refreshHardwareInventory(*hardware); }
  hal::FlashDeviceBase* device(const std::string& id) const;
  void write_file(const std::string& name, const std::string& text) const;
  /// In the description, as the image for drives outside the tree.
  void name_image(const std::string& name) const;
  /// Has TASK.xml forbid the devices for which the expression holds.
  void restrict(const std::string& expression) const;
  void add_option(const char* option) const;

  /// What a controller answers about a package that it will install at the next boot.
  static Hardware::Bytes waiting_package(std::string_view version = "0002");

  std::string engineering_log() const { return context->logger.verboseLog().readBuffer(); }
  std::string terminal() const { return terminal_->str(); }

  const Machine machine{};

 private:
  const std::shared_ptr<std::ostringstream> terminal_ = std::make_shared<std::ostringstream>();

 public:
  const TemporaryFolder folder;
  const std::shared_ptr<Hardware> hardware = std::make_shared<Hardware>();
  std::shared_ptr<KestroComponent::RunContext> context;
};
