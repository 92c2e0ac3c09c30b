/*
 * Changes what an answer says while keeping it parseable. wellFormedNonsense() chooses by
 * Content-Type between a walk through JSON and one through a protobuf message; both go down
 * recursively and roll dice on the way, so the same answer may come out differently each time.
 * Numbers in both come from one table, while texts are replaced in JSON only.
 */
#include "simulator/services/nonsense.h"

#include "message_runtime/unknown_field_set.h"
#include "platform/dispatch/engine.h"
#include "platform/storage/json.h"
#include "simulator/services/users.h"

namespace dulm::services {

// Edges where conversions tend to break: the ends of 64 bits, the top of 32, and 2^53, above which
// a double no longer holds every integer.
constexpr int64_t numbersWithoutMeasure[] = {0, -1, 1, INT32_MAX, int64_t(1) << 53, INT64_MAX, INT64_MIN};

static int64_t numberWithoutMeasure() { return numbersWithoutMeasure[randomBelow(std::size(numbersWithoutMeasure))]; }

/// Another user's, or a moment of 1970. Name and address are nobody's: it would look as if the phone had mixed two users up.
static std::string misleadingText(const std::string& text) {
    const auto &ada = sampleUser(), &ben = secondUser();
    // Only a text that equals an ID, address or name is replaced, not one that merely contains it.
    for (const auto& [one, other] : {std::pair(&ada, &ben), std::pair(&ben, &ada)}) {
        if (text == one->id) return other->id;
        if (text == one->email) return "somebody.else@example.test";
        if (text == one->fullName()) return "Somebody Else";
    }
    // The size is tested before single letters are read. What follows the day is kept:
    // "2031-05-06T10:00" becomes "1970-01-01T10:00".
    const bool isDate = text.size() >= 10 && text.starts_with("20") && text[4] == '-' && text[7] == '-';
    return isDate ? "1970-01-01" + text.substr(10) : text;
}

static Value misleadingJson(const Value& told) {
    if (const auto* all = told.getIf<Array>()) {
        Array changed;
        // One time in two the list stays empty.
        if (randomBelow(2))
            for (const Value& one : *all) changed.push_back(misleadingJson(one));
        return changed;
    }
    if (const auto* all = told.getIf<Dictionary>()) {
        Dictionary changed;
        for (const auto& [name, one] : *all) changed[name] = misleadingJson(one);
        return changed;
    }
    if (randomBelow(2)) return told;
    if (const auto* text = told.getIf<std::string>()) return misleadingText(*text);
    return told.getIf<Number>() ? Value(numberWithoutMeasure()) : told;
}

/// Without knowing the message: what has no control characters is a text, and stays.
static Data misleadingMessage(const Data& told) {
    PBUnknownFieldSet all, changed;
    all.mergeFromData(told);
    for (const PBField* field : all.sortedFields()) {
        PBField one = *field;
        for (uint64_t& number : one.varintList)
            if (randomBelow(4) == 0) number = uint64_t(numberWithoutMeasure());
        for (Data& part : one.lengthDelimitedList)
            if (std::ranges::any_of(part.view(), [](char letter) { return uint8_t(letter) < ' '; })) part = misleadingMessage(part);
        // A field with several parts is dropped whole one time in two; one that occurs once is
        // kept.
        if (one.lengthDelimitedList.size() > 1 && randomBelow(2)) continue;  // a list
        changed.addField(one);
    }
    return changed.data();
}

std::string wellFormedNonsense(const ServerAnswer& answer) {
    for (const auto& [name, value] : answer.fields) {
        if (name != "Content-Type") continue;
        if (value.starts_with("application/json"))
            if (const auto json = valueFromJson(answer.body)) return jsonFromValue(misleadingJson(*json)).valueOr(answer.body);
        // JSON that cannot be parsed gets past the branch above and leaves the loop with its body
        // unchanged.
        if (value == "application/x-protobuf") return misleadingMessage(Data(answer.body)).string();
    }
    return answer.body;
}

}  // namespace dulm::services
