/*
 * Writes messages as readable text, one line for each value and braces around messages inside.
 * messageTextForm() goes through the fields in the order of the descriptor, puts extensions in by
 * number and unknown fields at the end; appendValue() calls it again with a deeper indent for each
 * child. Output is appended to one string per message, and the escaping functions are shared by
 * fields and unknown fields.
 */
#include "message_runtime/text_form.h"

#include "platform/base/format.h"

namespace dulm {

namespace {

// False means that nothing was appended and the caller has to deal with the character itself.
bool appendEscape(char c, std::string& out) {
    switch (c) {
        case '\t':
            out += "\\t";
            return true;
        case '\n':
            out += "\\n";
            return true;
        case '\r':
            out += "\\r";
            return true;
        case '"':
            out += "\\\"";
            return true;
        case '\'':
            out += "\\'";
            return true;
        case '\\':
            out += "\\\\";
            return true;
        default:
            return false;
    }
}

/// One line, or a message in braces. `comment` goes behind what comes first.
void appendValue(const PBValueDescriptor& field, const std::string& name, const Value& value, std::string comment,
                 const std::string& indent, bool enumsByName, std::string& out) {
    // A message has no colon, only a space before its brace.
    out += indent + name + (field.isMessage() ? " " : ": ");
    std::string note;
    if (field.isMessage()) {
        const auto message = value.object<PBGeneratedMessage>();  // may be null in the tag manager's arrays
        out += "{" + comment + "\n" + (message ? messageTextForm(*message, indent + "  ") : "") + indent + "}";
        // Already placed behind the opening brace; otherwise it would show again behind the
        // closing one.
        comment.clear();
    } else if (auto* text = value.getIf<std::string>()) {
        appendEscapedString(*text, out);
    } else if (auto* data = value.getIf<Data>()) {
        appendEscapedData(data->view(), out);
    } else if (field.type == PBTypeEnum && enumsByName) {
        // A number without a known name is written as it is, with the reason behind it: "9  #
        // EnumValueDescriptor names not generated".
        const auto number = int32_t(value.int64());
        auto known = field.enumDescriptor() ? field.enumDescriptor()->textFormatNameForEnumValue(number) : std::nullopt;
        out += known ? *known : format("%d", number);
        if (!field.enumDescriptor())
            note = " EnumDescriptors not generated";
        else if (!known)
            note = " EnumValueDescriptor names not generated";
        if (!note.empty() && comment.empty()) comment = "  #";
    } else if (field.type == PBTypeBool) {
        out += value.boolean() ? "true" : "false";
    } else if (field.type == PBTypeFloat) {
        // A float gets six digits and a double fifteen: 0.1f with fifteen would show as
        // 0.100000001490116. Six can lose something, as 16777216 becomes 1.67772e+07.
        out += format("%.6g", value.real());
    } else if (field.type == PBTypeDouble) {
        out += format("%.15g", value.real());
    } else {
        out += value.getIf<Number>()->description();
    }
    out += comment + note + "\n";
}

void appendExtension(const PBGeneratedMessage& message, const PBExtensionField& extension, const std::string& indent, std::string& out) {
    const auto value = message.getExtension(extension);
    // A single value is wrapped so that one loop serves both kinds.
    const auto values = extension.isRepeated() ? *value.getIf<Array>() : Array{value};
    std::string comment = format("  # [%@]", extension.name);
    // With exactly one value the name stands behind it. Several share one heading line above them,
    // and an empty array leaves just that heading.
    if (values.size() != 1) {
        out += format("%@# [%@]\n", indent, extension.name);
        comment.clear();
    }
    for (auto& one : values) appendValue(extension, std::to_string(extension.number), one, comment, indent, false, out);
}

}  // namespace

// Anything outside printable ASCII becomes three octal digits, so é comes out as \303\251. The
// fixed width keeps a digit that follows from being read as part of the escape.
void appendEscapedData(std::string_view bytes, std::string& out) {
    out += '"';
    for (char c : bytes) {
        if (appendEscape(c, out)) continue;
        if (c >= 0x20 && c < 0x7F)
            out += c;
        else
            out += format("\\%03o", uint8_t(c));
    }
    out += '"';
}

// Unlike data, text keeps its other bytes as they are, so é stays readable.
void appendEscapedString(std::string_view text, std::string& out) {
    out += '"';
    for (char c : text)
        if (!appendEscape(c, out)) out += c;
    out += '"';
}

std::string messageTextForm(const PBGeneratedMessage& message, const std::string& indent) {
    std::string out;
    auto& descriptor = message.descriptor();
    auto ranges = descriptor.extensionRanges;
    const auto extensions = message.sortedExtensionsInUse();
    // The same order as in PBGeneratedMessage::write(): a range goes before the first field whose
    // number isn't below its start, and is then dropped so that it can't appear twice.
    auto appendRangesUpTo = [&](uint32_t number) {
        for (; !ranges.empty() && ranges.front().start <= number; ranges = ranges.subspan(1))
            for (auto* extension : extensions)
                if (extension->number >= ranges.front().start && extension->number < ranges.front().end)
                    appendExtension(message, *extension, indent, out);
    };
    for (auto& field : descriptor.fields) {
        // Comes before the presence check, so an absent field still lets the ranges before it out
        // in time.
        appendRangesUpTo(field.number);
        if (!message.hasField(field)) continue;
        const auto value = message.valueForField(field);
        const auto name = field.textFormatName();
        if (auto array = value.object<PBMutableArray>()) {
            for (uint64_t i = 0; i < array->count(); ++i) appendValue(field, name, array->valueAtIndex(i), "", indent, true, out);
        } else {
            appendValue(field, name, value, "", indent, true, out);
        }
    }
    appendRangesUpTo(UINT32_MAX);
    // A set may exist and be empty, for instance after mutableUnknownFields() was merely called;
    // then there is no heading.
    if (auto* unknown = message.unknownFields(); unknown && unknown->countOfFields())
        out += indent + "# --- Unknown fields ---\n" + unknownFieldSetText(*unknown, indent);
    return out;
}

std::string unknownFieldSetText(const PBUnknownFieldSet& fields, const std::string& indent) {
    std::string out;
    for (auto* field : fields.sortedFields()) {
        // Values are grouped by kind within a number, so the order in which different kinds
        // arrived doesn't show. A varint of 255 prints as 255, a fixed one as 0xFF.
        const std::string start = format("%@%d: ", indent, field->number);
        for (auto value : field->varintList) out += start + format("%llu\n", value);
        for (auto value : field->fixed32List) out += start + format("0x%X\n", value);
        for (auto value : field->fixed64List) out += start + format("0x%llX\n", value);
        for (auto& data : field->lengthDelimitedList) {
            out += start;
            appendEscapedData(data.view(), out);
            out += "\n";
        }
        for (auto& group : field->groupList) out += start + "{\n" + unknownFieldSetText(group, indent + "  ") + indent + "}\n";
    }
    return out;
}

// Contains the object's address, so equal messages have different descriptions; compare
// messageTextForm() instead.
std::string PBGeneratedMessage::description() const {
    return format("<%@ %p>: {\n%@}", descriptor_.name, this, messageTextForm(*this, "    "));
}

}  // namespace dulm
