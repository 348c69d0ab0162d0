// The tree of devices: everything that the storage library knows about the machine hangs in it. A type of device
// derives from Core::Device and says what tells its devices apart:
//
//   class Port : public Core::Device {
//    public:
//     explicit Port(unsigned index) : Device(names::ATTR_VALUE_TYPE_PORT), number(index) {}
//     const unsigned number;
//
//    private:
//     std::string key() const override { return std::to_string(number); }
//     std::string toStringImpl() const override { return pParent()->toString() + ",PO:" + key(); }
//   };
//
// Devices are made with std::make_shared. The tree owns them; whoever keeps a pointer to one that has left the tree can
// still read it, but not perform operations on it.
//
// One thread at a time works on a tree: what runs or changes something takes the tree's lock by itself, and whoever
// reads while others work holds lock().
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "storage/common/synchronization.hpp"
#include "storage/core/attributes.hpp"
#include "storage/core/operation_return.hpp"

namespace Core {

class DeviceOperation;
struct OperationRow;

class Device : public AttributeSource, public std::enable_shared_from_this<Device> {
 public:
  /// What a re-enumeration does, and to which devices. This one does everything.
  struct ReenumeratePredicate {
    virtual ~ReenumeratePredicate() = default;
    virtual bool canPerformReadFor(Device&, std::string_view /*operation*/) const { return true; }
    virtual bool canPerformDiscoverFor(Device&, std::string_view /*operation*/) const { return true; }
    virtual bool canPerformAssociateFor(Device&, std::string_view /*operation*/) const { return true; }
    virtual bool canReenumerateChildrenFor(Device&) const { return true; }
    virtual bool canRemoveStaleChildrenFor(Device&) const { return true; }
    virtual bool canRegisterWriteOperationsFor(Device&, std::string_view /*operation*/) const { return true; }
    /// Leaves the write operations' filters to the first who asks a device for its operations.
    virtual bool deferWriteOperationRegistration() const { return false; }
  };

  using Devices = std::vector<std::shared_ptr<Device>>;
  using Lock = std::unique_lock<Common::Synchronization::RecursiveProcessMutex>;

  Device& operator=(const Device&) = delete;
  virtual ~Device() = default;

  Lock lock() const { return Lock(tree_->lock); }

  std::string_view type() const { return type_; }
  /// The unique id. It is settled when the device is received into the tree.
  std::string toString() const { return id_.empty() ? toStringImpl() : id_; }
  /// False for a device that has left the tree, or that the discovery at work has not found again so far.
  bool isValid() const { return !deleted_; }
  /// True while the re-enumeration at work has yet to find out whether the device is still where it was.
  bool isAwaited() const { return reenumeration() != 0 && awaited_ == reenumeration() && found_ != reenumeration(); }
  std::shared_ptr<Device> getDevicePtr() { return shared_from_this(); }
  /// The number of the re-enumeration that is at work in this tree, by which one can tell what was learned in it; 0
  /// when there is none.
  unsigned reenumeration() const { return tree_->reenumeration; }
  /// Null for the root and for a device that has left the tree.
  std::shared_ptr<Device> pParent() const { return parent_.lock(); }
  /// As they are now: an operation can receive more of them while it goes through these.
  Devices children() const { return children_; }
  /// The device with this id, anywhere in the tree. Blanks around an id don't count: they get lost outside the library.
  std::shared_ptr<Device> find(std::string_view id);

  /// Takes in a device that was discovered below this one. When it is a child already, the child stays and takes over
  /// what the found one carries. One that the re-enumeration at work has found below another device stays there.
  /// Returns the one that is in the tree now.
  template <class Type>
  Device& receive(const std::shared_ptr<Type>& found) {
    if constexpr (!std::is_abstract_v<Type>) found->copy_ = copy_of<Type>;
    return take(found);
  }

  /// A tree of its own, made of copies of this device and all below it. What is known of them is kept; operations and
  /// associations come with the copy's first re-enumeration.
  std::shared_ptr<Device> clone() const;
  /// Whether the two stand for the same thing below the same parent, be it in different trees.
  bool isCopyOf(const Device& other) const { return type_ == other.type_ && key() == other.key() && isSame(other); }

  /// Runs an operation on this device. Its arguments hold for this run only.
  [[nodiscard]] OperationReturn perform(DeviceOperation& operation);

