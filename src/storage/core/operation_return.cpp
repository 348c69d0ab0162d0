#include "storage/core/operation_return.hpp"

namespace Core {

OperationReturn::OperationReturn(std::vector<OperationReturn> results)
    : OperationReturn(names::ATTR_VALUE_STATUS_OPERATION_RETURN_LIST) {
  Receive(names::ATTR_NAME_OPERATION_RETURN_LIST, std::move(results));
}

void OperationReturn::Fail(std::string_view status, std::initializer_list<Detail> details) {
  if (!*this) return;
  for (const Detail& detail : details) Publish(detail.name, detail.value);
  Receive(names::ATTR_NAME_STATUS, status);
}

std::vector<OperationReturn> OperationReturn::results() const {
  return getPublicValueFor(names::ATTR_NAME_OPERATION_RETURN_LIST).get<std::vector<OperationReturn>>();
}

}  // namespace Core
