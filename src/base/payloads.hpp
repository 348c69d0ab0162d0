// The payloads of the controller's commands as structures. Their members are made of bytes: a payload can start at any
// address, and its numbers convert by themselves.
#pragma once

#include "base/bytes.hpp"

namespace payload {

using KA_BYTE = std::uint8_t;
using KA_WORD = le16;
using KA_DWORD = le32;
using KA_QWORD = le64;
using KA_RESERVED = std::uint8_t;
struct portName {
  char text[2];
};
struct activeLongPortName {
  char text[8];
};
struct SCSI_DEVICE_INFO {
  KA_BYTE bytes[8];
};

#define JOIN_WORDS(left, right) left##right
#define JOIN(left, right) JOIN_WORDS(left, right)
#define STRUCTURE(name) struct name {
#define MEMBER(type, name) type name;
#define ARRAY(type, name, count) type name[count];
#define GAP(bytes) KA_RESERVED JOIN(gap, __LINE__)[bytes];
#define END(name, size) \
  }                     \
  ;                     \
  static_assert(sizeof(name) == size && alignof(name) == 1);
#include "base/payloads.def"
#undef STRUCTURE
#undef MEMBER
#undef ARRAY
#undef GAP
#undef END
#undef JOIN
#undef JOIN_WORDS

}  // namespace payload
