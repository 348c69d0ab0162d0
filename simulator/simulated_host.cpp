/*
 * Builds a host from lines of text, one device a line, and answers calls to it from what was
 * built. add() reads a line and has make() create the device, which also registers the nodes,
 * entries, links or drivers that lead to it. adapter_ remembers the last controller from one line
 * to the next, so the order of the lines decides what hangs where. Opening, reading and running
 * then look things up there and pass requests on through traffic. Once traffic has ended, lookups
 * act as if nothing were there. A setting that a device changes is written back to the file, if
 * there is one.
 */
#include "simulator/simulated_host.hpp"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <fstream>
#include <mutex>
#include <set>
#include <sstream>
#include <stdexcept>

#include "base/health_driver.hpp"
#include "simulator/devices.hpp"

namespace simulator {
namespace {

// These are what a session reports in place of 0: that no driver takes the signature, that a call
// doesn't fit it, or that the host has ended.
constexpr int no_driver = 1;
constexpr int wrong_call = 2;
constexpr int host_ended = 3;

struct Kind {
  std::string_view name;
  std::unique_ptr<Device> (*make)(Declaration&);
};
// Devices that need an adapter above them. make() handles the kinds with a way of their own before
// it looks here.
constexpr Kind behind_a_controller[] = {
    {"sas-drive", make_sas_drive},
    {"sata-drive", make_sata_drive},
    {"enclosure-processor", make_enclosure_processor},
    {"expander", make_expander},
    {"enclosure", make_enclosure},
    {"tape-drive", make_tape_drive},
    {"logical-drive", make_logical_drive},
    {"external-controller", make_external_controller},
};

// Stands for an open node. It refers to the control in the host's table and doesn't own it, so the
// host has to outlive it. A node that is open when the host ends answers ENODEV from then on.
class Node : public host::DeviceNode {
 public:
  Node(const Traffic& traffic, const Control& control) : traffic_(traffic), control_(control) {}

 private:
  int do_control(unsigned long request, const host::Record& record) override {
    if (traffic_.ended()) return ENODEV;
    return record.sound() ? control_(request, record) : EINVAL;
  }

  const Traffic& traffic_;
  const Control& control_;
};

// A write hands the packet to the driver and keeps the answer for the reads that follow. A packet
// that the driver doesn't answer counts as 0 bytes written and clears the earlier answer.
class PacketNode : public host::DeviceNode {
 public:
  explicit PacketNode(const PacketDriver& driver) : driver_(driver) {}

 private:
  int do_control(unsigned long, const host::Record&) override { return ENOTTY; }
  std::size_t do_write(host::ConstBytes packet) override {
    const std::optional<Bytes> answer = driver_(packet);
    answer_ = answer.value_or(Bytes());
    return answer ? packet.size() : 0;
  }
  std::size_t do_read(host::Bytes packet) override {
    // Reading doesn't use the answer up: a second read starts at its beginning again, and what
    // didn't fit isn't handed out later.
    const std::size_t size = std::min(answer_.size(), packet.size());
    std::copy_n(answer_.begin(), size, packet.begin());
    return size;
  }

  const PacketDriver& driver_;
  Bytes answer_;
};

/// Holds the engine to what its signature says: a real host copies as many bytes as are declared there.
class Session : public host::ManagementSession {
 public:
  // Keeps only a view of the callbacks, so the signature has to outlive the session.
  Session(const Traffic& traffic, Driver& driver, const host::ManagementSignature& signature)
      : traffic_(traffic), driver_(driver), callbacks_(signature.callbacks) {}

 private:
  int do_begin() override { return traffic_.ended() ? host_ended : 0; }

  int do_invoke(std::uint64_t id, const std::vector<host::Record>& parameters) override {
    if (traffic_.ended()) return host_ended;
    const auto callback = std::ranges::find(callbacks_, id, &host::Callback::id);
    // The size has to match exactly; the comparison below also wants the same number of
    // parameters.
    const auto as_declared = [](const host::Record& record, const host::CallbackParameter& parameter) {
      return record.bytes.size() == parameter.size && record.sound();
    };
    // The first check guards the second, which needs a callback that was found.
    if (callback == callbacks_.end() || !std::ranges::equal(parameters, callback->parameters, as_declared))
      return wrong_call;
    return driver_.call(id, parameters);
  }

