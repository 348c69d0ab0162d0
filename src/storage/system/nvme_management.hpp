// Talks to NVMe drives through the management interface of their driver. Each function returns 0 when all went well;
// otherwise a status of the management interface, one of the driver, the drive's own (its type in bits 8 to 10), or a
// negative error number.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "base/nvme_driver.hpp"
#include "host/host.hpp"

constexpr std::uint64_t usual_nvme_timeout = 2'000'000;  ///< microseconds

/// The adapters that discovery found. It is filled before commands are sent, and then only read.
extern Nvme_AdapterList adapterList;

/// On a failure the list is empty.
int Nvme_GetAdapterList(Nvme_AdapterList& list);

/// Opens an adapter of the list; null when it isn't there or does not answer. Several may be open at a time, and each
/// is closed when destroyed.
std::unique_ptr<host::ManagementSession> Nvme_Open(const Nvme_AdapterList& list, std::string_view name);

/// Sends an admin command with the data that it carries or brings; the block says which. The drive's own status also
/// stands in the block.
int Nvme_AdminPassthru(host::ManagementSession& adapter, Nvme_PassThrough& block, host::Bytes data = {});

/// Asks for the data of a namespace, or of the controller when the number is negative.
int Nvme_Identify(host::ManagementSession& adapter, std::int32_t namespaceId, std::span<std::uint8_t, 4096> data);

/// The same for the controller, which is asked again where that can help.
bool Nvme_IdentifyController(host::ManagementSession& adapter, std::span<std::uint8_t, 4096> data);

/// How much the driver writes into its log.
int Nvme_SetLogLevel(std::uint32_t first, std::uint32_t second);

/// Looks for the first of the seven slots that holds no firmware. -EIO: the drive didn't tell; -EINVAL: there is none.
int Nvme_FWFindSlot(host::ManagementSession& adapter, int& slot);

// These destroy what a namespace holds. A number that names none, or doesn't fit its field, is refused with -EINVAL
// before anything is sent. Namespace FFFFFFFFh stands for all.

struct Nvme_Format {
  std::uint32_t blockFormat = 0;         ///< the drive lists them, up to 15
  std::uint32_t metadata = 0;            ///< 1: it follows the data in the same buffer
  std::uint32_t protection = 0;          ///< its type, up to 7
  std::uint32_t protectionLocation = 0;  ///< 1: it comes first
  std::uint32_t secureErase = 0;         ///< 1: the user's data, 2: by a new key
};
/// Can take half an hour.
int Nvme_FormatNvm(host::ManagementSession& adapter, std::uint32_t namespaceId, const Nvme_Format& format);

// Only drives of one maker know these two.
int Nvme_CreateNamespace_IDT(host::ManagementSession& adapter, std::uint32_t namespaceId, std::uint32_t first,
                             std::uint32_t second);
int Nvme_DeleteNamespace_IDT(host::ManagementSession& adapter, std::uint32_t namespaceId);
