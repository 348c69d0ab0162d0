// Trees that are put together by hand, and what is told of them.
#include "storage/core/tree_dump.hpp"

#include <gtest/gtest.h>

#include "storage/common/output_streams.hpp"
#include "storage/core/device_operation.hpp"
#include "storage/core/event_delta.hpp"
#include "storage/core/operation_registry.hpp"
#include "tests/support/machine.hpp"
#include "tests/support/own_process.hpp"

namespace {

using Core::Capability;
using Core::CapabilityClass;
using Core::CapabilityInstance;
using Core::Device;

struct Thing : Device {
  using Known = std::initializer_list<std::pair<std::string_view, Core::AttributeValue>>;
  Thing(std::string_view type, std::string id, Known known) : Device(type, copy_of<Thing>), id_(std::move(id)) {
    for (const auto& [name, value] : known) Receive(name, value);
  }

 private:
  std::string key() const override { return id_; }
  std::string toStringImpl() const override { return id_; }
  std::string id_;
};

std::shared_ptr<Thing> thing(std::string_view type, std::string id, Thing::Known known = {},
                             std::initializer_list<std::shared_ptr<Thing>> below = {}) {
  auto made = std::make_shared<Thing>(type, std::move(id), known);
  for (const auto& child : below) made->receive(child);
  return made;
}

Capability speeds(Device&) {
  Capability root;
  Capability& speed = root.Subscribe(CapabilityClass("ATTR_NAME_SPEED"));
  speed.Subscribe(CapabilityInstance("FAST", true));
  return root;
}

void discover_slot(Device& server) { server.receive(thing("slot", "S:1")); }
void link_slot(Device& server) { server.associate("ASSOCIATION_DATA_DRIVE", *server.children().front()); }

const Core::OperationRow rows[] = {
    {"OPERATION_DISCOVER_SLOTS", Core::Kind::discover, Core::on<discover_slot>},
    {"OPERATION_ASSOCIATION_SLOT", Core::Kind::association, Core::on<link_slot>},
    {"OPERATION_WRITE_SPEED", Core::Kind::write, nullptr, {}, speeds},
    {"OPERATION_READ_SPEED", Core::Kind::write, nullptr},
    {"OPERATION_WRITE_NAME",
     Core::Kind::write,
     nullptr,
     {{[](Device&) { return true; }, "ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE", "It has none."}}},
};

std::shared_ptr<Thing> server() {
  for (const Core::OperationRow& row : rows) Core::DeclareOperation(names::ATTR_VALUE_TYPE_SERVER, row, true);
  return thing(names::ATTR_VALUE_TYPE_SERVER, "SV",
               {{names::ATTR_NAME_PRODUCT_NAME, "Box <1>"},
                {names::ATTR_NAME_STATUS, "ATTR_VALUE_STATUS_OK"},
                {"ATTR_NAME_EMPTY", "ATTR_VALUE_EMPTY_"},
                {"ATTR_NAME_NOTE", "ATTR_VALUE_NOTE_OKÉ"},
                {"ATTR_NAME_SPEEDS", std::vector{"ATTR_VALUE_SPEEDS_HIGH", "a&b"}}});
}

TEST(TreeDump, HasAllOfADeviceInItsElement) {
  in_own_process([] {
    const Machine machine{};
    const auto top = server();
    top->Reenumerate();
    Common::OutputStreamToBuffer text;
    Core::DumpXML(*top, text);
    EXPECT_EQ(text.buffer(), R"(<ATTR_VALUE_TYPE_SERVER>
<Attribute ATTR_NAME_EMPTY="ATTR_VALUE_EMPTY_" />
<Attribute ATTR_NAME_NOTE="ATTR_VALUE_NOTE_OKÉ" />
<Attribute ATTR_NAME_PRODUCT_NAME="Box <1>" />
<Attribute ATTR_NAME_SPEEDS=" " />
<Attribute ATTR_NAME_STATUS="ATTR_VALUE_STATUS_OK" />
<Attribute ATTR_NAME_TYPE="ATTR_VALUE_TYPE_SERVER" />
<Operation Name="OPERATION_DISCOVER_SLOTS"></Operation>
<Operation Name="OPERATION_WRITE_SPEED"><ATTR_NAME_CAPABILITY>
<ATTR_NAME_CAPABILITY_CLASS ATTR_NAME_ACTION="ATTR_VALUE_ACTION_ABSOLUTE" ATTR_NAME_ATTRIBUTE_NAME="ATTR_NAME_SPEED" ATTR_NAME_CARDINALITY="ATTR_VALUE_CARDINALITY_SINGLE" ATTR_NAME_INSTANCE_RANGE="ATTR_VALUE_INSTANCE_RANGE_CLOSED" ATTR_NAME_INSTANCE_TYPE="ATTR_VALUE_INSTANCE_TYPE_STRING">
<ATTR_NAME_CAPABILITY_INSTANCE ATTR_NAME_DEFAULT_VALUE="ATTR_VALUE_DEFAULT_VALUE_TRUE" ATTR_NAME_SPEED="FAST">
</ATTR_NAME_CAPABILITY_INSTANCE>
</ATTR_NAME_CAPABILITY_CLASS>
</ATTR_NAME_CAPABILITY>
</Operation>
<Operation Name="OPERATION_READ_SPEED"></Operation>
<UnavailableOperation  ATTR_NAME_OPERATION_NAME="OPERATION_WRITE_NAME" ATTR_NAME_UNAVAILABLE_REASON="ATTR_VALUE_UNAVAILABLE_REASON_NOT_APPLICABLE" ATTR_NAME_UNAVAILABLE_REASON_COMMENT="It has none."/>
<Association name="ASSOCIATION_DATA_DRIVE"><device ATTR_NAME_UNIQUE_ID="S:1" />
</Association>
<slot>
<Attribute ATTR_NAME_TYPE="slot" />
<Attribute ATTR_NAME_UNIQUE_ID="S:1" />
</slot>
</ATTR_VALUE_TYPE_SERVER>
)");
  });
}

void discover_server(Device& root) { root.receive(server()); }

TEST(TreeDump, TellsInWordsWhatCanBeDone) {
  in_own_process([] {
    const Machine machine{};
    const Core::OperationRow discover = {"discover", Core::Kind::discover, Core::on<discover_server>};
    Core::DeclareOperation("server room", discover, true);
    const std::string text = Core::DumpOperations(*thing("server room", "R"));
    ASSERT_TRUE(text.starts_with("Date captured: "));
    EXPECT_EQ(text.substr(text.find('\n')), R"(

VANTLEAPI Version: 6.10.8.0-00000000 2022-04-26


Server:    Box <1> 
================================================================

Server Attributes
---------------------
	Empty : 
	Note : Ok
	Product Name : Box &lt;1&gt;
	Speeds : High, a&amp;b
	Status : Ok
	Type : Server
	Unique Id : SV


	Box <1>  Server Device: ATTR_VALUE_TYPE_SERVER Supported Operations
	--------------------------------------------------
		Discover Slots
		Read Speed
		Write Speed
		...............................................................
         Class: ATTR_NAME_SPEED 
                     Instance:	 FAST (default)


	Unsupported Operations
	--------------------------------------------------
		Write Name :	Not Applicable
			Comment: It has none.



	Device Associations
	--------------------------------------
		Data Drive
			S:1


Server: Box <1> Slot 	Device: slot 
================================================================

	Type : slot
	Unique Id : S:1







)");
  });
}

struct Listener : Core::EventSubscriber {
  void OnEvent(const Core::AttributeSource& event) override {
    EXPECT_EQ(event.getValueFor(names::ATTR_NAME_EVENT_TIME_STAMP).size(), std::size("2022:04:26:13:05:09") - 1);
    const auto text = [&](std::string_view name) { return event.hasAttribute(name) ? event.getValueFor(name) : "-"; };
    const std::string qualifier = text(names::ATTR_NAME_EVENT_QUALIFIER);
    const std::string change = qualifier.ends_with("CHANGED_DEVICE")
                                   ? " " + text(names::ATTR_NAME_ATTR_NAME) + " " + text(names::ATTR_NAME_OLD_VALUE) +
                                         " " + text(names::ATTR_NAME_NEW_VALUE)
                                   : " " + text("model");
    events.push_back(qualifier.substr(std::size("ATTR_VALUE_EVENT_QUALIFIER")) + " " + text(names::ATTR_NAME_TYPE) +
                     " " + text(names::ATTR_NAME_UNIQUE_ID) + change);
  }
  std::vector<std::string> events;
};

TEST(EventDelta, TellsEachDifferenceFromTheTopDown) {
  const Machine machine{};
  const auto drive = [](const char* id, std::string model) {
    return thing("drive", id, {{"model", std::move(model)}});
  };
  const auto before =
      thing("root", "R", {},
            {thing("box", "gone", {}, {drive("1", "A")}),
             thing("box", "kept", {{"fan", "ok"}, {"lost", "x"}, {"same", "s"}}, {drive("2", "A"), drive("3", "A")})});
  const auto after = thing("root", "R", {},
                           {thing("box", "kept", {{"fan", "bad"}, {"found", "y"}, {"same", "s"}},
                                  {drive("3", "A"), drive("2", "B"), drive("1", "A")}),
                            thing("box", "new", {}, {drive("4", "C")})});
  Listener listener;
  Core::GenerateEventDeltas(listener, before.get(), before->clone().get());
  EXPECT_TRUE(listener.events.empty());
  Core::GenerateEventDeltas(listener, before.get(), after.get());
  EXPECT_EQ(listener.events,
            (std::vector<std::string>{"DELETED_DEVICE box gone -", "DELETED_DEVICE drive 1 A",
                                      "CHANGED_DEVICE box kept fan ok bad", "CHANGED_DEVICE box kept lost x -",
                                      "CHANGED_DEVICE box kept found - y", "CHANGED_DEVICE drive 2 model A B",
                                      "NEW_DEVICE drive 1 A", "NEW_DEVICE box new -", "NEW_DEVICE drive 4 C"}));
}

}  // namespace
