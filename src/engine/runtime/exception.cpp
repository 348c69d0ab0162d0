#include "engine/runtime/exception.hpp"

RuntimeExceptionBase::RuntimeExceptionBase(std::string description, std::source_location where)
    : description_(std::move(description)), where_(where), message_(buildMessage(false)) {}

RuntimeExceptionBase::RuntimeExceptionBase(const std::exception& cause, std::source_location where)
    : RuntimeExceptionBase(std::string(cause.what()), where) {}

RuntimeExceptionBase::RuntimeExceptionBase(const RuntimeExceptionBase& other)
    : std::exception(other),
      PrintableInterface(other),
      description_(other.description_),
      where_(other.where_),
      detail_(other.detail_),
      message_(buildMessage(false)),
      format_(other.format_) {}

std::string RuntimeExceptionBase::where() const {
  return std::string(where_.file_name()) + ":" + std::to_string(where_.line());
}

std::string RuntimeExceptionBase::buildMessage(bool with_location) const {
  std::string message = with_location ? where() + ": " : "";
  message += description_;
  if (!detail_.empty()) message += "\n\t" + detail_;
  return message;
}
