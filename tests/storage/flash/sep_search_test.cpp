// A processor that restarted is found only by what its controller told of it before, and tells again.
#include "storage/flash/sep_search.hpp"

#include "tests/storage/flash/flashable.hpp"

namespace {

TEST(SepSearch, TakesNoSilenceForTheProcessor) {
  const told::CommandCache remembers;
  const Flashable found;
  bool silent = false;
  const auto questions = [&](const simulator::Passage& passage) { return silent && simulator::bmic(0x15)(passage); };
  found.machine->traffic.disturb(simulator::Fault::failed, questions, 1000);
  for (const bool silent_before : {false, true})
    for (const bool silent_after : {false, true}) {
      silent = silent_before;
      const Operations::SESPinger search(found.the<Schema::SEP>());
      silent = silent_after;
      EXPECT_EQ(search.Ping(), !silent_before && !silent_after) << silent_before << silent_after;
    }
  silent = false;
  const Operations::SESPinger search(found.the<Schema::SEP>());
  found.machine->traffic.disturb(simulator::Fault::failed, simulator::scsi(0xC3), 2);  // it is asked again
  EXPECT_FALSE(search.Ping()) << "a list from before the restart doesn't count";
}

}  // namespace
