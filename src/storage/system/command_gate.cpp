/*
 * Routes requests to their senders and keeps a store of replies, one map per controller, in front
 * of the SCSI and BMIC ones. Those two go through answer, which looks in the store, sends if
 * nothing fits and then decides whether to keep the reply; the other requests with a body go
 * through forward, which empties the controller's store around a command that may write. One mutex
 * guards the store but is not held while a command is on its way. The counter of changes makes up
 * for that gap: a reply is kept only if nothing was forgotten since the lookup.
 */
#include "storage/system/command_gate.hpp"

#include <algorithm>
#include <atomic>
#include <map>
#include <mutex>
#include <vector>

#include "host/watch.hpp"
#include "storage/common/fresh_answers.hpp"
#include "storage/system/command_logger.hpp"
#include "storage/system/device_handle.hpp"
#include "storage/system/send_command.hpp"

namespace Core::SysMod {
namespace {

using namespace Interface::SysMod::Command;

struct RememberedReply {
  std::vector<std::uint8_t> data;
  std::uint16_t commandStatus;
};

// An entry with enabled off still exists, so the handle counts as valid, but answer adds no
// replies to it.
struct CacheState {
  bool enabled;
  std::map<std::string, RememberedReply> replies;
};

// Atomic because forward and answer read it without the mutex. It is written under the mutex,
// together with the clearing of the map.
std::atomic<bool> g_commandCacheEnabled = false;
std::mutex mutex;  // guards what follows
bool g_defaultCacheFlag = false;
std::map<std::string, CacheState> g_cacheStateMap;  // by unique key, which all devices of a controller share
// Raised on each forgetting, whichever controller it was for, so a change on one controller also
// keeps replies under way from another out of the store. That costs a repeated command, never a
// stale reply.
std::uint64_t changes = 0;                          // how often something was forgotten

// The caller must hold the mutex, and the pointer is good only until it is released, since another
// thread may then clear the map.
CacheState* find_state(const std::string& handle) {
  const auto state = g_cacheStateMap.find(getDeviceUniqueKey(handle));
  return state == g_cacheStateMap.end() ? nullptr : &state->second;
}

/// The device and the command, without the length that it asks for, so that a short reply can be cut from a long one.
std::string key_of(const std::string& handle, std::span<const std::uint8_t> block, std::size_t wanted) {
  std::vector<std::uint8_t> command(block.begin(), block.end());
  const auto clear_length = [&]<class Length>(std::size_t offset, Length) {
    // Blanked only when the field equals the size of the buffer. Six-byte commands that ask for 36
    // and for 96 bytes in byte 4 thus share a key, while a field that counts something else stays
    // in the key and keeps its commands apart.
    if (record_at<Length>(command, offset) == wanted) std::fill_n(&command[offset], sizeof(Length), 0);
  };
  switch (command.size()) {
    case 6: clear_length(4, std::uint8_t{}); break;
    case 10: clear_length(7, be16{}); break;
    case 12: clear_length(6, be32{}); break;
    case 16: clear_length(10, be32{}); break;
  }
  // The handle is part of the key because devices of one controller share a map of replies.
  return handle + '\n' + std::string(command.begin(), command.end());
}

std::string key_of(const std::string& handle, const SCSIRequest& request) {
  return "SCSI " + key_of(handle, request.cdb, request.data.size());
}

std::string key_of(const std::string& handle, const BMICRequest& request) {
  return "BMIC " + key_of(handle, request.cdb(), request.data.size());
}

/// Answers from memory. False when less is remembered than the request wants.
bool recall(const RememberedReply& reply, Outcome& outcome, std::span<std::uint8_t> data) {
  // With 96 bytes remembered, a request for 36 gets the first 36 and the status more_bytes, as if
  // the device had more to give. A request for 255 is refused here and goes to the device.
  if (data.size() > reply.data.size()) return false;
  std::copy_n(reply.data.begin(), data.size(), data.begin());
  std::ranges::fill(outcome.sense, 0);
  outcome.clear();
  outcome.commandStatus = data.size() < reply.data.size() ? Outcome::more_bytes : reply.commandStatus;
  return true;
}

void EmptyCacheFor(const std::string& handle) {
  const std::lock_guard lock(mutex);
  // Counted even when the controller has no entry. The mutex is not recursive, so callers must not
  // hold it.
  ++changes;
  if (CacheState* const state = find_state(handle)) state->replies.clear();
}

/// Whoever watches the thread learns which device it waits for.
template <class Request>
bool send_named(const std::string& handle, Request& request, bool (&send)(const std::string&, Request&)) {
  const host::Asking device(place_in_words(handle));
  return send(handle, request);
}

/// Sends a command whose reply is not remembered. When it may change the device, what the device said before counts no
/// more, nor does what it says meanwhile.
template <class Request>
bool forward(const std::string& handle, Request& request, bool (&send)(const std::string&, Request&)) {
  // A request type without a transfer direction counts as one that may write.
  bool only_reads = false;
  if constexpr (requires { request.transferType; }) only_reads = request.transferType == EnTransferType::In;
  if (!g_commandCacheEnabled || only_reads) return send_named(handle, request, send);
  EmptyCacheFor(handle);
  const bool sent = send_named(handle, request, send);
  // The second emptying drops what other threads stored while the command ran, and stops reads
  // begun in that time from being stored afterwards.
  EmptyCacheFor(handle);
  return sent;
}

template <class Request>
bool answer(const std::string& handle, Request& request, bool passThrough, bool noCache,
            bool (&send)(const std::string&, Request&)) {
  if (!g_commandCacheEnabled || passThrough || Common::FreshAnswers::wanted() ||
      request.transferType != EnTransferType::In)
    return forward(handle, request, send);

  const std::string key = key_of(handle, request);
  std::unique_lock lock(mutex);
  // Taken under the same lock as the lookup, so that no forgetting can slip in between unnoticed.
  const std::uint64_t changes_before = changes;
  if (const CacheState* const state = find_state(handle))
    if (const auto reply = state->replies.find(key);
        reply != state->replies.end() && recall(reply->second, request, request.data))
      return true;
  // Sending may take long; other threads can use the store meanwhile.
  lock.unlock();

  const bool sent = send_named(handle, request, send);
  if (!sent || noCache || !request.good() || request.rest != 0) return sent;  // more may come the next time
  lock.lock();
  // Looked up anew, because the entry may have gone while the mutex was free.
  CacheState* const state = find_state(handle);
  if (state && state->enabled && changes == changes_before)
    state->replies[key] = {{request.data.begin(), request.data.end()}, request.commandStatus};
  return true;
}

}  // namespace

bool ProcessSCSICommand(const std::string& handle, SCSIRequest& request, bool passThrough, bool noCache) {
  const CommandTimer timer("SCSI Command", request.cdb.empty() ? 0 : request.cdb.front());
  return answer(handle, request, passThrough, noCache, SendSCSICommand);
}
bool ProcessBMICCommand(const std::string& handle, BMICRequest& request, bool passThrough, bool noCache) {
  const CommandTimer timer("BMIC Opcode", request.opcode, Common::DebugLogger::bmic);
  return answer(handle, request, passThrough, noCache, SendBMICCommand);
}
bool ProcessATACommand(const std::string& handle, ATARequest& request) {
  const CommandTimer timer("ATA Command");
  return forward(handle, request, SendATACommand);
}
bool ProcessCSMICommand(const std::string& handle, CSMIRequest& request) {
  const CommandTimer timer("CSMI Command");
  return forward(handle, request, SendCSMICommand);
}
bool ProcessNVMECommand(const std::string& handle, NVMERequest& request) {
  const CommandTimer timer("NVME Command");
  return forward(handle, request, SendNVMECommand);
}
bool ProcessLogicalIOCommand(const std::string& handle, LogicalIORequest& request) {
  const CommandTimer timer("Logical IO Command");
  return forward(handle, request, SendLogicalIOCommand);
}
bool ProcessSMPCommand(const std::string& handle, SMPRequest& request) {
  const CommandTimer timer("SMP Command", request.function);
  return forward(handle, request, SendSMPCommand);
}
bool ProcessRegNewDisk(const std::string& handle) {
  const host::Asking device(place_in_words(handle));
  return SendRegNewDiskMessage(handle);  // the driver tells the host; the controller stays as it is
}

void SetCommandCacheState(bool on) {
  const std::lock_guard lock(mutex);
  // Setting the value that already holds keeps the entries and their replies.
  if (on != g_commandCacheEnabled) {
    ++changes;
    g_cacheStateMap.clear();
  }
  g_commandCacheEnabled = on;
  if (!on) g_defaultCacheFlag = false;
}

bool GetCommandCacheState() { return g_commandCacheEnabled; }

void SetDefaultCacheFlag(bool on) {
  const std::lock_guard lock(mutex);
  g_defaultCacheFlag = on;
}

bool GetDefaultCacheFlag() {
  const std::lock_guard lock(mutex);
  return g_defaultCacheFlag;
}

void InsertCacheState(const std::string& handle) {
  const std::lock_guard lock(mutex);
  // An entry that is already there keeps its flag and replies; the default flag counts only at the
  // first insertion.
  g_cacheStateMap.try_emplace(getDeviceUniqueKey(handle), CacheState{g_defaultCacheFlag, {}});
}

bool IsValidDeviceHandle(const std::string& handle) {
  const std::lock_guard lock(mutex);
  return find_state(handle) != nullptr;
}

void SetCacheStateForDevice(const std::string& handle, bool on) {
  const std::lock_guard lock(mutex);
  CacheState* const state = find_state(handle);
  if (!state) return;
  state->enabled = on;
  // The lookup in answer doesn't ask for enabled, so old replies would still be given out if they
  // stayed.
  if (!on) state->replies.clear();
}

bool GetCacheStateForDevice(const std::string& handle) {
  const std::lock_guard lock(mutex);
  const CacheState* const state = find_state(handle);
  return state && state->enabled;
}

void ClearCacheContentsForDevice(const std::string& handle) { EmptyCacheFor(handle); }

bool GetCacheHasContentsForDevice(const std::string& handle) {
  const std::lock_guard lock(mutex);
  const CacheState* const state = find_state(handle);
  return state && !state->replies.empty();
}

}  // namespace Core::SysMod
