#include "storage/flash/flash_arguments.hpp"

#include <cerrno>
#include <fstream>
#include <iterator>

#include "storage/common/conversion.hpp"

namespace Operations {

std::optional<host::ConstBytes> imageArgument(const Core::DeviceOperation& operation, Core::OperationReturn& result) {
  const auto number = [&](std::string_view name) {
    return Conversion::toNumber<std::uintptr_t>(operation.getArgValue(name));
  };
  const auto address = number(names::ATTR_NAME_BUFFER_ADDRESS), size = number(names::ATTR_NAME_BUFFER_SIZE);
  if (size == 0 || address != 0) return host::ConstBytes(reinterpret_cast<const std::uint8_t*>(address), size);
  result.Fail(names::ATTR_VALUE_STATUS_ARGUMENT_INVALID,
              {{names::ATTR_NAME_ARGUMENT_NAME, names::ATTR_NAME_BUFFER_ADDRESS}});
  return std::nullopt;
}

std::vector<std::uint8_t> ReadFileData(const std::string& path, Core::OperationReturn& result) {
  errno = 0;
  std::ifstream file(path, std::ios::binary);
  std::vector<std::uint8_t> data{std::istreambuf_iterator<char>(file), {}};
  if (!file.bad() && !data.empty()) return data;
  result.Fail(names::ATTR_VALUE_STATUS_FAILURE,
              {{names::ATTR_NAME_OPERATION_FAILURE_REASON, names::ATTR_VALUE_OPERATION_FAILURE_REASON_FILE_READ_ERROR},
               {names::ATTR_NAME_OPERATION_FAILURE_REASON_ERRNO, errno}});
  return {};
}

}  // namespace Operations
