/*
 * Writes the candidates of the tree and of both kinds of direct drives as XML, to the given path
 * or to a default one. It relies on the candidate lists of the state, so they must have been
 * filled before.
 */
#include "engine/installer/discovery.hpp"

#include <cerrno>

#include "engine/installer/run_files.hpp"
#include "engine/installer/selection.hpp"
#include "engine/installer/tool_error.hpp"
#include "engine/runtime/files.hpp"
#include "engine/xml/discovery_xml_handler.hpp"

namespace KestroComponent {

using enum ComponentLogger::Output;

void generateDiscoveryFile(const InstallerState& state, std::string path) {
  RunContext& run = *state.run;
  if (path.empty()) path = FileManager::FileInterface::join(run.directory, getComponentName(run) + "_disc.xml");
  run.logger.printf(logs, "Generating discovery file at %s\n", path.c_str());
  // The text is complete before the file is opened, so an error while it is built leaves no
  // half-written file.
  const std::string text = asToolError("exception while generating discovery XML", [&] {
    DiscoveryXmlHandler file(run.component);
    file.setZcommanline(run.options.hasOpt('z'));
    file.addDevices(state.flashCandidates);
    file.addDrives(state.dunmar.candidateDrives);
    file.addDrives(state.pellox.candidateDrives);
    file.addOption(userOptionForDeferredUpdate, "false");
    return file.generate();
  });
  FileManager::FileHandler file(path, FileManager::FileHandler::Mode::write);
  // errno is copied right after the opening, before another call can change it.
  if (const int error = errno; !file.isOpen())
    throw DependencyOrToolException() << "Failed to open discovery file at " << path << ": "
                                      << FileManager::FileInterface::why_closed(error);
  // A short write counts as a failure too: 100 of 200 bytes would leave broken XML.
  if (file.write(text.data(), text.size()) != static_cast<std::int64_t>(text.size()))
    throw DependencyOrToolException() << "Failed to write data to " << path;
  if (run.options.hasOpt('d') && !run.options.hasOpt('s'))
    run.logger.printf(terminal, "The devices are listed in %s\n", path.c_str());
  run.logger.printf(engineering, "%s", text.c_str());
}

}  // namespace KestroComponent
