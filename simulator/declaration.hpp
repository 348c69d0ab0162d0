// One line of a host file: the kind of a device, and in what it differs from a healthy one of its kind.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <mutex>
#include <stdexcept>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

namespace simulator {

/// A test may look at a device while a command changes it.
class Declaration {
 public:
  /// Reads `kind name=value name="a value"`. Throws std::invalid_argument when the line has another form.
  explicit Declaration(std::string_view line);

  const std::string& kind() const { return kind_; }

  /// The setting, or the fallback where the line doesn't give it.
  std::string get(std::string_view name, std::string_view fallback) const;

  /// What the setting's word stands for; that of the first one where the line doesn't give it:
  ///
  ///   fan_ = declaration.choose<int>("fan", {{"ok", 0}, {"failed", 1}});
  template <class Meaning>
  Meaning choose(std::string_view name,
                 std::initializer_list<std::pair<std::string_view, std::type_identity_t<Meaning>>> words) const {
    const std::string given = get(name, words.begin()->first);
    std::string known;
    for (const auto& [word, meaning] : words) {
      if (word == given) return meaning;
      known.append(known.empty() ? "" : ", ").append(word);
    }
    throw std::invalid_argument(std::string(name) + " is one of " + known + ", not '" + given + "'");
  }

  std::uint8_t number(std::string_view name, std::uint8_t fallback) const;
  /// A time, "0.1" for a tenth of a second; none where the line doesn't give it.
  std::chrono::milliseconds seconds(std::string_view name) const;

  /// The serial number, where no other is given one that no other device of the host has.
  std::string serial() const { return get("serial", "SIM" + std::to_string(100000 + ordinal)); }

  /// What a device learns and keeps over a reboot. An empty value removes the setting.
  void set(std::string_view name, std::string_view value);

  /// The first setting that nobody has asked for: most likely misspelt. Empty when there is none.
  std::string unknown() const;

  std::string line() const;

  std::function<void()> on_change = [] {};
  unsigned ordinal = 0;  ///< the how manieth device of its host

 private:
  struct Setting {
    std::string name;
    std::string value;
    mutable bool known = false;
  };

  mutable std::mutex mutex_;
  std::string kind_;
  std::vector<Setting> settings_;
};

}  // namespace simulator
