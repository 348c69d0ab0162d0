#include "storage/flash/flash_arguments.hpp"

#include <cerrno>
#include <filesystem>
#include <fstream>

namespace Operations {

namespace {

/// Empty when it is too long. When it can't be read, the result tells why.
std::vector<std::uint8_t> ReadFileData(const std::string& path, std::size_t longest, Core::OperationReturn& result) {
  errno = 0;
  std::error_code error;
  const std::uintmax_t size = std::filesystem::file_size(path, error);  // a folder has none
  if (!error && size > longest) return {};
  std::vector<std::uint8_t> data(error ? 0 : size);
  std::ifstream file(path, std::ios::binary);
  file.read(reinterpret_cast<char*>(data.data()), static_cast<std::streamsize>(data.size()));
  if (file && !data.empty()) return data;
  result.Fail(names::ATTR_VALUE_STATUS_FAILURE,
              {{names::ATTR_NAME_OPERATION_FAILURE_REASON, names::ATTR_VALUE_OPERATION_FAILURE_REASON_FILE_READ_ERROR},
               {names::ATTR_NAME_OPERATION_FAILURE_REASON_ERRNO, error ? error.value() : errno}});
  return {};
}

}  // namespace

ImageArgument::ImageArgument(const Core::DeviceOperation& operation, Core::OperationReturn& result,
                             std::size_t longest) {
  constexpr std::string_view memory = names::ATTR_NAME_BUFFER_ADDRESS, file = names::ATTR_NAME_FIRMWARE_FILE_NAME;
  const bool in_memory = operation.hasArgument(memory);
  if (in_memory)
    bytes_ = operation.getArgAnyValue(memory).get<host::ConstBytes>();
  else if (operation.hasArgument(file))
    bytes_ = file_ = ReadFileData(operation.getArgValue(file), longest, result);
  else
    result.Fail(names::ATTR_VALUE_STATUS_ARGUMENT_MISSING, {{names::ATTR_NAME_ARGUMENT_NAME, file}});
  if (bytes_.data() && !bytes_.empty() && bytes_.size() <= longest) return;
  result.Fail(names::ATTR_VALUE_STATUS_ARGUMENT_INVALID, {{names::ATTR_NAME_ARGUMENT_NAME, in_memory ? memory : file}});
  bytes_ = {};
}

}  // namespace Operations
