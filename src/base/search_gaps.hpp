// Who left a question open that the search for devices asked, and what may hang there unseen. A run must know: what it
// didn't see it can't call up to date. Whoever has to do without the answer adds a line:
//
//   if (!list) search_gaps::add(Core::SysMod::place_in_words(controller), unseen::drives | unseen::processors);
//
// That a device doesn't know the question, or that nobody is there, is an answer.
#pragma once

#include <string>
#include <vector>

/// Bits, for what packages there are.
namespace unseen {
enum Kinds : unsigned {
  only_itself = 0,  ///< a single drive or processor, or perhaps nothing
  controllers = 1,
  sas_and_sata_drives = 2,
  nvme_drives = 4,
  processors = 8,
  direct_drives = 16,  ///< those that the tree of devices doesn't know
  drives = sas_and_sata_drives | nvme_drives,
  all = controllers | drives | processors,
};
}

struct SearchGap {
  std::string who;  ///< in the words of host::Asking
  unsigned hides;
  std::string why;  ///< where it isn't just silent
};

namespace search_gaps {

/// Who is there already is completed.
void add(const std::string& who, unsigned hides, const std::string& why = "");
/// The same for a device node that wasn't opened. One that isn't there, or leads nowhere, hides nothing.
void add_unopened(const std::string& node, int error, unsigned hides);
/// In the order in which they were met.
std::vector<SearchGap> all();
/// A look at the whole host begins.
void forget();

}  // namespace search_gaps
