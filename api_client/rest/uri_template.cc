/*
 * Expands a URI template in one pass from left to right, copying literal text and replacing each
 * braced expression. An expression is first parsed into an operator and variables, then each
 * variable's value is looked up and formatted by the rules of that operator. Defaults such as
 * {x=1} collect in one dictionary for the whole template, so they serve their own expression and
 * later ones, but not earlier ones. Input that cannot be expanded throws an NSException named
 * PWXDURITemplate::unsupported.
 */
#include "api_client/rest/uri_template.h"

#include "api_client/common/json_values.h"
#include "foundation/categories/url_arguments.h"
#include "platform/base/format.h"
#include "platform/base/text.h"

namespace dulm {

namespace {

// The prefix is written once before a non-empty expansion, the joiner between variables and
// between exploded items. With namesValues a value appears as name=value.
struct TemplateOperator {
    char character;
    const char *prefix, *joiner;
    bool keepsReserved = false, namesValues = false;
};

constexpr TemplateOperator templateOperators[] = {
    {0, "", ","}, {'+', "", ",", true}, {'.', ".", "."}, {'/', "/", "/"}, {';', ";", ";", false, true}, {'?', "?", "&", false, true},
};
// The characters |, ! and @ have no row in the table above. They are still read as operators, so
// that rulesOfOperator rejects them instead of their becoming part of a name.
constexpr std::string_view operatorCharacters = "+./;?|!@", reservedCharacters = ":/?#[]@!$&'()*+,;=";

struct TemplateVariable {
    std::string name;
    // Zero, '*' or '+'. Both explode a collection into separate items, and '+' also puts the
    // variable's name before each.
    char explode = 0;
    bool isPartial = false;
};

struct TemplateExpression {
    char operatorCharacter = 0;
    std::vector<TemplateVariable> variables;
};

[[noreturn]] void raiseUnsupported(const std::string& reason) { throw NSException(PWXDURITemplate::unsupported, reason); }

const char* typeNameOf(const Value& value) {
    if (value.isNull()) return "null";
    if (value.getIf<Array>()) return "array";
    if (value.getIf<Dictionary>()) return "dictionary";
    return value.getIf<Number>() ? "number" : "no JSON";
}

// Reading

std::string percentDecoded(const std::string& text) {
    // Encoding a plus first brings it through the decoding as a plus: "a+b" stays "a+b".
    const auto decoded = bvk_stringByUnescapingFromURLArgument(replaceAll(text, "+", "%2B"));
    if (!decoded) raiseUnsupported(format("Undecodable name %@", text));
    return *decoded;
}

// Splits one item into name, modifier and default: "list*=x" gives the name "list", explode '*'
// and the default "x". Modifiers are looked for only before the equals sign.
std::optional<TemplateVariable> parseVariable(const std::string& item, Dictionary& defaults) {
    const size_t equals = item.find('=');
    TemplateVariable variable{item.substr(0, equals)};
    std::string& name = variable.name;
    if (name.ends_with('*') || name.ends_with('+')) {
        variable.explode = name.back();
        name.pop_back();
    } else if (const size_t modifier = name.find_first_of(":^"); modifier != std::string::npos) {
        // "var:3" is partial, whereas "var:" with nothing after the modifier is treated as plain
        // "var".
        variable.isPartial = modifier + 1 < name.size();
        name.resize(modifier);
    }
    // Empty items, as in "{a,,b}", are dropped.
    if (name.empty()) return std::nullopt;
    name = percentDecoded(name);
    if (equals != std::string::npos) defaults[name] = percentDecoded(item.substr(equals + 1));
    return variable;
}

TemplateExpression parseExpression(std::string_view text, Dictionary& defaults) {
    TemplateExpression expression;
    if (!text.empty() && operatorCharacters.find(text.front()) != std::string_view::npos) {
        expression.operatorCharacter = text.front();
        text.remove_prefix(1);
    }
    for (auto& item : split(text, ","))
        if (auto variable = parseVariable(item, defaults)) expression.variables.push_back(std::move(*variable));
    return expression;
}

// Expanding

std::string textOfBareValue(const Value& value) {
    const auto* number = value.getIf<Number>();
    if (number && number->kind() == Number::Boolean) return number->boolean() ? "true" : "false";
    // A floating-point 100.0 becomes "100", while 1.5 differs from its integer part and falls
    // through to the ordinary text.
    if (number && !number->isInteger() && *number == Number(number->int64())) return std::to_string(number->int64());  // not "1e+02"
    return value.string();
}

/// One variable under one operator.
struct VariableExpansion {
    const TemplateOperator& rules;
    const TemplateVariable& variable;

    std::string encoded(std::string_view text) const {
        std::string result;
        for (const char c : text) {
            // Under '+' the slash in "a/b" stays as it is; under the other operators it goes
            // through the escaping.
            const bool stays = rules.keepsReserved && reservedCharacters.find(c) != std::string_view::npos;
            result += stays ? std::string(1, c) : bvk_stringByEscapingForURLArgument({&c, 1});
        }
        return result;
    }

    // For the array [a, b], {?list} gives "?list=a,b" and {?list*} gives "?a&b". Without explode
    // only '?' adds the name here, so {;list} gives ";a,b".
    std::string joined(const std::vector<std::string>& pieces) const {
        if (variable.explode) return join(pieces, rules.joiner);
        return rules.character == '?' ? format("%@=%@", variable.name, join(pieces, ",")) : join(pieces, ",");
    }

