// The order of objects that have an identity.
#pragma once

#include <string>

#include "engine/runtime/exception.hpp"

class UniqueInterface {
 public:
  virtual ~UniqueInterface() = default;
  virtual const std::string& getID() const = 0;

  /// Orders pointers by identity: the order of every set of devices. Equal identities are the same member.
  struct compare_ptr {
    FW_EXCEPTION(InvalidNullIDPointer, RuntimeExceptionBase, "NULL pointers are not allowed");

    bool operator()(const UniqueInterface* left, const UniqueInterface* right) const {
      if (!left || !right) throw InvalidNullIDPointer();
      return left->getID() < right->getID();
    }
  };
};
