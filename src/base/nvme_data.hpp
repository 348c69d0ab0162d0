// What an NVMe drive tells of itself.
#pragma once

#include <cstddef>

#include "base/bytes.hpp"

/// Its answer to Identify for the whole drive.
struct NvmeControllerData {
  le16 vendor;
  le16 subsystemVendor;
  char serialNumber[20];
  char model[40];
  char firmware[8];
  std::uint8_t unread1[188];
  std::uint8_t firmwareUpdates;  ///< bit 0: slot 1 is read-only; bits 1 to 3: slots; bit 4: activates without a reset
  std::uint8_t unread2[255];
  le32 namespaces;
  std::uint8_t unread3[3576];
};
static_assert(sizeof(NvmeControllerData) == 4096 && offsetof(NvmeControllerData, firmwareUpdates) == 260 &&
              offsetof(NvmeControllerData, namespaces) == 516);

/// Its answer to Identify for one namespace.
struct NvmeNamespaceData {
  le64 blocks;
  std::uint8_t unread1[120];
  le32 format;  ///< the block size is a power of two: its exponent stands in bits 16 to 23
  std::uint8_t unread2[3964];
};
static_assert(sizeof(NvmeNamespaceData) == 4096 && offsetof(NvmeNamespaceData, format) == 128);

/// The log 02h.
struct NvmeHealthLog {
  std::uint8_t warnings;  ///< bits 0 to 4: spare blocks, temperature, reliability, read-only media, memory backup
  le16 kelvin;
  std::uint8_t unread1[2];
  std::uint8_t percentUsed;
  std::uint8_t unread2[122];
  le64 powerOnHours;
  std::uint8_t unread3[376];
};
static_assert(sizeof(NvmeHealthLog) == 512 && offsetof(NvmeHealthLog, powerOnHours) == 128);
