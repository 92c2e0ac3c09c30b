#include "platform/system/address_book.h"

#include <gmock/gmock.h>

namespace dulm {
namespace {

using testing::ElementsAre;

TEST(VCards, AreReadAsOtherProgramsWriteThem) {
    const auto people = peopleOfVCards(
        "\xef\xbb\xbf"
        "BEGIN:VCARD\r\nUID:1\r\nN:M\xc3\r\n \xbcller\\;Ott;Jo;;;\r\nFN:Dr. Jo\r\nitem1.TEL;TYPE=\"a:b\":+1 "
        "555\r\nTEL:\r\nemail:jo@x.test\r\nEND:VCARD\r\n"
        "stray line\n"
        "begin:vcard\nFN:Bakery\\\nbroken\nTEL;VALUE=uri:tel:+2;ext=3\nend:vcard\n"
        "BEGIN:VCARD\nUID:1\nFN:Jo at work\nEND:VCARD\n"
        "BEGIN:VCARD\nFN:Cut off");
    ASSERT_EQ(people.size(), 3U);
    EXPECT_EQ(people[0], (ABPerson{people[0].recordID, "Jo", "Müller;Ott", {"+1 555"}, {"jo@x.test"}}));
    EXPECT_EQ(people[1].firstName, "Bakery\\");
    EXPECT_THAT(people[1].phoneNumbers, ElementsAre("+2"));
    EXPECT_NE(people[1].recordID, people[0].recordID);
    EXPECT_EQ(people[2].recordID, people[0].recordID);
}

}  // namespace
}  // namespace dulm
