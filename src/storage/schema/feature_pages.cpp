#include "storage/schema/feature_pages.hpp"

#include <algorithm>

namespace Schema {

std::span<const std::uint8_t> senseFeaturePage(const SenseFeature& reply, FeaturePageNumber number) {
  using Header = payload::SENSE_FEATURE_PAGE_HEADER;
  std::span<const std::uint8_t> pages = reply.bytes();
  pages = pages.first(std::min<std::size_t>(pages.size(), reply->StartingHeader.wTotalLength));
  for (std::size_t at = sizeof reply->StartingHeader; at + sizeof(Header) <= pages.size();) {
    const auto header = record_at<Header>(pages, at);
    const std::size_t length = sizeof header + header.wPageLength;
    if (header.bPageCode == number.page && header.bSubPageCode == number.subPage)
      return pages.subspan(at, std::min(length, pages.size() - at));
    at += length;
  }
  return {};
}

}  // namespace Schema
