// What a device lists of others, fetched once in a re-enumeration:
//
//   const PhysicalDeviceIterator& physicalDevices() {
//     return physicalDevices_.of(*this, [&] { return PhysicalDeviceIterator(handle()); });
//   }
//   ...
//   Listed<PhysicalDeviceIterator> physicalDevices_;
#pragma once

#include "storage/core/device.hpp"

namespace Schema {

template <class List>
class Listed {
 public:
  const List& of(const Core::Device& device, auto fetch) {
    const unsigned run = device.reenumeration();
    if (run == 0 || run != run_) list_ = fetch();
    run_ = run;
    return list_;
  }

 private:
  List list_;
  unsigned run_ = 0;
};

}  // namespace Schema