    std::string expandString(const std::string& text) const {
        if (!rules.namesValues) return encoded(text);
        // An empty value leaves the bare name without an equals sign: {?q} gives "?q".
        return text.empty() ? variable.name : format("%@=%@", variable.name, encoded(text));
    }

    std::string expandArray(const Array& array) const {
        std::vector<std::string> pieces;
        for (auto& element : array) {
            if (!isBareValue(element))
                raiseUnsupported(format("Variable '%@' returned NSArray with unsupported type (%@), array: %@", variable.name,
                                        typeNameOf(element), Value(array)));
            const std::string text = encoded(textOfBareValue(element));
            // With '+' each item is named: {?list+} gives "?list=a&list=b", and {list+} gives
            // "list.a,list.b".
            pieces.push_back(variable.explode == '+' ? format("%@%c%@", variable.name, rules.namesValues ? '=' : '.', text) : text);
        }
        return joined(pieces);
    }

    // For a = 1 and b = 2, {?m*} gives "?a=1&b=2", {/m*} gives "/a/1/b/2" and {?m} gives
    // "?m=a,1,b,2". Values must be strings; a number throws, although a plain variable may be one.
    std::string expandDictionary(const Dictionary& dictionary) const {
        const char* explodedSeparator = rules.namesValues ? "=" : rules.joiner;
        const char* separator = variable.explode ? explodedSeparator : ",";
        std::vector<std::string> pairs;
        for (auto& [key, value] : dictionary) {
            if (!value.getIf<std::string>()) raiseUnsupported(format("Variable returned unsupported type (%@)", typeNameOf(value)));
            const std::string name = variable.explode == '+' ? format("%@.%@", variable.name, encoded(key)) : encoded(key);
            const std::string text = encoded(value.string());
            pairs.push_back(rules.namesValues && text.empty() ? name : name + separator + text);
        }
        return joined(pairs);
    }

    std::string expand(const Value& value) const {
        if (auto* array = value.getIf<Array>()) return expandArray(*array);
        if (auto* dictionary = value.getIf<Dictionary>()) return expandDictionary(*dictionary);
        if (!isBareValue(value)) raiseUnsupported(format("Variable returned unsupported type (%@)", typeNameOf(value)));
        return expandString(textOfBareValue(value));
    }
};

// A given value wins over a default, even an empty string. An empty array or dictionary counts as
// missing, so the default applies. The pointer refers into values or defaults, and null means that
// the variable is left out.
const Value* valueOfVariable(const std::string& name, const Value& values, const Dictionary& defaults) {
    const auto* given = values.getIf<Dictionary>();
    if (given && given->contains(name)) {
        const Value& value = given->at(name);
        const bool isCollection = value.getIf<Array>() || value.getIf<Dictionary>();
        if (!isCollection || hasMembers(value)) return &value;
    }
    return defaults.contains(name) ? &defaults.at(name) : nullptr;
}

const TemplateOperator& rulesOfOperator(char character) {
    for (auto& rules : templateOperators)
        if (rules.character == character) return rules;
    raiseUnsupported(format("Unknown expression operator '%C'", character));
}

std::string expandVariables(const TemplateExpression& expression, const Value& values, const Dictionary& defaults) {
    const TemplateOperator& rules = rulesOfOperator(expression.operatorCharacter);
    std::vector<std::string> pieces;
    for (auto& variable : expression.variables) {
        const Value* value = valueOfVariable(variable.name, values, defaults);
        if (!value) continue;
        pieces.push_back(VariableExpansion{rules, variable}.expand(*value));
        // Raised only for a variable that has a value; one without is skipped above, partial or
        // not.
        if (variable.isPartial) raiseUnsupported(format("Unsupported partial on expansion %@", variable.name));
    }
    const std::string text = join(pieces, rules.joiner);
    // No prefix is written for an empty result, so {?q} without a value leaves no stray question
    // mark.
    return text.empty() ? "" : rules.prefix + text;
}

}  // namespace

std::string PWXDURITemplate::expandTemplate(std::string_view rest, const Value& values) {
    // Returns the text before the delimiter and removes both from rest. If the delimiter is absent
    // everything is taken, and min keeps the count within the text.
    auto takeThrough = [&rest](char end) {
        const std::string_view before = rest.substr(0, rest.find(end));
        rest.remove_prefix(std::min(before.size() + 1, rest.size()));
        return before;
    };
    std::string result;
    Dictionary defaults;
    for (result += takeThrough('{'); !rest.empty(); result += takeThrough('{')) {
        // Must be found out before takeThrough consumes the brace.
        const bool isClosed = rest.find('}') != std::string_view::npos;
        const std::string_view text = takeThrough('}');
        const TemplateExpression expression = parseExpression(text, defaults);
        // An expression without variables is copied back as it stood, so "{}" stays "{}", and a
        // closing brace is added only if there was one. An unclosed "{x" still expands x.
        result += expression.variables.empty() ? format(isClosed ? "{%@}" : "{%@", text) : expandVariables(expression, values, defaults);
    }
    return result;
}

}  // namespace dulm
