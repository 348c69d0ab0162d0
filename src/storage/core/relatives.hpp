// Finding a device's relatives in the tree by their types, and linking devices that are related across it.
#pragma once

#include <cstddef>
#include <memory>
#include <string_view>
#include <vector>

#include "storage/core/device.hpp"

namespace Core {

/// The nearest device of the type, from `start` itself up to the root. Null when there is none.
template <class Type>
std::shared_ptr<Type> findUp(Device& start) {
  for (auto device = start.getDevicePtr(); device && device->isValid(); device = device->pParent())
    if (auto found = std::dynamic_pointer_cast<Type>(device)) return found;
  return nullptr;
}

/// The same for the first of several types that has any: a farther one of the first type wins over a nearer one of the
/// second.
template <class First, class Second, class... Others>
std::shared_ptr<Device> findUp(Device& start) {
  if (auto found = findUp<First>(start)) return found;
  return findUp<Second, Others...>(start);
}

enum class Stale { skipped, included };

/// All devices of the type, from `start` itself down, each before those below it. Discovery finds what it hasn't found
/// again so far only with `Stale::included`.
template <class Type>
std::vector<std::shared_ptr<Type>> findDown(Device& start, Stale stale = Stale::skipped) {
  std::vector<std::shared_ptr<Type>> found;
  const auto visit = [&](const auto& self, const std::shared_ptr<Device>& device) -> void {
    if (stale == Stale::skipped && !device->isValid()) return;
    if (auto match = std::dynamic_pointer_cast<Type>(device)) found.push_back(std::move(match));
    for (const auto& child : device->children()) self(self, child);
  };
  visit(visit, start.getDevicePtr());
  return found;
}

/// Which of two associated devices lists the other.
enum class Listing { source = 2, both = 3 };

/// Associates `source` with each device of the type below `root` that is related to it. Returns how many were.
template <class Type, class Related>
std::size_t buildAssociation(Device& source, std::string_view name, Listing listing, Device& root, Related isRelated) {
  std::size_t count = 0;
  for (const auto& candidate : findDown<Type>(root)) {
    if (!isRelated(*candidate)) continue;
    source.associate(name, *candidate);
    if (listing == Listing::both) candidate->associate(name, source);
    ++count;
  }
  return count;
}

}  // namespace Core
