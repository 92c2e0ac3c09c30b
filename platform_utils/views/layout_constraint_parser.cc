/*
 * Turns equations such as "a.top = super.top + 8" into layout constraints. The text is first cut
 * into named components by one regular expression, with modifiers after ";" added to them; then
 * each component is given its meaning as a view, attribute, relation or constant; then one
 * constraint is made for each pair of attributes. Whatever can't be understood goes to
 * `refuseEquation`, which raises. A constant taken from a `VRNLayoutConstant` stays linked to it,
 * so that the constraint is updated when the value changes.
 */
#include "platform_utils/views/layout_constraint_parser.h"

#include <cfloat>

#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/text/regular_expression.h"
#include "platform/text/scanner.h"

namespace dulm {

using Parser = VRNLayoutConstraintParser;

// One capturing group, with a single optional sign. Names come last but may hold digits too, so
// "7" can reach `parseConstant` as a number or as a metric's name.
constexpr const char* constantPattern = R"(([-+]?\s*[0-9]*\.[0-9]+|[-+]?\s*[0-9]+|[-+]?\s*[a-zA-Z0-9_]+))";
// The constant pattern goes in three times: as the whole right side, as the multiplier and as the
// constant at the end. The first group is greedy, so "_b.title.baseline" parts at its last dot.
// The second is lazy, so that it leaves the "<" of "<=" to the relation. The whole right side is
// optional: "a.width =" matches and means 0.
constexpr const char* equationPattern =
    R"(^\s*(\S*)\.(\S*?)\s*(=|<=|>=)\s*(?:%1$@\s*$)?(?:%1$@\s*\*\s*)?(?:([a-zA-Z._0-9]+)\.([a-zA-Z0-9]+)\s*)?(?:%1$@\s*)?$)";
// Indexed by group number less one, so this must keep step with the groups of the pattern.
// "constant" stands twice because a lone constant and one after a second item are caught by
// different groups.
constexpr const char* componentsOfGroups[] = {"first_item", "first_attr",  "relation",    "constant",
                                              "multiplier", "second_item", "second_attr", "constant"};

// The numbers are texts because a priority goes through `parseConstant` later, just like one
// written out.
constexpr std::pair<const char*, const char*> namedPriorities[] = {
    {"required", "1000"}, {"default", "1000"}, {"high", "750"}, {"low", "250"}};

template <class... A>
[[noreturn]] static void refuseEquation(std::string_view pattern, const A&... arguments) {
    throw NSException(NSException::internalInconsistency, format(pattern, arguments...));
}

void VRNLayoutConstraint::setLiveConstant(std::shared_ptr<VRNLayoutConstant> constant, bool isNegated) {
    // The old constant must be unwatched before the member lets go of it, or its changes would go
    // on updating this constraint.
    if (liveConstant_) liveConstant_->value.unwatch(this);
    liveConstant_ = std::move(constant);
    isNegated_ = isNegated;
    // Reads the two members just set, so it has to follow them. With a null constant it sets 0.
    updateConstant();
    if (liveConstant_) liveConstant_->value.watch(this, [this](double, double) { updateConstant(); });
}

void VRNLayoutConstraint::updateConstant() { setConstant(VRNLayoutParsedConstant{0, liveConstant_, isNegated_}.value()); }

// From text to components

static const NSRegularExpression& equationRegex() {
    static const auto regex =
        NSRegularExpression::regularExpressionWithPattern(format(equationPattern, constantPattern), NSRegularExpressionAnchorsMatchLines);
    if (!regex) refuseEquation("Could not parse regex for equations: %@", regex.error());
    return *regex;
}

Parser::Components Parser::componentsForEquationString(const std::string& equation) {
    const auto match = equationRegex().firstMatchInString(equation);
    if (!match) refuseEquation("Unable to parse equation: %@", equation);
    Components components;
    // Groups that took no part are left out, so callers ask `contains` before using an optional
    // component. The first three always take part in a match, though they may be empty.
    for (size_t group = 1; group < match->ranges.size(); ++group)
        if (match->ranges[group].found()) components[componentsOfGroups[group - 1]] = trim(match->ranges[group].in(equation));
    return components;
}

Parser::Components Parser::parseModifier(const std::string& modifier) {
    const auto parts = split(modifier, "=");
    if (parts.size() != 2) refuseEquation("Invalid modifier: %@", modifier);
    const std::string key = lowercaseAscii(trim(parts[0])), value = trim(parts[1]);
    // Unknown modifiers and empty values are skipped without complaint; only one without exactly
    // one "=" is refused.
    if (key != "priority" || value.empty()) return {};
    for (auto [name, number] : namedPriorities)
        if (equalIgnoringAsciiCase(value, name)) return {{key, number}};
    return {{key, value}};
}

Parser::Components Parser::parseEquation(const std::string& equationWithModifiers) {
    const auto pieces = split(equationWithModifiers, ";");
    Components components;
    // Later modifiers overwrite earlier ones: after "priority=high; priority=7" the priority is
    // "7". They are read before the equation itself, so a bad modifier is reported first.
    for (auto& modifier : std::span(pieces).subspan(1))
        for (auto& [key, value] : parseModifier(modifier)) components[key] = value;
    components.merge(componentsForEquationString(pieces.front()));
    return components;
}

// From components to their meanings

static UIView* partOfView(UIView& view, const std::string& key) {
    if (key == "superview") return view.superviewOrNull();
    // A cast across to an interface that UIView knows nothing of; it succeeds only for views that
    // also derive from `VRNLayoutViewParts`.
    auto* parts = dynamic_cast<VRNLayoutViewParts*>(&view);
    return parts ? parts->viewForKey(key) : nullptr;
}

UIView* Parser::parseKeyPath(const std::string& path, const Views& views) {
    const auto keys = split(path, ".");
    const auto named = views.find(keys.front());
    UIView* view = named == views.end() ? nullptr : named->second.view;
    // Each key is looked up in the view found before it, and the first null ends the walk.
    // "a.superview" starts at the view named "a" and steps to its superview. View names are
    // matched with their case.
    for (size_t i = 1; view && i < keys.size(); ++i) view = partOfView(*view, keys[i]);
    if (!view) refuseEquation("Unable to find view with path: %@", path);
    return view;
}

std::vector<NSLayoutAttribute> Parser::parseAttribute(const std::string& name) {
    // Keys are in lower case because the name is lowered before the lookup. The order within
    // "size", "frame" and "center" matters: the attributes of both sides are paired by position.
    static const std::map<std::string, std::vector<NSLayoutAttribute>> attributes{
        {"left", {NSLayoutAttributeLeft}},
        {"right", {NSLayoutAttributeRight}},
        {"top", {NSLayoutAttributeTop}},
        {"bottom", {NSLayoutAttributeBottom}},
        {"leading", {NSLayoutAttributeLeading}},
        {"trailing", {NSLayoutAttributeTrailing}},
        {"width", {NSLayoutAttributeWidth}},
        {"height", {NSLayoutAttributeHeight}},
        {"centerx", {NSLayoutAttributeCenterX}},
        {"centery", {NSLayoutAttributeCenterY}},
        {"baseline", {NSLayoutAttributeBaseline}},
        {"size", {NSLayoutAttributeWidth, NSLayoutAttributeHeight}},
        {"frame", {NSLayoutAttributeCenterX, NSLayoutAttributeCenterY, NSLayoutAttributeWidth, NSLayoutAttributeHeight}},
        {"center", {NSLayoutAttributeCenterX, NSLayoutAttributeCenterY}},
    };
    if (name.empty()) refuseEquation("Could not parse empty attribute");
    const auto found = attributes.find(lowercaseAscii(name));
    if (found == attributes.end()) refuseEquation("Could not find named attribute: %@", lowercaseAscii(name));
    return found->second;
}

NSLayoutRelation Parser::parseRelation(const std::string& text) {
    if (text == "<=") return NSLayoutRelationLessThanOrEqual;
    if (text == ">=") return NSLayoutRelationGreaterThanOrEqual;
    if (text != "=") refuseEquation("Could not parse relation: %@", text);
    return NSLayoutRelationEqual;
}

VRNLayoutParsedConstant Parser::parseConstant(const std::string& text, const Dictionary& metrics) {
    // Blanks go first, so that "- 12" is read as "-12".
    const std::string compact = replaceAll(text, " ", "");
    // Metrics come before numbers: with a metric "7" of 70, "-7" means -70. The sign is trimmed
    // for the lookup and applied afterwards.
    if (const auto metric = metrics.find(trim(compact, "+-")); metric != metrics.end()) {
        const bool isNegated = compact.size() >= 2 && compact.starts_with('-');
        // The sign is kept beside a live constant instead of being multiplied in, as the value
        // will be read again at each change.
        if (auto live = metric->second.object<VRNLayoutConstant>()) return {0, std::move(live), isNegated};
        return {float(metric->second.real()) * (isNegated ? -1.0 : 1.0)};
    }
    const auto number = NSScanner(compact).scanDouble();
    if (!number) refuseEquation("Invalid constant: '%@'", text);
    return {float(*number)};
}

// From meanings to constraints

static UIView* secondItemOf(const std::string& path, UIView& first, const Parser::Views& views) {
    // Without a superview, "super" is looked up like any other view name, and is refused if there
    // is none.
    const bool isSuperview = equalIgnoringAsciiCase(path, "super") && first.superviewOrNull();
    return isSuperview ? first.superviewOrNull() : Parser::parseKeyPath(path, views);
}

NSLayoutConstraints Parser::constraintsWithEquation(const std::string& equation, const Views& views, const Dictionary& metrics) {
    const Components parts = parseEquation(equation);
    const auto constantOf = [&](const char* key, double otherwise) {
        return parts.contains(key) ? parseConstant(parts.at(key), metrics) : VRNLayoutParsedConstant{otherwise};
    };
    UIView* first = parseKeyPath(parts.at("first_item"), views);
    const auto attributes = parseAttribute(parts.at("first_attr"));
    UIView* second = parts.contains("second_item") ? secondItemOf(parts.at("second_item"), *first, views) : nullptr;
    // Without a second item the list is filled up to the same length, so "a.size = 2.5" passes the
    // check of sizes and gives two constraints.
    const auto secondAttributes =
        second ? parseAttribute(parts.at("second_attr")) : std::vector(attributes.size(), NSLayoutAttributeNotAnAttribute);
    const NSLayoutRelation relation = parseRelation(parts.at("relation"));

    const auto multiplier = constantOf("multiplier", 1);
    // Only a constraint's constant is updated by `setLiveConstant`; a live multiplier or priority
    // would be read once and then go stale, so both are refused.
    if (multiplier.liveMetric) refuseEquation("Live metric not supported for multipler: %@", equation);
    const auto constant = constantOf("constant", 0);
    const auto priority = constantOf("priority", UILayoutPriorityRequired);
    if (priority.liveMetric) refuseEquation("Live metric not supported for priority modifier: %@", equation);
    // A multiplier of 1 changes nothing and may stand alone: "a.width = 1 *" is accepted, "a.width
    // = 2 *" is not.
    if (!second && std::abs(multiplier.value() - 1) >= FLT_EPSILON)
        refuseEquation("Must have a second item if multiplier is present: %@", equation);
    if (secondAttributes.size() != attributes.size()) refuseEquation("Must have matching number of attributes, or no attributes at all");

    NSLayoutConstraints constraints;
    for (size_t i = 0; i < attributes.size(); ++i) {
        auto constraint =
            make<VRNLayoutConstraint>(first, attributes[i], relation, second, secondAttributes[i], multiplier.value(), constant.value());
        constraint->setPriority(priority.value());
        // Each constraint watches for itself, so "a.center = super.center - live" gives two that
        // follow the same constant.
        if (constant.liveMetric) constraint->setLiveConstant(constant.liveMetric, constant.isNegated);
        constraints.push_back(std::move(constraint));
    }
    return constraints;
}

NSLayoutConstraints Parser::constraintsWithEquations(const std::vector<std::string>& equations, const Views& views,
                                                     const Dictionary& metrics) {
    NSLayoutConstraints all;
    // If one equation raises, the caller gets none of the constraints, not even those of the
    // equations before it.
    for (auto& equation : equations)
        for (auto& constraint : constraintsWithEquation(equation, views, metrics)) all.push_back(constraint);
    return all;
}

}  // namespace dulm
