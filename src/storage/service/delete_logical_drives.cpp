#include "storage/service/delete_logical_drives.hpp"

#include <algorithm>

#include "base/text.hpp"
#include "host/watch.hpp"
#include "storage/common/conversion.hpp"
#include "storage/common/debug_logger.hpp"
#include "storage/operations/cache_ratio.hpp"
#include "storage/operations/settings/bus_rescan.hpp"
#include "storage/service/partition_tables.hpp"

namespace Operations {

namespace {

using namespace names;
using Schema::Array;
using Schema::ArrayController;
using Schema::LogicalDrive;

std::uint64_t offset_of(const LogicalDrive& drive) {
  return leading_number<std::uint64_t>(drive.getValueFor(ATTR_NAME_DATA_OFFSET));
}

bool is_cached(const LogicalDrive& drive) {
  return drive.hasAttributeAndIs(ATTR_NAME_CACHING_ASSOCIATION, ATTR_VALUE_CACHING_ASSOCIATION_PRIMARY_LUN);
}
bool is_cache(const LogicalDrive& drive) {
  return drive.hasAttributeAndIs(ATTR_NAME_CACHING_ASSOCIATION, ATTR_VALUE_CACHING_ASSOCIATION_CACHE_LUN);
}
bool holds_caches(const std::shared_ptr<Array>& array) {
  return array->hasAttributeAndIs(ATTR_NAME_ARRAY_TYPE, ATTR_VALUE_ARRAY_TYPE_CACHE);
}

/// The logical drive that caches this one. Both have to name each other: it is going to be deleted, too.
std::shared_ptr<LogicalDrive> cache_of(ArrayController& controller, const LogicalDrive& drive) {
  for (const auto& other : Core::findDown<LogicalDrive>(controller))
    if (is_cache(*other) && drive.hasAttributeAndIs(ATTR_NAME_CACHE_LUN, other->getValueFor(ATTR_NAME_DRIVE_NUMBER)) &&
        other->hasAttributeAndIs(ATTR_NAME_PRIMARY_LUN, drive.getValueFor(ATTR_NAME_DRIVE_NUMBER)))
      return other;
  return nullptr;
}

struct Doomed {
  std::shared_ptr<LogicalDrive> drive;
  /// Whose role as a cache has to end first: another one that goes as well, or the drive itself.
  std::shared_ptr<LogicalDrive> cache = nullptr;
};

/// Whether nothing that stays lies behind a cache in its array.
bool are_last(const std::vector<Doomed>& doomed) {
  const auto goes = [&](const auto& drive) {
    return std::ranges::any_of(doomed, [&](const Doomed& each) { return each.drive == drive || each.cache == drive; });
  };
  return std::ranges::all_of(doomed, [&](const Doomed& each) {
    const auto array = each.cache ? each.cache->pParent() : nullptr;
    return !array || std::ranges::all_of(Core::findDown<LogicalDrive>(*array), [&](const auto& other) {
      return offset_of(*other) <= offset_of(*each.cache) || goes(other);
    });
  });
}

void bmicDelete(LogicalDrive& drive, OperationReturn& result) {
  const auto told = ask_whole<SenseLogicalDriveConfigurationTrait>(drive, drive, result);
  if (!told) return;
  payload::LOGICAL_DRIVE_CONFIG configuration = *told;
  if (configuration.wAssignedDrives == 0) return result.Fail(ATTR_VALUE_STATUS_FAILURE);  // the controller has none
  configuration.wAssignedDrives = 0;
  const auto record = told.bytes_with(configuration);
  executeCommand(SetLogicalDriveCommand<SetLogicalDriveConfigurationTrait>(record, drive), drive, result);
}

/// Data that only the cache holds is lost when the cache is deleted before this has succeeded.
void DeleteCaching(LogicalDrive& cache, bool cacheDestroyFlag, OperationReturn& result) {
  const CachedDriveAddress address(cache.logicalDriveNumber(), cacheDestroyFlag ? 2 : 3);
  executeCommand(SetControllerCommand<SetSSDCacheLUNTrait>(payload::LU_CACHE_CREATE{}, address), cache, result);
}

/// Whether its status lets one read and write its blocks.
bool IsStatusOK(const LogicalDrive& drive) {
  constexpr std::string_view others[] = {ATTR_VALUE_STATUS_FAILED,
                                         ATTR_VALUE_STATUS_NOT_CONFIGURED,
                                         ATTR_VALUE_STATUS_EJECTED,
                                         ATTR_VALUE_STATUS_WRONG_DRIVE_REPLACED,
                                         ATTR_VALUE_STATUS_RPI_IN_PROGRESS,
                                         ATTR_VALUE_STATUS_DRIVE_IMPROPERLY_CONNECTED,
                                         ATTR_VALUE_STATUS_ERASE_IN_PROGRESS,
                                         ATTR_VALUE_STATUS_NOT_YET_AVAILABLE};
  return std::ranges::count(others, drive.getValueFor(ATTR_NAME_STATUS)) == 0;
}

/// A drive that stays keeps what the host finds its partitions by.
void delete_with_partitions(LogicalDrive& drive, OperationReturn& result) {
  const host::MustFinish marking_and_deleting;  // whoever left between would leave a drive without partitions
  const bool is_readable = IsStatusOK(drive), had_record = is_readable && Schema::DeleteMBR(drive);
  const auto headers = is_readable ? Schema::DeleteGPT(drive) : std::vector<std::uint64_t>();
  bmicDelete(drive, result);
  if (result) return;
  const bool has_record = !had_record || Schema::RestoreMBR(drive);
  if (!Schema::RestoreGPT(drive, headers) || !has_record)
    Common::DebugLogger::Log(2, "%s was not deleted, and its partition table could not be restored.",
                             drive.toString().c_str());
}

/// Takes a drive that is gone out of those that the machine boots from.
OperationReturn forget_boot_volume(ArrayController& controller, const LogicalDrive& drive) {
  OperationReturn result;
  const std::string& identifier = drive.getValueFor(ATTR_NAME_VOLUME_UNIQUE_IDENTIFIER);
  if (identifier.empty() || !controller.hasAttributeAndIsTrue(ATTR_NAME_BOOT_VOLUME_SUPPORTED)) return result;
  const auto told = ask_whole<SenseControllerParametersTrait>(controller, {}, result);
  if (!told) return result;
  payload::CONTROLLER_PARAMETERS parameters = *told;
  bool is_listed = false;
  for (auto* const volume : {&parameters.sPrimaryBootLUN, &parameters.sSecondaryBootLUN}) {
    if (Conversion::arrayToString(*volume) != identifier) continue;
    std::ranges::fill(*volume, 0);
    is_listed = true;
  }
  const auto record = told.bytes_with(parameters);
  if (is_listed) executeCommand(SetControllerCommand<SetControllerParametersTrait>(record), controller, result);
  return result;
}

class Deletion {
 public:
  Deletion(ArrayController& controller, bool cacheDestroyFlag)
      : controller_(controller), cacheDestroyFlag_(cacheDestroyFlag) {}

