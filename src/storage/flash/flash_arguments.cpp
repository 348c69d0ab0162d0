#include "storage/flash/flash_arguments.hpp"

#include <cerrno>
#include <filesystem>
#include <fstream>

namespace Operations {

host::ConstBytes imageArgument(const Core::DeviceOperation& operation, Core::OperationReturn& result) {
  const auto image = operation.getArgAnyValue(names::ATTR_NAME_BUFFER_ADDRESS).get<host::ConstBytes>();
  if (image.empty())
    result.Fail(operation.hasArgument(names::ATTR_NAME_BUFFER_ADDRESS) ? names::ATTR_VALUE_STATUS_ARGUMENT_INVALID
                                                                       : names::ATTR_VALUE_STATUS_ARGUMENT_MISSING,
                {{names::ATTR_NAME_ARGUMENT_NAME, names::ATTR_NAME_BUFFER_ADDRESS}});
  return image;
}

std::vector<std::uint8_t> ReadFileData(const std::string& path, Core::OperationReturn& result) {
  errno = 0;
  std::error_code error;
  const std::uintmax_t size = std::filesystem::file_size(path, error);  // a folder has none
  std::vector<std::uint8_t> data(error ? 0 : size);
  std::ifstream file(path, std::ios::binary);
  file.read(reinterpret_cast<char*>(data.data()), static_cast<std::streamsize>(data.size()));
  if (file && !data.empty()) return data;
  result.Fail(names::ATTR_VALUE_STATUS_FAILURE,
              {{names::ATTR_NAME_OPERATION_FAILURE_REASON, names::ATTR_VALUE_OPERATION_FAILURE_REASON_FILE_READ_ERROR},
               {names::ATTR_NAME_OPERATION_FAILURE_REASON_ERRNO, error ? error.value() : errno}});
  return {};
}

}  // namespace Operations
