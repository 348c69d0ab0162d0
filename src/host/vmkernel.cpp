// The one file that knows how the libraries of ESXi want their calls and records. None of it has been tried on a real
// host: when one answers otherwise, this is the place to mend.
#include "host/vmkernel.hpp"

#include <dlfcn.h>

#include <array>
#include <cstring>

namespace host {
namespace {

constexpr int no_management = -1;

struct ParameterInfo {
  std::uint32_t size;
  std::uint32_t kind;
};

struct CallbackInfo {
  std::uint64_t id;
  std::uint32_t location;
  std::uint32_t synchronous;
  std::uint32_t parameter_count;
  std::array<ParameterInfo, 8> parameters;
};

struct ApiSignature {
  std::uint32_t version;
  char name[32];
  char vendor[32];
  std::uint32_t callback_count;
  const CallbackInfo* callbacks;
};

using Handle = void*;
using InitCall = int(const ApiSignature*, std::uint64_t cookie, Handle*);
using BeginCall = int(Handle);
using InvokeCall = int(Handle, std::uint64_t instance, std::uint64_t callback, std::uint32_t count, ...);
using DestroyCall = int(Handle);
using VersionCall = int(char* product, char* product_version, char* build_version, char* build_date, char* build_time,
                        std::uint32_t* build_number);

template <class Call>
Call* find(void* library, const char* name) {
  return library ? reinterpret_cast<Call*>(dlsym(library, name)) : nullptr;
}

template <std::size_t Size>
void put(char (&field)[Size], std::string_view text) {
  text.copy(field, Size - 1);
}

class Session : public ManagementSession {
 public:
  Session(void* library, const ManagementSignature& signature)
      : begin_(find<BeginCall>(library, "vmk_MgmtUserBegin")),
        invoke_(find<InvokeCall>(library, "vmk_MgmtUserCallbackInvokeInt")),
        destroy_(find<DestroyCall>(library, "vmk_MgmtUserDestroy")) {
    for (const Callback& callback : signature.callbacks) {
      CallbackInfo& info = callbacks_.emplace_back();
      info.id = callback.id;
      info.location = callback.location;
      info.synchronous = callback.synchronous;
      for (const CallbackParameter& parameter : callback.parameters)
        info.parameters.at(info.parameter_count++) = {parameter.size, static_cast<std::uint32_t>(parameter.direction)};
    }
    signature_.version = signature.version;
    put(signature_.name, signature.name);
    put(signature_.vendor, signature.vendor);
    signature_.callback_count = static_cast<std::uint32_t>(callbacks_.size());
    signature_.callbacks = callbacks_.data();
  }

  ~Session() override {
    const MustFinish closing;
    if (handle_) watched("", {}, [&] { return destroy_(handle_); });
  }

  int open(InitCall* init) {
    if (!init || !invoke_ || !destroy_) return no_management;
    const int status = init(&signature_, 0, &handle_);
    return status == 0 && !handle_ ? no_management : status;
  }

 private:
  int do_begin() override { return begin_ ? begin_(handle_) : no_management; }

  int do_invoke(std::uint64_t callback, const std::vector<Record>& parameters) override {
    std::array<void*, 4> address{};
    if (parameters.size() > address.size()) return no_management;
    for (std::size_t i = 0; i < parameters.size(); ++i) {
      if (!parameters[i].sound()) return no_management;
      address[i] = address_of(parameters[i]);
    }
    return invoke_(handle_, 0, callback, static_cast<std::uint32_t>(parameters.size()), address[0], address[1],
                   address[2], address[3]);
  }

  BeginCall* begin_;
  InvokeCall* invoke_;
  DestroyCall* destroy_;
  std::vector<CallbackInfo> callbacks_;
  ApiSignature signature_{};
  Handle handle_ = nullptr;
};

}  // namespace

void* address_of(const Record& record) {
  for (const Attachment& attachment : record.attachments) {
    const std::uint64_t address = reinterpret_cast<std::uintptr_t>(attachment.buffer.data());
    static_assert(sizeof address == Record::address_size);
    std::memcpy(&record.bytes[attachment.offset], &address, sizeof address);
  }
  return record.bytes.data();
}

Vmkernel::Vmkernel(const std::string& management_library, const std::string& user_library)
    : management_(dlopen(management_library.c_str(), RTLD_NOW)), user_(dlopen(user_library.c_str(), RTLD_NOW)) {}

Opened<ManagementSession> Vmkernel::open_session(const ManagementSignature& signature) const {
  auto session = std::make_unique<Session>(management_, signature);
  if (const int error = session->open(find<InitCall>(management_, "vmk_MgmtUserInit"))) return {nullptr, error};
  return {std::move(session)};
}

std::optional<std::string> Vmkernel::system_version() const {
  auto* const read = find<VersionCall>(user_, "VmkuserVersion_GetSystemVersion");
  char text[5][256] = {};
  std::uint32_t build = 0;
  if (!read || read(text[0], text[1], text[2], text[3], text[4], &build) != 0) return std::nullopt;
  return std::string(text[1], strnlen(text[1], sizeof text[1]));
}

}  // namespace host
