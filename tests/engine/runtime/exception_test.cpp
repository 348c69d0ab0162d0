#include "engine/runtime/exception.hpp"

#include <gtest/gtest.h>

namespace {

FW_EXCEPTION(LostFileException, RuntimeExceptionBase, "The file is gone");

TEST(Exception, KeepsItsTypeAndDetailsAndKnowsItsPlace) {
  try {
    throw LostFileException() << "stream at <" << std::string("a/b") << "> (" << std::hex << 255 << ")";
  } catch (const LostFileException& error) {
    EXPECT_STREQ(error.what(), "The file is gone\n\tstream at <a/b> (ff)");
    EXPECT_EQ(error.toStr(), "tests/engine/runtime/exception_test.cpp:11: " + error.getMessage());
  }
}

}  // namespace
