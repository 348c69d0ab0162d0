#include "engine/runtime/files.hpp"

#include <gtest/gtest.h>

#include "tests/support/temporary_folder.hpp"

using namespace FileManager;

namespace {

using Mode = FileHandler::Mode;

TEST(Files, AreWrittenAppendedAndReadWhole) {
  const TemporaryFolder folder;
  const std::string path = FileInterface::join(folder.path(), "log.txt");
  std::string text(100000, 'x');
  text[1000] = '\0';
  EXPECT_EQ(FileHandler(path, Mode::write).write(text.data(), text.size()), 100000);
  FileHandler(path, Mode::append) << "end";
  EXPECT_EQ(FileHandler(path, Mode::read).read(), text + "end");
  FileHandler(path, Mode::write);
  EXPECT_EQ(FileHandler(path, Mode::read).read(), "");
  EXPECT_TRUE(FileInterface::exists(path));
  EXPECT_EQ(Directory(folder.path()).names(), std::vector<std::string>{"log.txt"});
}

TEST(Files, ThatCanNotBeUsedSaySo) {
  EXPECT_LT(FileHandler("/dev/full", Mode::write).write("text"), 4);
  EXPECT_EQ(FileHandler("/", Mode::read).read(), std::nullopt);
  FileHandler missing("/nowhere/file", Mode::append);
  EXPECT_FALSE(missing.isOpen());
  EXPECT_EQ(missing.write("text"), -1);
  EXPECT_FALSE(FileInterface::exists("/nowhere"));
  EXPECT_TRUE(Directory("/nowhere").names().empty());
}

TEST(Files, HaveTheirNameBehindTheLastSlash) {
  EXPECT_EQ(FileInterface::basename("/a/b.d/file.txt"), "file.txt");
  EXPECT_EQ(FileInterface::basename("file"), "file");
  EXPECT_EQ(FileInterface::basename("/a/"), "");
}

}  // namespace
