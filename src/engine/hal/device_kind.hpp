// What the kinds of devices differ in: by which type they are known, and which of their attributes say what.
#pragma once

#include <initializer_list>
#include <string>
#include <variant>

#include "engine/hal/storage_api_interface.hpp"

namespace hal {

enum DeviceType {
  TypeUnknown,
  TypeExpander,
  TypeSep,
  TypeEnclosure,
  TypeDrive,  ///< behind a KestroArray controller
  TypeDrive4k,
  TypeDriveCage,
  TypeGenericHba,
  TypeCsmiHba,
  TypeNvmeHba,
  TypeKestroArray,
  TypeNonKestroDrive,
  TypeArray,
  TypeLogicalDrive,
  TypeMirrorGroup,
  TypeParityGroup,
  TypePort,
  TypeTapeDrive,
};

/// The kind's name for a person.
std::string toStr(DeviceType type);

class DeviceBase;

struct DeviceKind {
  using Function = std::string (*)(const DeviceBase&);
  /// Where a text about a device comes from: nowhere, an attribute, or a function that makes it of several.
  using Source = std::variant<std::monostate, std::string_view, Function>;

  /// One piece of a title, or one line of the inventory.
  struct Field {
    const char* label;
    Source value = {};
  };

  /// What kinds have in common that differ only in their names.
  struct Family {
    Source model = {};
    Source flash_model = {};  ///< the model as image files name it, where that isn't the model itself
    Source firmware = {};
    Source serial_number = {};
    Source status = {};
    std::initializer_list<std::string_view> healthy = {};  ///< the good values of the status; without any, all are
    std::initializer_list<Field> inventory = {};
  };

  DeviceType type;
  const char* name;
  std::initializer_list<std::string_view> type_values;  ///< of names::ATTR_NAME_TYPE that stand for this kind
  std::initializer_list<Field> title;
  Family family = {};

  static const DeviceKind& of(DeviceType type);
};

/// The kind that a value of names::ATTR_NAME_TYPE stands for.
DeviceType device_type(std::string_view value);

constexpr bool is_adapter(DeviceType type) { return type >= TypeGenericHba && type < TypeKestroArray; }
constexpr bool is_controller(DeviceType type) { return type >= TypeGenericHba && type <= TypeKestroArray; }
constexpr bool is_drive(DeviceType type) {
  return type == TypeDrive || type == TypeDrive4k || type == TypeNonKestroDrive;
}

}  // namespace hal
