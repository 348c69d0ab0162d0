// The engine's tree of storage devices. A node stands for one device and holds no data of it: what is asked of it is
// read from the hardware by the device's identity each time. Links change only while nobody else walks the tree.
#pragma once

#include <memory>
#include <set>
#include <string>
#include <vector>

#include "engine/hal/device_kind.hpp"
#include "engine/hal/storage_api_interface.hpp"
#include "engine/runtime/exception.hpp"
#include "engine/runtime/printable.hpp"
#include "engine/runtime/unique.hpp"

namespace hal {

/// Whether the devices that were asked about are well. Otherwise `device` is the first one that isn't.
struct Health {
  bool ok = true;
  std::string status = {};
  const DeviceBase* device = nullptr;

  explicit operator bool() const { return ok; }
  /// The status as people read it: "FAILED".
  std::string word() const;
};

class DeviceBase : public UniqueInterface, public PrintableInterface {
 public:
  /// Ordered by identity, so every walk over the tree has the same order.
  using Devices = std::set<DeviceBase*, UniqueInterface::compare_ptr>;
  using Nodes = std::vector<std::unique_ptr<DeviceBase>>;

  class DeviceFinder;  // engine/hal/device_finder.hpp
  class OrDeviceFinder;
  using AndDeviceFinder = DeviceFinder;

  FW_EXCEPTION(UseOfNullInterfaceException, RuntimeExceptionBase, "Tried to get attribute from null HW interface");
  FW_EXCEPTION(DuplicateChildException, RuntimeExceptionBase, "Trying to add duplicate child device");
  FW_EXCEPTION(RecursiveParentChildException, RuntimeExceptionBase, "Device added as a child of itself");
  FW_EXCEPTION(NonRootTreeDeleteException, RuntimeExceptionBase,
               "Invalid destruction of device tree from non-root node");

  /// The root of a tree has an empty identity and no interface.
  DeviceBase(std::string id, StorageApiInterface* interface);
  DeviceBase(const DeviceBase&) = delete;
  DeviceBase& operator=(const DeviceBase&) = delete;

  const std::string& getID() const override { return id_; }
  StorageApiInterface* getInterface() const { return interface_; }
  /// Of the interface, which the device must have.
  DeviceCommands& commands() const { return interface_->commands(); }

  DeviceType type() const;
  bool isType(DeviceType wanted) const { return type() == wanted; }

  /// An attribute as text. It is empty when the device lacks it.
  std::string getAttr(std::string_view name) const;

  /// Each is empty when devices of this kind have none.
  std::string model() const;
  std::string flashModel() const;  ///< the model as the names of image files have it
  std::string firmware() const;
  std::string serialNumber() const;

  /// Names the device and where it sits, in one line.
  std::string title() const;
  /// The title, and a line for each property.
  std::string toStr() const override;

  Health isOk() const;
  /// All devices above this one.
  Health areParentsOk() const;
  /// Not those of a drive that holds data of an array, or is to replace one, when the array is missing among them.
  Health areAssociatesOk() const;
  /// What the associates are linked to, but for what shares no more than a port with this device.
  Health areAcquaintancesOk() const;
  /// All of these, in this order.
  Health areAllOk() const;

  /// Links don't own: the root owns the nodes that it adopted. A controller is its own controller; anything else has
  /// that of the device it is linked to.
  DeviceBase& addChild(DeviceBase& child);
  /// For devices that belong together but don't lie below one another, such as a drive and its array.
  DeviceBase& addAssociate(DeviceBase& associate);
  const Devices& getChildren() const { return children_; }
  const Devices& getAssociates() const { return associates_; }
  DeviceBase* getParent() const { return parent_; }
  DeviceBase* getCtrl() const { return controller_; }
  bool isRoot() const { return !parent_; }
  /// The identities from the root down to this device: "/controller/drive".
  std::string getPath() const;

  /// This device or the first one below it with that identity, or null.
  DeviceBase* findDevice(const std::string& id);
  /// What the finder matches among this device and those below it.
  Devices find(const DeviceFinder& finder);

  /// The inventory of the whole tree, each level indented by one tab more.
  std::string printTree() const;

  /// Has the hardware looked at again: this device with all up to its controller, those below it, and the associates of
  /// all with what is directly below them; and the drives of their arrays.
  void refresh();

  /// Gives a root a node that lives as long as the root, or until it is taken back. A thread that may outlast a run
  /// has to keep the root alive for as long as it uses one of its devices.
  DeviceBase& adopt(std::unique_ptr<DeviceBase> node);
  /// Takes a root's nodes back, without any link between them.
  Nodes disassociateNodes();

 private:
  void link(Devices& devices, DeviceBase& other, const char* relation);
  void unlink();
  void refresh_devices(Devices& refreshed) const;
  void print(std::string& out, const std::string& indent) const;
  /// Whether the hardware can be asked for it. A device may vanish at any time.
  bool is_present() const { return interface_ && interface_->exists(id_); }

  std::string read(const DeviceKind::Source& source) const;
  std::string title(const DeviceKind& kind) const;

  std::string id_;
  StorageApiInterface* interface_;
  Devices children_;
  Devices associates_;
  DeviceBase* parent_ = nullptr;
  DeviceBase* controller_ = nullptr;
  Nodes nodes_;
};

}  // namespace hal
