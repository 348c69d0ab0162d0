#include "simulator/absence.hpp"

namespace simulator {

Absence::Absence(const Declaration& declaration)
    : length_(declaration.seconds("away")),
      answer_(declaration.choose<Answer>("while-away", {{"refused", {.command_status = driver_refuses}},
                                                        {"held", {.command_status = out_of_time}},
                                                        {"no-such-device", {.command_status = finds_none}},
                                                        {"becoming-ready", Answer::refusal(becoming_ready)}})) {}

}  // namespace simulator
