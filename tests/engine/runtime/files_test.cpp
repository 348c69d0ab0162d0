#include "engine/runtime/files.hpp"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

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

TEST(Files, AreReadUpToALimit) {
  EXPECT_EQ(FileHandler("/dev/zero", Mode::read).read(100000), std::nullopt);
  EXPECT_EQ(FileHandler(SOURCE_FOLDER "/README.md", Mode::read).read(100), std::nullopt);
}

TEST(Files, ThatSomebodyLinkedElsewhereGetNothing) {
  const TemporaryFolder folder;
  const std::string target = folder / "target", pipe = folder / "pipe";
  FileHandler(target, Mode::write) << "precious";
  std::filesystem::create_symlink(target, folder / "symbolic link");
  std::filesystem::create_hard_link(target, folder / "hard link");
  ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
  const int reader = open(pipe.c_str(), O_RDONLY | O_NONBLOCK);
  for (const char* name : {"symbolic link", "hard link", "pipe"})
    for (const Mode mode : {Mode::append, Mode::create})
      EXPECT_FALSE(FileHandler(folder / name, mode).isOpen()) << name;
  EXPECT_FALSE(FileHandler(folder / "hard link", Mode::write).isOpen());
  EXPECT_EQ(errno, EMLINK);
  EXPECT_EQ(FileHandler(target, Mode::read).read(), "precious");
  EXPECT_EQ(FileHandler(pipe, Mode::write).write("text"), 4) << "somebody reads it";
  close(reader);
}

TEST(Files, AreReplacedThroughLinksOfRootAndTheCaller) {
  testing::internal::CaptureStdout();
  FileHandler("/dev/stdout", Mode::write) << "text";
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "text");
  if (geteuid() != 0) GTEST_SKIP() << "nobody else can give a link away";
  const TemporaryFolder folder;
  const std::string target = folder / "target", link = folder / "link";
  constexpr uid_t root = 0, caller = 12345, other = 12346;
  const struct {
    uid_t user, owner;
    bool is_followed;
  } cases[] = {
      {root, root, true}, {root, other, false}, {caller, root, true}, {caller, caller, true}, {caller, other, false}};
  std::filesystem::create_symlink(target, link);
  chmod(folder.path().c_str(), 0755);
  for (const auto& [user, owner, is_followed] : cases) {
    FileHandler(target, Mode::write) << "precious";
    chmod(target.c_str(), 0666);
    ASSERT_EQ(lchown(link.c_str(), owner, 0), 0);
    ASSERT_EQ(seteuid(user), 0);
    FileHandler(link, Mode::write) << "new";
    ASSERT_EQ(seteuid(root), 0);
    EXPECT_EQ(FileHandler(target, Mode::read).read(), is_followed ? "new" : "precious") << user << " " << owner;
  }
}

TEST(Files, AreOwnWhenNobodyElseCanHaveLeftThem) {
  const TemporaryFolder folder;
  const std::string file = folder / "file";
  EXPECT_FALSE(FileInterface::is_own(file)) << "there is none";
  FileHandler(file, Mode::write);
  const struct {
    mode_t folder, file;
    bool own;
  } cases[] = {{0755, 0755, true}, {0777, 0755, false}, {01777, 0755, false}, {0755, 0775, false}, {0755, 0757, false}};
  for (const auto& [folder_mode, file_mode, own] : cases) {
    chmod(folder.path().c_str(), folder_mode);
    chmod(file.c_str(), file_mode);
    EXPECT_EQ(FileInterface::is_own(file), own) << std::oct << folder_mode << " " << file_mode;
  }
  chmod(folder.path().c_str(), 0755);
  chmod(file.c_str(), 0755);
  std::filesystem::create_symlink(file, folder / "link");
  EXPECT_FALSE(FileInterface::is_own(folder / "link"));
  if (geteuid() != 0) return;  // nobody else can give a file away
  for (const std::string& given : {file, folder.path()}) {
    ASSERT_EQ(chown(given.c_str(), 12345, 0), 0);
    EXPECT_FALSE(FileInterface::is_own(file)) << given;
    ASSERT_EQ(chown(given.c_str(), 0, 0), 0);
  }
}

TEST(Files, HaveTheirNameBehindTheLastSlash) {
  EXPECT_EQ(FileInterface::basename("/a/b.d/file.txt"), "file.txt");
  EXPECT_EQ(FileInterface::basename("file"), "file");
  EXPECT_EQ(FileInterface::basename("/a/"), "");
}

}  // namespace
