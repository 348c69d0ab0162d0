#include "storage/core/operation_return.hpp"

namespace Core {

OperationReturn::OperationReturn(const std::vector<OperationReturn>& results)
    : OperationReturn(names::ATTR_VALUE_STATUS_OPERATION_RETURN_LIST) {
  Receive(names::ATTR_NAME_OPERATION_RETURN_LIST, results);
}

void OperationReturn::Fail(std::string_view status, std::initializer_list<Detail> details) {
  if (!*this) return;
  for (const Detail& detail : details) Publish(detail.name, detail.value);
  Receive(names::ATTR_NAME_STATUS, status);
}

std::vector<OperationReturn> OperationReturn::results() const {
  std::vector<OperationReturn> results;
  for (const AttributeValue& each :
       getPublicValueFor(names::ATTR_NAME_OPERATION_RETURN_LIST).get<std::vector<AttributeValue>>())
    results.emplace_back().Receive(each.get<AttributeSource>());
  return results;
}

}  // namespace Core