  /// Brings this device and all below it up to date with the hardware. Returns the result of each operation that this
  /// took, the failed ones too, and at last a summary, which always is a success.
  std::vector<OperationReturn> Reenumerate(const ReenumeratePredicate& predicate = {});
  /// Reads this device again, without a look for others.
  std::vector<OperationReturn> Refresh();
  /// Forgets all that is below this device.
  std::vector<OperationReturn> Reset();
  /// Lets the write operations that this device offers be decided anew, as when a setting has changed.
  void RefreshOperations();

  /// The operations that can be performed on this device by request, as the last re-enumeration left them.
  std::vector<std::string_view> operations();
  bool hasOperation(std::string_view name);
  /// A new operation, ready to take arguments. Null when the device doesn't offer it.
  std::unique_ptr<DeviceOperation> getOperation(std::string_view name);
  /// Why the device doesn't offer the others, by their names: ATTR_NAME_UNAVAILABLE_REASON, at times with a comment.
  const std::map<std::string_view, AttributeSource>& unavailableOperationReasons();
  /// Switches on an operation that was only declared for a type of device. Throws std::logic_error when it wasn't.
  static void RegisterOperation(std::string_view type, std::string_view operation);

  /// Lists another device under the name of an association, once. Re-enumeration drops all associations.
  void associate(std::string_view name, Device& other);
  /// Drops all that is listed under the name. What others list stays.
  void removeAssociation(std::string_view name);
  /// The same for one device. The others stay listed.
  void removeAssociation(std::string_view name, const Device& other);
  bool hasAssociation(std::string_view name) const { return !getAssociation(name).empty(); }
  /// In the order in which they were added. Devices that are gone are left out.
  Devices getAssociation(std::string_view name) const;
  std::vector<std::string> associations() const;

 protected:
  using Copy = std::shared_ptr<Device> (*)(const Device&);
  template <class Type>
  static std::shared_ptr<Device> copy_of(const Device& device) {
    return std::make_shared<Type>(dynamic_cast<const Type&>(device));
  }

  /// Who receives a device knows its type, and so how it is copied. The type says it itself when it isn't received, or
  /// not as what it is: `Device(names::ATTR_VALUE_TYPE_MOD_ROOT, copy_of<ModRoot>)`.
  explicit Device(std::string_view type, Copy copy = nullptr);
  Device(const Device& original);

 private:
  friend class Reenumeration;

  struct Association {
    std::vector<std::weak_ptr<Device>> devices;
    std::set<std::weak_ptr<Device>, std::owner_less<>> members;
  };

  struct Tree {
    Common::Synchronization::RecursiveProcessMutex lock;
    std::multimap<std::string, std::weak_ptr<Device>, std::less<>> by_id;
    unsigned reenumeration = 0;
  };

  /// Tells the device from others of its type below the same parent.
  virtual std::string key() const = 0;
  /// For types whose devices can be the same although little about them is: asked of those with the same key.
  virtual bool isSame(const Device& /*known*/) const { return true; }
  /// The id. The device has its parent when this is called.
  virtual std::string toStringImpl() const = 0;
  /// Takes over members from the same device found again. Its attributes follow by themselves.
  virtual void UpdateWith(const Device& /*found*/) {}
  /// Children stand in ascending order of this, and equal ones in the order in which they were found.
  virtual int rank(const Device& /*child*/) const { return 0; }

  Device& take(const std::shared_ptr<Device>& found);
  void copyChildrenTo(Device& copy) const;
  /// A device that the re-enumeration at work has found already with the id of this one, which isn't `known`; null when
  /// there is none.
  Device* foundElsewhere(const Device& found, const Device& known) const;
  void enter(const std::shared_ptr<Tree>& tree);
  void settleId();
  void leaveIndex();
  void leave();
  void removeStaleChildren();
  bool offers(const OperationRow& operation);
  void registerWriteOperations(const ReenumeratePredicate& predicate);

  const std::string_view type_;
  Copy copy_;
  std::string id_;
  std::shared_ptr<Tree> tree_ = std::make_shared<Tree>();
  std::weak_ptr<Device> parent_;
  Devices children_;
  std::multimap<std::string, Device*, std::less<>> children_by_key_;
  bool deleted_ = false;
  unsigned awaited_ = 0;  ///< by which re-enumeration
  unsigned found_ = 0;    ///< the same

  std::vector<const OperationRow*> operations_;
  std::map<std::string_view, AttributeSource> unavailable_;
  bool write_operations_pending_ = false;
  std::map<std::string, Association, std::less<>> associations_;
};

}  // namespace Core
