// Other people's contacts: whatever a vCard file says, its names can be sent to the watch, and reading it costs little.
#include "platform/base/text.h"
#include "platform/system/address_book.h"

using namespace dulm;

/// Random bytes are hardly ever a card, so each is also read as a row of pieces that are.
static std::string cardsFrom(std::string_view bytes) {
    // The pieces that open a property bring their own line break, so they start a new line
    // whatever came before. The others, such as parameters, separators and half letters, land in
    // the middle of one.
    static constexpr const char* pieces[] = {"\nBEGIN:VCARD\n",
                                             "\nEND:VCARD\n",
                                             "\nAGENT:",
                                             "\nN",
                                             "\nFN",
                                             "\nORG",
                                             "\nitem1.TEL",
                                             "\nEMAIL",
                                             "\nUID",
                                             ";CHARSET=",
                                             "SHIFT_JIS",
                                             "UTF-7",
                                             "utf-16le",
                                             ";QUOTED-PRINTABLE",
                                             ";TYPE=\"a:b\"",
                                             ":",
                                             ";",
                                             "\\",
                                             "=\n",
                                             "=C3=BC=0D",
                                             "\n ",
                                             "=",
                                             "a",
                                             "\xc3",
                                             "\xbc\x1b$B",
                                             "\r",
                                             "\"",
                                             "\xef\xbb\xbf"};
    // Each of the 100,000 x's becomes "x-", so the charset's name is 200,000 characters long. It
    // is static so that it is built once and not for each input.
    static const std::string endless =
        "\nN;CHARSET=" + replaceAll(std::string(100'000, 'x'), "x", "x-") + ":a";  // what calls itself for each part of a name
    std::string cards = "BEGIN:VCARD";
    // With at most 200 bytes used, even a row of nothing but 0xff stays near 40 MB. Other bytes
    // wrap around the 28 pieces: 30 gives index 2, the AGENT line. The cast makes the choice the
    // same whether char is signed or not.
    for (const char byte : bytes.substr(0, 200)) cards += byte == '\xff' ? endless : pieces[uint8_t(byte) % std::size(pieces)];
    return cards + "\nEND:VCARD\n";
}

static void read(const std::string& text) {
    for (const ABPerson& person : peopleOfVCards(text)) {
        std::vector<std::string> all{person.firstName, person.lastName};
        for (auto* some : {&person.phoneNumbers, &person.emailAddresses}) all.insert(all.end(), some->begin(), some->end());
        // Names, numbers and addresses are all held to the same rule, since a card can put broken
        // bytes into any of them.
        for (const std::string& one : all)
            if (!isValidUtf8(one)) fail("a text that the watch can't read");
        if (person.recordID <= 0) fail("a person without a number");
    }
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    const std::string_view input(reinterpret_cast<const char*>(bytes), size);
    read(std::string(input));
    // The same input is read twice, raw and as pieces, so one run tries both the search for cards
    // and what lies inside them.
    read(cardsFrom(input));
    return 0;
}