  const Traffic& traffic_;
  Driver& driver_;
  std::span<const host::Callback> callbacks_;
};

}  // namespace

SimulatedHost::SimulatedHost(std::initializer_list<std::string_view> texts) {
  for (const std::string_view text : texts) {
    std::istringstream stream{std::string(text)};
    for (std::string line; std::getline(stream, line);) add(line);
  }
}

SimulatedHost::SimulatedHost(std::filesystem::path file) : file_(std::move(file)) {
  std::ifstream stream(file_);
  if (!stream) throw std::runtime_error("The host file " + file_.string() + " can't be read.");
  // The try block is the body of the loop, so an error is caught while it is still known which
  // line it came from.
  for (std::string line; std::getline(stream, line);) try {
      add(line);
    } catch (const std::invalid_argument& error) {
      // add() appends an entry for a line before it can fail, and for blank lines and remarks too,
      // so the number of entries is the number of the line: an error in the third line finds
      // three.
      throw std::runtime_error(file_.string() + ", line " + std::to_string(devices_.size()) + ": " + error.what());
    }
}

void SimulatedHost::add(const std::string& line) {
  // The entry keeps the line even if no device comes of it, so that save() can write remarks back
  // where they stood.
  Entry& entry = devices_.emplace_back(line);
  const auto first = line.find_first_not_of(" \t\r");
  if (first == line.npos || line[first] == '#') return;

  entry.declaration = std::make_unique<Declaration>(line);
  Declaration& declaration = *entry.declaration;
  unsigned same_kind = 0;
  // The new entry is already in the list and counts itself, so same_kind is 1 for the first of its
  // kind. The first is called "sas-drive", the next "sas-drive-2".
  for (const Entry& other : devices_) {
    declaration.ordinal += other.declaration != nullptr;
    same_kind += other.declaration && other.declaration->kind() == declaration.kind();
  }
  entry.device = make(declaration);
  entry.device->name = declaration.kind() + (same_kind == 1 ? "" : "-" + std::to_string(same_kind));
  entry.device->clock = traffic.clock();
  // Asked only after make(), as that is where the devices take their settings from the
  // declaration.
  if (const std::string name = declaration.unknown(); !name.empty())
    throw std::invalid_argument("'" + declaration.kind() + "' has no setting '" + name + "'");
  // Set last, so that changes to the declaration while its device is built don't write the file.
  // It holds on to this host, which therefore mustn't move.
  declaration.on_change = [this] { save(); };
}

// Creates the device and everything through which the host reaches it. The functions registered
// here refer to the device itself, which stays where it is when its pointer is handed to the
// entry.
std::unique_ptr<Device> SimulatedHost::make(Declaration& declaration) {
  if (declaration.kind() == "controller") {
    auto controller = std::make_unique<KestroArray>(declaration, ++slots_);
    if (declaration.choose<bool>("boots", {{"no", false}, {"yes", true}})) {
      const KestroArray::PciIdentity& pci = controller->pci();
      // The vendor goes into the upper half: 1234h and 5678h make 12345678h.
      variables[std::string(boot_records)] = bytes_of(
          BootRecord{.subsystemId = pci.subsystem_vendor * 0x10000u + pci.subsystem_device, .slot = slots_, .used = 1});
      // There is one such node and one such variable, so a later controller that boots takes both
      // over from an earlier one.
      nodes_[CROM_DEVICE] = health_node(*controller, variables, traffic);
    }
    const std::string driver = declaration.get("driver", "native");
    const auto list = [&](const std::string& name, const std::string& node, const std::string& end_of_node) {
      // The number that was free for the node is used for the entry too, so the two belong
      // together: /dev/zciss-c0d0 goes with /proc/driver/zciss/zciss0.
      const std::string number = add_node(node, legacy_raid_node(*controller, traffic), end_of_node);
      entries["/proc/driver/" + name + '/' + name + number] = [&device = *controller] {
        return legacy_raid_entry(device);
      };
    };
    if (driver == "native")
      native_raid_driver_.attach(*controller);
    else if (driver == "native-pqi")
      native_pqi_driver_.attach(*controller);
    else if (driver == "legacy")
      list("qnka", "/dev/qnka", "");
    else if (driver == "legacy-zciss")
      list("zciss", "/dev/zciss-c", "d0");
    else if (driver == "aacraid")
      add_behind_aacraid(*controller);
    else if (driver == "block-scsi")
      add_node("/dev/bsg/qnka", block_scsi_node(*controller, traffic));
    else
      throw std::invalid_argument(
          "driver is none of native, native-pqi, legacy, legacy-zciss, aacraid and block-scsi: '" + driver + "'");
    // The lines that follow attach their devices to this controller until another one, or a
    // setting "on", takes its place.
    adapter_ = controller.get();
    return controller;
  }
  if (declaration.kind() == "host-bus-adapter") {
    auto adapter = std::make_unique<HostBusAdapter>(declaration, ++slots_);
    // The first adapter gets /dev/mpt2ctl:0, the next one /dev/mpt2ctl:1, each with a control
    // bound to itself.
    add_node("/dev/mpt2ctl:", [this, &hba = *adapter](unsigned long request, const host::Record& record) {
      return hba.control(request, record, traffic);
    });
    adapter_ = adapter.get();
    return adapter;
  }
  if (declaration.kind() == "megaraid-controller") {
    auto controller = std::make_unique<MegaraidController>(declaration, ++slots_);
    add_megaraid_driver(declaration.get("driver", "native")).attach(*controller);
    adapter_ = controller.get();
    return controller;
  }
  if (declaration.kind() == "nvme-drive") {
    auto drive = make_nvme_drive(declaration);
    // A drive on a controller is reached through that one alone and gets no driver of its own.
    // Either way adapter_ stays as it was, so an NVMe drive between other lines doesn't change
    // where those hang.
    if (const std::string controller = declaration.get("on", ""); !controller.empty()) {
      dynamic_cast<MegaraidController&>(find(controller)).attach(*drive);
      return drive;
    }
    drivers_.push_back(&nvme_driver_.attach(*drive));
    return drive;
  }
  if (declaration.kind() == "marvell-drive") {
    auto drive = make_marvell_drive(declaration);
    marvell_tool_.attach(*drive);
    return drive;
  }
  const auto* const kind = std::ranges::find(behind_a_controller, declaration.kind(), &Kind::name);
  if (kind == std::end(behind_a_controller))
    throw std::invalid_argument("there is no kind of device called '" + declaration.kind() + "'");
  // This changes adapter_ for the following lines as well. A name that belongs to something other
  // than an adapter leaves it null, which the next check reports.
  if (const std::string other = declaration.get("on", ""); !other.empty())
    adapter_ = dynamic_cast<Adapter*>(&find(other));
  if (!adapter_) throw std::invalid_argument("'" + declaration.kind() + "' needs a controller above it");
  auto device = kind->make(declaration);
  // Enclosures and logical drives are accepted only by an array controller. The check comes before
  // attach(), so a refused device never hangs on the adapter.
  const bool is_array = dynamic_cast<KestroArray*>(adapter_);
  if (!is_array && (dynamic_cast<Enclosure*>(device.get()) || dynamic_cast<LogicalDrive*>(device.get())))
    throw std::invalid_argument("'" + declaration.kind() + "' needs a controller, not '" + adapter_->name + "'");
  adapter_->attach(*device);
  // The same device is attached a second time, to another adapter, which makes two ways to it.
  if (const std::string other = declaration.get("also-on", ""); !other.empty())
    dynamic_cast<Adapter&>(find(other)).attach(*device);
  // An array controller shows all devices as its own, wherever they hang.
  auto* const expander = dynamic_cast<Adapter*>(device.get());
  // Below other adapters the lines that follow hang behind the expander, and a further expander
  // there goes behind this one.
  if (expander && !is_array) adapter_ = expander;
  return device;
}

void SimulatedHost::add_behind_aacraid(KestroArray& controller) {
  const std::string number = add_node("/dev/aac", sis_node(controller, traffic));
  // Without the link there would be a node but nothing at its path to say what it is.
  links["/dev/aac" + number] = host::Link::to_device_node;
  entries["/proc/scsi/aacraid/" + number] = [&controller] { return sis_entry(controller); };

  const KestroArray::PciIdentity& pci = controller.pci();
  char text[40];
  // The line has 29 characters while the slot needs two digits, so it fits into the buffer with
  // its end.
  std::snprintf(text, sizeof text, "0000%02x\t00\t%04x%04x\t0\taacraid\n", slots_, pci.vendor, pci.device);
  std::function<std::string()>& list = entries["/proc/bus/pci/devices"];
  // Each controller wraps the list that was there: the old function is copied into the new one,
  // runs first, and the new line follows. Without the copy the function would call itself.
  list = [before = list, line = std::string(text)] { return (before ? before() : "") + line; };
  std::snprintf(text, sizeof text, "/proc/bus/pci/%02x/00.0", slots_);
  entries[text] = [&pci] {
    // The two numbers come behind 2Ch bytes of zeros, the subsystem's vendor at 2Ch and its device
    // at 2Eh, the lower byte first. The rest is filled up to 64 bytes.
    Bytes configuration(0x2C);
    for (const le16 id : {pci.subsystem_vendor, pci.subsystem_device})
      std::ranges::copy(bytes_of(id), std::back_inserter(configuration));
    configuration.resize(64);
    return std::string(configuration.begin(), configuration.end());
  };
}

MegaraidDriver& SimulatedHost::add_megaraid_driver(const std::string& name) {
  if (name == "native") return native_megaraid_driver_;
  using enum MegaraidIoctl;
  const struct {
    std::string_view name;
    const char* node;
    MegaraidIoctl command;
  } others[] = {{"legacy", "/dev/megaraid_sas_ioctl", command},
                {"legacy-perc9", "/dev/megaraid_perc9_ioctl", command},
                {"software-raid", "/dev/megaraid_swr_ioctl_node", software_raid_command}};
  const auto* const other = std::ranges::find(others, name, [](const auto& each) { return each.name; });
  if (other == std::end(others))
    throw std::invalid_argument("driver is none of native, legacy, legacy-perc9 and software-raid: '" + name + "'");
  // Made for the first controller with this driver; later ones with the same name get the same
  // driver. The node below is likewise added once.
  MegaraidDriver& driver = older_megaraid_drivers_.try_emplace(name, traffic).first->second;
  nodes_.try_emplace(other->node,
                     [&driver, command = other->command](unsigned long request, const host::Record& record) {
                       return driver.control(request, record, command);
                     });
  return driver;
}

std::string SimulatedHost::add_node(const std::string& prefix, Control control, const std::string& suffix) {
  // Tries numbers from 0 until a path is free: with /dev/qnka0 taken, it adds /dev/qnka1 and
  // returns "1". The control is copied into the table, not moved, as a failed attempt mustn't use
  // it up.
  for (int number = 0;; ++number)
    if (nodes_.try_emplace(prefix + std::to_string(number) + suffix, control).second) return std::to_string(number);
}

Device& SimulatedHost::find(std::string_view name) {
  // Entries of remarks have no device, and neither has the line that is just being read, so a line
  // can name only devices above it.
  for (const Entry& entry : devices_)
    if (entry.device && entry.device->name == name) return *entry.device;
  throw std::invalid_argument("the host has no device '" + std::string(name) + "'");
}

/// Writes a new file and puts it in the old one's place, so that no reader meets half a file.
void SimulatedHost::save() const {
  // A host that was made from texts has no file to keep.
  if (file_.empty()) return;
  // Shared by all hosts, as two writers of one file would use the same name for the new one.
  static std::mutex one_at_a_time;
  const std::lock_guard lock(one_at_a_time);
  const std::filesystem::path fresh = file_.string() + ".new";
  std::ofstream stream(fresh);
  // A device's line is written with its present settings, any other as it was read.
  for (const Entry& entry : devices_) stream << (entry.declaration ? entry.declaration->line() : entry.line) << '\n';
  // Closing writes out what is still buffered, so an error there shows only in the check that
  // follows. If it fails, the old file remains untouched.
  stream.close();
  if (!stream) throw std::runtime_error("The host file " + file_.string() + " can't be written.");
  std::filesystem::rename(fresh, file_);
}

void SimulatedHost::reboot() {
  // The time passes before the devices power on, so what they measure by the clock is ten minutes
  // further when they do.
  traffic.let_pass(std::chrono::minutes(10));
  for (const Entry& entry : devices_) {
    // An entry without a device can also lack the declaration that the next line uses.
    if (!entry.device) continue;
    boot(*entry.declaration);
    entry.device->power_on();
  }
}

host::Opened<host::DeviceNode> SimulatedHost::do_open_node(const std::string& path, host::Access) {
  // A host that has ended has no paths, hence ENOENT, while nodes opened before answer ENODEV.
  if (traffic.ended()) return {nullptr, ENOENT};
  if (const auto node = nodes_.find(path); node != nodes_.end()) return {std::make_unique<Node>(traffic, node->second)};
  if (const auto driver = packet_drivers.find(path); driver != packet_drivers.end())
    return {std::make_unique<PacketNode>(driver->second)};
  return {nullptr, ENOENT};
}

host::Opened<host::ManagementSession> SimulatedHost::do_open_session(const host::ManagementSignature& signature) {
  if (traffic.ended()) return {nullptr, host_ended};
  // Drivers are asked in the order in which they were attached, and the first that answers the
  // signature gets the session.
  for (Driver* const driver : drivers_)
    if (driver->answers(signature)) return {std::make_unique<Session>(traffic, *driver, signature)};
  return {nullptr, no_driver};
}

std::optional<std::string> SimulatedHost::system_version() { return version; }

std::optional<std::string> SimulatedHost::do_read_entry(const std::string& path, std::size_t limit) {
  const auto entry = entries.find(path);
  if (traffic.ended() || entry == entries.end()) return std::nullopt;
  // The text is made anew at each read, so it shows the device as it is now; the limit only cuts
  // it.
  return entry->second().substr(0, limit);
}

int SimulatedHost::do_write_entry(const std::string& path, host::ConstBytes content) {
  const auto entry = entries.find(path);
  if (traffic.ended() || entry == entries.end()) return ENOENT;
  // From now on the entry returns this fixed text and no longer follows the device. Only entries
  // that exist can be written.
  entry->second = [text = std::string(content.begin(), content.end())] { return text; };
  return 0;
}

int SimulatedHost::do_remove_entry(const std::string& path) {
  return !traffic.ended() && entries.erase(path) != 0 ? 0 : ENOENT;
}

std::optional<std::string> SimulatedHost::do_read_memory(std::uint64_t address, std::size_t length) {
  // Finds the first piece that begins behind the address, so the one before it is the only one
  // that can hold it.
  const auto next = memory.upper_bound(address);
  if (traffic.ended() || next == memory.begin()) return std::nullopt;
  const auto& [begin, content] = *std::prev(next);
  if (address - begin >= content.size()) return std::nullopt;
  // What lies behind the piece reads as zeros. From a piece of 50 bytes at 100, 40 bytes at 120
  // are the last 30 of it and 10 zeros; at 150 there is nothing to read.
  std::string bytes = content.substr(address - begin, length);
  bytes.resize(length);
  return bytes;
}

std::vector<std::string> SimulatedHost::list_entries(const std::string& path) {
  // Several entries can lie below the same name, and the set keeps it once, in order.
  std::set<std::string> names;
  for (const auto& [entry, content] : entries)
    if (!traffic.ended() && entry.starts_with(path + '/'))
      names.insert(entry.substr(path.size() + 1, entry.find('/', path.size() + 1) - path.size() - 1));
  return {names.begin(), names.end()};
}

host::Link SimulatedHost::link_at(const std::string& path) {
  const auto link = links.find(path);
  return traffic.ended() || link == links.end() ? host::Link::none : link->second;
}

host::ChildResult SimulatedHost::do_run(const std::vector<std::string>& words, std::chrono::milliseconds time_limit,
                                        host::AtLimit) {
  // Rounded up, so that the tool never gets less time than was granted: 1500 milliseconds become 2
  // seconds.
  return marvell_tool_.run(words, std::chrono::ceil<std::chrono::seconds>(time_limit), traffic);
}

// The real time, moved on by what was slept here, while steady_now() goes by the simulated clock
// alone.
std::chrono::system_clock::time_point SimulatedHost::now() { return std::chrono::system_clock::now() + slept_.load(); }

std::chrono::steady_clock::time_point SimulatedHost::steady_now() {
  return std::chrono::steady_clock::time_point(traffic.now());
}

void SimulatedHost::do_sleep(std::chrono::milliseconds time) {
  traffic.let_pass(time);
  auto slept = slept_.load();
  // When another thread has slept in the meantime, the exchange fails and loads the new sum, to
  // which the next attempt adds. So no sleep is lost.
  while (!slept_.compare_exchange_weak(slept, slept + time)) {
  }
}

}  // namespace simulator
