/*
 * Checks how vCard text becomes people, and how the address book reads its folder and tells of
 * changes. The VCards tests hand literal text to peopleOfVCards and need no files or permission.
 * The AddressBook tests run in a SimulatedWorld with real files in the contacts folder, so
 * permission and folder have to be set up before reading. Expected people are compared with their
 * own recordID filled in, because what matters is which numbers are equal and not their values.
 */
#include "platform/system/address_book.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <fstream>

#include "platform/dispatch/testing/world.h"
#include "platform/storage/file_manager.h"
#include "platform/system/application.h"

namespace dulm {
namespace {

using testing::ElementsAre;

TEST(VCards, AreReadAsOtherProgramsWriteThem) {
    // In the first card a folded line splits the two bytes of "ü", so lines must be joined before
    // letters are decoded. Its "\;" is part of the last name and not a separator, N wins over FN,
    // and the empty TEL is dropped. The last card has no END and doesn't count, which leaves four.
    const auto people = peopleOfVCards(
        "\xef\xbb\xbf"
        " BEGIN:VCARD\r\nUID:1\r\nN:M\xc3\r\n \xbcller\\;Ott;Jo;;;\r\nFN:Dr. Jo\r\nitem1.TEL;TYPE=\"a:b\":+1 "
        "555\r\nTEL:\r\nemail:jo@x.test\r\nEND:VCARD\r\n"
        "stray line\n"
        "begin:vcard\nFN:Bakery\\\nbroken\nTEL;VALUE=uri:tel:+2;ext=3\nend:vcard\n"
        "BEGIN:VCARD\nUID:1\nFN:Jo at work\nEND:VCARD\n"
        "BEGIN:VCARD\nN:;;;;\nORG:Town Hall;Taxes\nEND:VCARD\n"
        "BEGIN:VCARD\nFN:Cut off");
    ASSERT_EQ(people.size(), 4U);
    EXPECT_EQ(people[0], (ABPerson{people[0].recordID, "Jo", "Müller;Ott", {"+1 555"}, {"jo@x.test"}}));
    // A backslash at the end of a line has nothing to escape and stays. The line "broken" after it
    // has no colon and is skipped.
    EXPECT_EQ(people[1].firstName, "Bakery\\");
    EXPECT_THAT(people[1].phoneNumbers, ElementsAre("+2"));
    EXPECT_NE(people[1].recordID, people[0].recordID);
    // Both cards say UID:1, so they share a number, but they stay two entries with their own
    // names.
    EXPECT_EQ(people[2].recordID, people[0].recordID);
    // An N with nothing but separators counts as no name. The first part of ORG then stands in,
    // without the department after the semicolon.
    EXPECT_EQ(people[3].firstName, "Town Hall");
}

TEST(VCards, NamesComeOutAsUtf8HoweverTheyWereWritten) {
    // The picture's value ends in "=", which would join the next line to it in quoted-printable
    // text. The TEL after it has to come out all the same.
    const auto card = [](const std::string& line) { return "BEGIN:VCARD \r\n" + line + "\r\nPHOTO;BASE64:AA==\r\nTEL:1\r\nEND:VCARD\r\n"; };
    std::string wide = "\xff\xfe";
    // This is little-endian UTF-16 behind its byte order mark. A zero after each byte is enough
    // because these letters, "\xfc" for "ü" too, have the same number in Latin-1 and in Unicode.
    // The braces keep the zero, which a C string would lose.
    for (const char letter : card("N:M\xfcller")) wide += {letter, '\0'};
    // Four spellings of one name: UTF-8 as quoted-printable with a line break inside "ü", Latin-1
    // as quoted-printable where =72 is "r", a bare Latin-1 byte with no charset named, and UTF-16.
    for (const std::string& file : {card("N;CHARSET=UTF-8;ENCODING=QUOTED-PRINTABLE:=4D=C3=\r\n=BCll=\r\ner;;;"),
                                    card("N;CHARSET=ISO-8859-1;QUOTED-PRINTABLE:M=FClle=72"), card("N:M\xfcller"), wide}) {
        const auto people = peopleOfVCards(file);
        ASSERT_EQ(people.size(), 1U) << file;
        EXPECT_EQ(people[0].lastName, "Müller") << file;
        EXPECT_THAT(people[0].phoneNumbers, ElementsAre("1")) << file;
    }
}

TEST(VCards, NamesInAnotherLetterSetAreReadInIt) {
    // N puts the last name first, while the expected text has the first name in front. A charset
    // that is unknown or doesn't fit the bytes must not cost the name.
    const struct {
        std::string line, name;
    } cases[] = {
        {"N;CHARSET=windows-1251:\xc8\xe2\xe0\xed\xee\xe2;\xc8\xe2\xe0\xed", "Иван Иванов"},
        {"N;ENCODING=QUOTED-PRINTABLE;CHARSET=KOI8-R:=E9=D7=C1=CE=CF=D7;=E9=D7=C1=CE", "Иван Иванов"},
        {"N;CHARSET=Windows-1252;QUOTED-PRINTABLE:O=92Neill;Zo=EB", "Zoë O’Neill"},
        {"N;CHARSET=SHIFT_JIS:\x95\x5c;\x91\xbe", "太 表"},  // the second byte of the first letter is a backslash elsewhere
        {"N;CHARSET=UTF-8:M\xfcller;Jo", "Jo Müller"},       // says one thing, and writes another
        {"N;CHARSET=nobodys:Müller;Jo", "Jo Müller"},
    };
    for (const auto& [line, name] : cases) {
        const auto people = peopleOfVCards("BEGIN:VCARD\r\nVERSION:2.1\r\n" + line + "\r\nEND:VCARD\r\n");
        ASSERT_EQ(people.size(), 1U) << name;
        EXPECT_EQ(people[0].firstName + " " + people[0].lastName, name);
    }
}

TEST(VCards, TheCardOfAnAssistantInsideAnotherIsNobodysOwn) {
    const std::string fred = "BEGIN:VCARD\nN:Friday;Fred\nTEL:2\nEND:VCARD\n";
    // The inner card comes on the next line, on the same line, twice in a row with a group and a
    // parameter, and escaped into a single line.
    for (const std::string& agent : {"AGENT:\n" + fred, "AGENT:" + fred, "AGENT:\n" + fred + "item1.AGENT;TYPE=x:\n" + fred,
                                     std::string("AGENT:BEGIN:VCARD\\nN:Friday\\;Fred\\nEND:VCARD\\n\n")}) {
        // TEL:1 follows the assistant's card, so it shows that reading returns to the outer card
        // after the inner END. Fred's TEL:2 must not turn up with Bea.
        const auto people = peopleOfVCards("BEGIN:VCARD\nN:Boss;Bea\n" + agent + "TEL:1\nEND:VCARD\nBEGIN:VCARD\nFN:Next\nEND:VCARD\n");
        ASSERT_EQ(people.size(), 2U) << agent;
        EXPECT_EQ(people[0], (ABPerson{people[0].recordID, "Bea", "Boss", {"1"}, {}})) << agent;
        EXPECT_EQ(people[1].firstName, "Next") << agent;
    }
}

TEST(VCards, StrangersWhoseDigestsBeginAlikeAreNotOnePerson) {
    const auto people = peopleOfVCards("BEGIN:VCARD\nUID:35097\nEND:VCARD\nBEGIN:VCARD\nUID:40686\nEND:VCARD\n");
    // at() throws when a card is missing, so the test fails instead of reading past the end.
    EXPECT_NE(people.at(0).recordID, people.at(1).recordID);
}

TEST(AddressBook, AGiantPictureHidesNobody) {
    SimulatedWorld world;
    Permissions::current().setStatus(Permissions::Contacts, Permissions::Authorized);
    ASSERT_TRUE(NSFileManager::defaultManager().makeFolder(ABAddressBook::folder()));
    const std::string path = ABAddressBook::folder() + "/all.vcf";
    std::ofstream(path) << "BEGIN:VCARD\nFN:Ann\nPHOTO:";
    // The file grows to 300 MiB with zero bytes, all of them part of the PHOTO line. What is
    // appended next ends that line and goes on with Ann's card.
    std::filesystem::resize_file(path, 300 << 20);
    std::ofstream(path, std::ios::app) << "\nTEL:1\nEND:VCARD\nBEGIN:VCARD\nFN:Bo\nEND:VCARD\n";
    const auto people = make<ABAddressBook>()->allPeople().valueOr({});
    ASSERT_EQ(people.size(), 2u);
    EXPECT_THAT(people[0].phoneNumbers, ElementsAre("1"));
}

/// Whoever is told reads everything, and compares it with what the watch has.
TEST(AddressBook, TellsWhoeverComesBackToTheApplicationOnlyOfWhatIsNew) {
    SimulatedWorld world;
    auto& files = NSFileManager::defaultManager();
    // The cards lie outside the contacts folder and are reached through a link, so writing them
    // changes neither the folder nor the link.
    const std::string elsewhere = files.documentsFolder() + "/people.vcf";
    ASSERT_TRUE(files.write(Data("BEGIN:VCARD"), elsewhere));
    ASSERT_TRUE(files.makeFolder(ABAddressBook::folder()));
    std::filesystem::create_symlink(elsewhere, ABAddressBook::folder() + "/a.vcf");
    int changes = 0;
    const auto book = make<ABAddressBook>();
    const auto read = [&] { ASSERT_TRUE(book->allPeople()); };
    // Changes are measured against the last reading, so one has to come before the callback is of
    // use.
    read();
    book->registerExternalChangeCallback([&] {
        ++changes;
        read();
    });
    // Goes behind and comes back, gives the callback five simulated seconds, and resets the count
    // so that each call reports only its own changes.
    const auto changesWhenBack = [&] {
        UIApplication::sharedApplication().enterBackground();
        UIApplication::sharedApplication().enterForeground();
        world.run(5s);
        return std::exchange(changes, 0);
    };
    EXPECT_EQ(changesWhenBack(), 0);
    ASSERT_TRUE(files.write(Data("BEGIN:VCARD\nFN:Ann"), elsewhere));
    EXPECT_EQ(changesWhenBack(), 1) << "the folder itself is as it was";
    Permissions::current().setStatus(Permissions::Contacts, Permissions::Denied);
    // Without permission the list is empty, which differs from Ann and counts as one change. The
    // callback has then read the empty list, so the next return brings none.
    EXPECT_EQ(changesWhenBack(), 1);
    EXPECT_EQ(changesWhenBack(), 0);
}

}  // namespace
}  // namespace dulm
