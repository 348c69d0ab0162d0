#include "engine/runtime/process_settings.hpp"

#include <fcntl.h>
#include <unistd.h>

ProcessSettings::ProcessSettings() {
  int file;
  do file = open("/", O_RDONLY);
  while (file >= 0 && file <= STDERR_FILENO);
  if (file > STDERR_FILENO) close(file);
}
