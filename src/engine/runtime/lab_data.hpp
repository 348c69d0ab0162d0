// Overrides for the laboratory: what a trial needs to be otherwise than the devices say. A run sets none of them. Only
// code that is linked with the engine can, so no package changes what is flashed by them.
#pragma once

#include <optional>
#include <string_view>

namespace LabData {

// These are set or not, whatever their value is.
/// The update manager drives the run.
inline constexpr std::string_view SimulatorQuarvelVarName = "ZVLD_QuarvelEnable";
/// Every drive takes its firmware by DOWNLOAD MICROCODE.
inline constexpr std::string_view EnableDownloadMicrocodeVarName = "ZVLD_EnableDownloadMicrocode";
/// ATA commands ask for the drive's registers, also when all went well.
inline constexpr std::string_view SetATAPassThrough16ChkCondVarName = "ZVLD_SetATAPassThrough16ChkCond";

// These are the values of attributes (hal/external_attributes.cpp).
inline constexpr std::string_view PoaSupVarName = "ZVLD_PoaSup";
inline constexpr std::string_view HraSupVarName = "ZVLD_HraSup";
inline constexpr std::string_view CtrlImmediateVarName = "ZVLD_CtrlImmediate";
inline constexpr std::string_view DriveImmediateVarName = "ZVLD_DriveImmediate";
inline constexpr std::string_view TfwdlVarName = "ZVLD_Tfwdl";
inline constexpr std::string_view FfwdlVarName = "ZVLD_Ffwdl";
inline constexpr std::string_view FastWriteBufferModesMaskVarName = "ZVLD_FastWriteBufferModesMask";
inline constexpr std::string_view SuppWriteBufferModesMaskVarName = "ZVLD_SuppWriteBufferModesMask";

std::optional<unsigned> getVar(std::string_view name);
inline bool hasVar(std::string_view name) { return getVar(name).has_value(); }

/// Sets a variable to the end of the block.
class Override {
 public:
  explicit Override(std::string_view name, unsigned value = 1);
  Override(const Override&) = delete;
  ~Override();

 private:
  const std::string_view name_;
  const std::optional<unsigned> before_;
};

}  // namespace LabData
