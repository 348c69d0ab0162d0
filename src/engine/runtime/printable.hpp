// Objects that have a text.
#pragma once

#include <ostream>
#include <string>

class PrintableInterface {
 public:
  virtual ~PrintableInterface() = default;
  virtual std::string toStr() const = 0;
};

inline std::ostream& operator<<(std::ostream& out, const PrintableInterface& object) { return out << object.toStr(); }
