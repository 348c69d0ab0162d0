// A call of the library's entry, as a launcher makes it.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

/// The package lies in the folder, and its logs go there too. `output` gets what it says on the terminal.
template <class Entry>
int call_package(Entry&& entry, const std::string& folder, std::vector<std::string> words, std::string& output) {
  words.insert(words.begin(), {"CP000001.zvexe", "--source", folder, "--log-dir", folder});
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  testing::internal::CaptureStdout();
  const int status = entry(static_cast<int>(arguments.size()), arguments.data());
  output = testing::internal::GetCapturedStdout();
  return status;
}
