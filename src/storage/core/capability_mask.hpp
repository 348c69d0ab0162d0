// What the storage library may do at all: one set of switches for the process. A run leaves them as they stand here.
// Others change them by the operation in service/set_capability_mask.cpp, and it has some on which nothing depends yet.
#pragma once

namespace Interface::StorageMod {

struct GlobalCapabilityMaskClass {
  static inline bool m_EnableExperimental = false;
  static inline bool m_EnableRVXMasking = false;
  /// Finds controllers that no table names, too.
  static inline bool m_EnableGenericControllerSupport = false;
  static inline bool m_EnableOfflineSupport = false;
  static inline bool m_EnableAcousticDebug = false;
  static inline bool m_EnableKVTScripting = false;
  static inline bool m_EnableKVTScriptingSplitJoin = false;
  /// Flashes enclosure processors that no table names, too.
  static inline bool m_EnableAnySEPFlash = true;
  /// No operation changes it, and none asks for it.
  static inline bool m_EnableAnyExpanderFlash = true;
  /// Reads from a drive which controller made its configuration.
  static inline bool m_PDriveControllerInfo = false;
  static inline bool m_EncryptionSupport = true;
  static inline bool m_KestroCacheSupport = true;
  static inline bool m_KestroPathSupport = true;
  static inline bool m_SanitizeSupport = true;
  /// Where a controller can't sanitize its drives, they are asked themselves, and sanitized by commands of their own.
  static inline bool m_DirectAccessSanitizeSupport = true;
  static inline bool m_DevelopmentMockInterfaceSupport = false;
  static inline bool m_SSDKestroPathDefault = true;
};

}  // namespace Interface::StorageMod
