/*
 * Checks which row of the model table a pair of identifiers selects, and that rows with the same
 * name agree in everything else.
 */
#include "storage/schema/controller_model.hpp"

#include <gtest/gtest.h>

#include <map>

namespace {

using Schema::controllerModel;

TEST(ControllerModel, IsFoundByItsIdentifiers) {
  // The upper half of an identifier is the maker. An exact pair goes before a looser match: board
  // 0x90050650 has its own row with device 028D, but with 028F it is found by the board alone.
  const struct {
    std::uint32_t device, board;
    std::string_view name;  // empty: not known
  } cases[] = {
      {0x9005028F, 0x90050800, "ZANTRO_9005_028F_9005_0800"},
      {0x9005028F, 0x90050650, "ZANTRO_9005_028F_103C_0650"},  // by its board alone
      {0x9005028D, 0x90050650, "OKRALUN_9005_028D_9005_0650"},
      {0x9005028F, 0x9005060A, "ZANTRO_9005_028F_9005_060A"},  // the first of two
      {0x9005028F, 0x152D1234, "ZANTRO_9005_028F_152D_0000"},  // any board of its maker
      {0, 0x103C3206, "OSTRAVEL"},
      {0x9005028F, 0x12341234, ""},
      {0x9005028F, 0, ""},
      {0, 0, ""},
  };
  for (const auto& [device, board, name] : cases) {
    const auto* const model = controllerModel(device, board);
    EXPECT_EQ(model ? model->name : "", name.empty() ? "" : "ATTR_VALUE_CONTROLLER_NAME_" + std::string(name));
  }
}

TEST(ControllerModel, IsTheSameWhereverItsNameStands) {
  // Each row of the table becomes its name and the text of its remaining facts. The identifiers
  // are dropped, since they may differ between rows of one name.
  const std::pair<std::string_view, std::string_view> rows[] = {
#define MODEL(device, board, name, ...) {#name, #__VA_ARGS__},
#include "storage/schema/controller_models.def"
#undef MODEL
  };
  std::map<std::string_view, std::string_view> known;
  // try_emplace keeps the facts of the first row with a name, so each later one is compared with
  // that.
  for (const auto& [name, facts] : rows) EXPECT_EQ(known.try_emplace(name, facts).first->second, facts) << name;
}

}  // namespace