  void below(Core::Device& device, bool withCaches);
  OperationReturn result() const { return result_ ? beside_ : result_; }

 private:
  std::vector<Doomed> drives_below(Core::Device& device, bool withCaches);
  void note(const OperationReturn& step) {
    if (beside_) beside_ = step;
  }

  ArrayController& controller_;
  const bool cacheDestroyFlag_;
  OperationReturn result_;  ///< its failure ends the deletion
  OperationReturn beside_;  ///< of what is only put in order
};

/// What lies last on its drives goes first. An array whose logical drives are cached is emptied in the order of their
/// caches, which are deleted from the end of their own array on.
std::vector<Doomed> Deletion::drives_below(Core::Device& device, bool withCaches) {
  std::vector<Doomed> doomed;
  for (const auto& drive : Core::findDown<LogicalDrive>(device)) {
    doomed.push_back({drive});
    if (!withCaches || drive->hasAttributeAndIs(ATTR_NAME_STATUS, ATTR_VALUE_STATUS_NOT_CONFIGURED)) continue;
    if (is_cache(*drive)) doomed.back().cache = drive;
    if (!is_cached(*drive)) continue;
    doomed.back().cache = cache_of(controller_, *drive);
    if (!doomed.back().cache) result_.Fail(ATTR_VALUE_STATUS_FAILURE);
  }
  std::ranges::stable_sort(doomed, std::greater(), [](const Doomed& each) { return offset_of(*each.drive); });
  if (!dynamic_cast<Array*>(&device)) return doomed;
  std::ranges::stable_sort(doomed, std::greater(), [](const Doomed& each) {
    return std::pair(each.cache != nullptr, each.cache ? offset_of(*each.cache) : 0);
  });
  if (!are_last(doomed)) result_.Fail(ATTR_VALUE_STATUS_FAILURE);
  return doomed;
}

void Deletion::below(Core::Device& device, bool withCaches) {
  if (!result_) return;
  const std::vector<Doomed> doomed = drives_below(device, withCaches);
  if (!result_) return;
  for (const auto& [drive, cache] : doomed) {
    if (cache) DeleteCaching(*cache, cacheDestroyFlag_, result_);
    if (cache && cache != drive) bmicDelete(*cache, result_);
  }
  for (std::size_t gone = 0; result_ && gone < doomed.size(); ++gone) {
    LogicalDrive& drive = *doomed[gone].drive;
    const auto array = Core::findUp<Array>(drive);
    const bool is_last = array && Core::findDown<LogicalDrive>(*array).size() == gone + 1;
    if (is_last && is_cache(drive)) note(ResetCachePctsToDefault(*array));
    delete_with_partitions(drive, result_);
    if (result_) note(forget_boot_volume(controller_, drive));
  }
  if (isBusScanAllowed()) controller_.rescanScsiBus();
}

}  // namespace

OperationReturn deleteLuns(Core::Device& device, bool cacheDestroyFlag) {
  const auto lock = device.lock();
  const auto controller = Core::findUp<ArrayController>(device);
  if (!controller) return OperationReturn(ATTR_VALUE_STATUS_FAILURE);

  Deletion deletion(*controller, cacheDestroyFlag);
  const auto arrays = Core::findDown<Array>(device);
  if (&device != controller.get() || std::ranges::none_of(arrays, holds_caches)) {
    deletion.below(device, true);
  } else {
    for (const bool caches : {true, false})  // they go before what they cache
      for (const auto& array : arrays)
        if (holds_caches(array) == caches) deletion.below(*array, caches);
  }
  return deletion.result();
}

}  // namespace Operations
