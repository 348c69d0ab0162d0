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
