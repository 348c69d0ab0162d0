/*
 * Stores values of several types under text names and checks what comes back as text, as a typed
 * value and in comparisons. The attribute tests feed local sources, through Receive, which also
 * keeps empty text, or through Publish, which drops it. The last test does the same for an
 * operation's result, which carries attributes itself and turns false at its first failure.
 */
#include "storage/core/attributes.hpp"

#include <gtest/gtest.h>

#include "base/attribute_names.hpp"
#include "storage/core/operation_return.hpp"

using Core::AttributeSource;
using Core::OperationReturn;

namespace {

TEST(Attributes, KeepWhatWasPutIn) {
  AttributeSource source;
  int object = 0;
  source.Receive("number", std::uint8_t{200});
  // 513 is 0x0201. Had the big-endian bytes been taken as they lie, a little-endian machine would
  // show 0x0102, which is 258.
  source.Receive("reply's number", be16(513));
  source.Receive("pointer", &object);
  source.Receive("null", static_cast<const char*>(nullptr));
  EXPECT_EQ(source.getValueFor("number"), "200");
  EXPECT_EQ(source.getValueFor("reply's number"), "513");
  EXPECT_EQ(source.getValueFor("pointer"), std::to_string(reinterpret_cast<std::uintptr_t>(&object)));
  EXPECT_EQ(source.getPublicValueFor("pointer").get<int*>(), &object);
  // Asking for another pointer type gives null instead of reinterpreting the address.
  EXPECT_EQ(source.getPublicValueFor("pointer").get<long*>(), nullptr);
  // A null string counts as a present, empty attribute, whereas a name that was never received
  // doesn't match even the empty text.
  EXPECT_TRUE(source.hasAttributeAndIs("null", ""));
  EXPECT_FALSE(source.hasAttributeAndIs("absent", ""));
}

TEST(Attributes, AreListsThatAreTheSameOnlyWhenTheirElementsAre) {
  const auto path = [](const char* port) {
    AttributeSource record;
    record.Receive(names::ATTR_NAME_PORT, port);
    return record;
  };
  using Core::AttributeValue;
  const AttributeValue values[] = {std::vector{"a", "b"}, std::vector{"a", "c"}, std::vector{path("1I"), path("2I")},
                                   std::vector{path("1I"), path("3I")}};
  for (const AttributeValue& one : values)
    for (const AttributeValue& other : values) {
      // The text of a list is the same for all four values, so comparing texts could not tell them
      // apart.
      EXPECT_EQ(one.toString(), " ");
      // The copy has its own address, so equality has to come from the elements: of 16 pairs only
      // the 4 on the diagonal match.
      EXPECT_EQ(one == AttributeValue(other), &one == &other) << &one - values << " " << &other - values;
    }
}

TEST(Attributes, ArePublishedUnlessEmpty) {
  AttributeSource source;
  source.Publish(names::ATTR_NAME_DRIVE_MODEL, "X");
  source.Publish(names::ATTR_NAME_DRIVE_MODEL, "");
  source.Publish(names::ATTR_NAME_INTERFACE, "");
  source.PublishFlag(names::ATTR_NAME_NCQ_CAPABLE, false);
  AttributeSource other;
  other.Receive(names::ATTR_NAME_STATUS, "");
  other.Receive(source);
  // The three are the model, the flag and the empty status.
  EXPECT_EQ(other.attributes().size(), 3u);
  EXPECT_EQ(other.getValueFor(names::ATTR_NAME_DRIVE_MODEL), "X");
  EXPECT_EQ(other.getValueFor(names::ATTR_NAME_NCQ_CAPABLE), names::ATTR_VALUE_NCQ_CAPABLE_FALSE);
  EXPECT_TRUE(other.hasAttributeAndIsFalse(names::ATTR_NAME_NCQ_CAPABLE));
  EXPECT_FALSE(other.hasAttributeAndIsTrue(names::ATTR_NAME_NCQ_CAPABLE));
  EXPECT_FALSE(other.hasAttributeAndIsFalse(names::ATTR_NAME_STATUS));
}

TEST(OperationReturn, KeepsTheFirstFailure) {
  OperationReturn result;
  EXPECT_TRUE(result);
  result.Fail(names::ATTR_VALUE_STATUS_FAILURE, {{names::ATTR_NAME_SCSI_ASC, 0x24}, {names::ATTR_NAME_SCSI_ASCQ, ""}});
  // Neither the status nor the 0 of this second failure may replace what the first one stored.
  result.Fail(names::ATTR_VALUE_STATUS_NOT_SUPPORTED, {{names::ATTR_NAME_SCSI_ASC, 0}});
  EXPECT_FALSE(result);
  EXPECT_EQ(result.getValueFor(names::ATTR_NAME_STATUS), names::ATTR_VALUE_STATUS_FAILURE);
  EXPECT_EQ(result.getValueFor(names::ATTR_NAME_SCSI_ASC), "36");
  EXPECT_FALSE(result.hasAttribute(names::ATTR_NAME_SCSI_ASCQ));

  // One failed part makes the whole a failure, and the parts stay readable in their order.
  const OperationReturn several(std::vector{OperationReturn(), result});
  EXPECT_FALSE(several);
  ASSERT_EQ(several.results().size(), 2u);
  EXPECT_TRUE(several.results()[0]);
  EXPECT_EQ(several.results()[1].getValueFor(names::ATTR_NAME_SCSI_ASC), "36");
}

}  // namespace
