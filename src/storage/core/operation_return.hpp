// How an operation went. Nothing in the storage library throws to report a device's failure: every operation, every
// command sent on its behalf and every step of a re-enumeration ends in one of these.
#pragma once

#include <initializer_list>
#include <string_view>
#include <vector>

#include "base/attribute_names.hpp"
#include "storage/core/attributes.hpp"

namespace Core {

/// ATTR_NAME_STATUS says whether it succeeded or what kind of failure it was, further attributes tell the details.
class OperationReturn : public AttributeSource {
 public:
  struct Detail {
    std::string_view name;
    AttributeValue value;
  };

  explicit OperationReturn(std::string_view status = names::ATTR_VALUE_STATUS_SUCCESS,
                           std::initializer_list<Detail> details = {}) {
    Receive(names::ATTR_NAME_STATUS, status);
    for (const Detail& detail : details) Publish(detail.name, detail.value);
  }
  /// Several requests made as one. It is false as a whole: the caller judges them one by one.
  explicit OperationReturn(const std::vector<OperationReturn>& results);

  explicit operator bool() const {
    return hasAttributeAndIs(names::ATTR_NAME_STATUS, names::ATTR_VALUE_STATUS_SUCCESS);
  }
  /// Records a failure. The first one counts: a later one changes nothing.
  void Fail(std::string_view status, std::initializer_list<Detail> details = {});
  /// Of several requests made as one.
  std::vector<OperationReturn> results() const;
};

}  // namespace Core
