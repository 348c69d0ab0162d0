// Which controllers may be discovered, by the names of their models. At first all may.
#pragma once

#include <string_view>

namespace Operations {

bool isControllerEnabled(std::string_view controllerName);

}  // namespace Operations
