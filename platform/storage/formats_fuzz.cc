// Property lists, archives and JSON from anywhere: whatever can be read can be written, and then reads back the same.
#include "platform/storage/json.h"
#include "platform/storage/property_list.h"

using namespace dulm;

static void readAndWrite(const Data& list) {
    const auto value = valueFromPropertyList(list);
    if (!value) return;
    for (auto format : {PropertyListFormat::Binary, PropertyListFormat::Xml}) {
        const auto written = propertyListFromValue(*value, format);
        if (!written) continue;  // a single value has no binary form, and some texts have none at all
        const auto again = valueFromPropertyList(*written);
        if (!again || propertyListFromValue(*again, format).valueOr({}) != *written) fail("a property list changed on its way");
    }
}

/// Changes a sound list where the input says, three bytes a change: nobody finds the form of a list by chance.
static Data spoiled(std::string list, const uint8_t* bytes, size_t size) {
    for (size_t i = 0; i + 2 < size; i += 3) list[(bytes[i] | size_t(bytes[i + 1]) << 8) % list.size()] = char(bytes[i + 2]);
    return Data(list);
}

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    static const Value sound = Dictionary{{"numbers", Array{1, -1, UINT64_MAX, 0.5, true}},
                                          {"date", Date(1)},
                                          {"text", "a text longer than fifteen bytes"},
                                          {"ü", Dictionary{{"data", Data("\0\1", 2)}, {"empty", Array{}}}}};
    static const std::string binary = propertyListFromValue(sound)->string(),
                             xml = propertyListFromValue(sound, PropertyListFormat::Xml)->string();
    const Data raw(bytes, size);
    readAndWrite(raw);
    readAndWrite(spoiled(binary, bytes, size));
    readAndWrite(spoiled(xml, bytes, size));

    if (const auto value = valueFromJsonData(raw)) {
        const auto again = valueFromJson(*jsonFromValue(*value));
        if (!again || !(*again == *value)) fail("a JSON text changed on its way");
    }
    return 0;
}
