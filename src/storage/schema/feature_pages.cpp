/*
 * Walks the pages of a feature reply one after another, each a header and as many bytes as it
 * tells, until the page and subpage codes match.
 */
#include "storage/schema/feature_pages.hpp"

#include <algorithm>

namespace Schema {

std::span<const std::uint8_t> senseFeaturePage(const SenseFeature& reply, FeaturePageNumber number, std::size_t least) {
  using Header = payload::SENSE_FEATURE_PAGE_HEADER;
  const std::span<const std::uint8_t> all = reply.bytes();
  const auto pages = all.first(std::min<std::size_t>(all.size(), reply->StartingHeader.wTotalLength));
  for (std::size_t at = sizeof reply->StartingHeader; at + sizeof(Header) <= pages.size();) {
    const auto header = record_at<Header>(pages, at);
    const std::size_t length = sizeof header + header.wPageLength;
    if (header.bPageCode == number.page && header.bSubPageCode == number.subPage) {
      const std::size_t told = std::min(length, pages.size() - at);
      // A page that tells a length of zero stays a bare header. Others grow to `least`, but not
      // past the bytes that came.
      return all.subspan(at, header.wPageLength == 0 ? told : std::min(std::max(told, least), all.size() - at));
    }
    at += length;
  }
  return {};
}

}  // namespace Schema
