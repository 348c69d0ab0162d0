// The kinds of device that a host file can declare.
#pragma once

#include <memory>

#include "simulator/device.hpp"

namespace simulator {

std::unique_ptr<Device> make_sas_drive(Declaration& declaration);
std::unique_ptr<Device> make_sata_drive(Declaration& declaration);
std::unique_ptr<Device> make_tape_drive(Declaration& declaration);
std::unique_ptr<Device> make_enclosure_processor(Declaration& declaration);
std::unique_ptr<Device> make_enclosure(Declaration& declaration);
std::unique_ptr<Device> make_expander(Declaration& declaration);
std::unique_ptr<Device> make_external_controller(Declaration& declaration);
std::unique_ptr<Device> make_logical_drive(Declaration& declaration);
std::unique_ptr<Device> make_nvme_drive(Declaration& declaration);
std::unique_ptr<Device> make_marvell_drive(Declaration& declaration);

}  // namespace simulator
