// A watch that loses its patience.
#pragma once

#include "host/watch.hpp"

/// Gives its thread up when so many calls have returned.
struct Impatient : host::Watch {
  explicit Impatient(int calls) : calls_left(calls) {}
  void call_begins(std::string_view, std::chrono::milliseconds) override {}
  void call_returned() override { --calls_left; }
  bool abandoned() const override { return calls_left <= 0; }

  int calls_left;
};
