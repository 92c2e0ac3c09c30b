/*
 * Turns the flat, index-linked lists of a stored container into objects that point at each other.
 * The values are expanded first, each once and depth first, with the results kept by position;
 * function calls then pick up those finished values, and rules pick up the finished calls. Results
 * are shared rather than copied, so the sizes are counted as if each use were written out. One
 * ResourceExpansion serves a single resource, and an invalid one ends the whole expansion with an
 * exception.
 */
#include "tag_manager/runtime/resource_util.h"

#include "tag_manager/base/log.h"

namespace dulm::TAGResourceUtil {

constexpr size_t deepestValue = 64;
// A value may name another any number of times, so a few hundred bytes can unfold to more than memory holds.
constexpr uint64_t mostBytesOfOneValue = 2 << 20;
// A running total over the whole resource, 32 MiB, beside the 2 MiB that a single value may reach.
constexpr uint64_t mostBytesOfAllUses = 32 << 20;
// A flat charge, so that even a value with next to no content counts: many tiny members add up as
// well.
constexpr uint64_t bytesAroundAValue = 16;

namespace {

[[noreturn]] void logAndThrow(const std::string& message) {
    TAGLog::error(message);
    throw NSException("InvalidResourceException", "Resource is invalid");
}

template <class List>
decltype(auto) objectWithBoundsCheck(List& list, int32_t position, const char* listName) {
    // Sign extension turns a negative position into a huge index, so one comparison catches both
    // ends: -1 becomes 18446744073709551615, which no list reaches.
    const auto index = uint64_t(int64_t(position));
    if (index >= list.size()) logAndThrow(format("Index out of bounds detected: %lu in %@", index, listName));
    return list[index];
}

class ResourceExpansion {
public:
    explicit ResourceExpansion(const TAGPResource& resource)
        : resource_(resource), storedValues_(resource.valueArray()), expandedValues_(storedValues_.size()) {}

    std::shared_ptr<TAGExpandedResource> expand();

private:
    struct Expanded {
        TAGValue value;
        // Levels from this value down to its deepest member, counting itself: a plain value has 1,
        // a list of plain values 2.
        size_t depth = 1;
        uint64_t bytes = bytesAroundAValue;  // once all shared members are written out
    };

    const Expanded& expandIthValue(int32_t position);
    Expanded expandValue(const TAGValue& stored);
    Expanded expandComposedValue(const TAGValue& stored);
    TAGValue expandMember(int32_t position, Expanded& owner);
    TAGValue use(const Expanded& expanded);
    TAGFunctionCalls expandFunctionCalls(const PBArrayOf<std::shared_ptr<TAGPFunctionCall>>& stored);

    // Not owned: the resource has to outlive the expansion.
    const TAGPResource& resource_;
    // Has to stay declared before expandedValues_, whose initializer takes its size from here.
    const PBArrayOf<TAGValue> storedValues_;
    // Sized once and never resized, because expandIthValue holds a reference to one slot while it
    // recurses into others.
    std::vector<Expanded> expandedValues_;
    // Positions being expanded, outermost first. They serve to find cycles, to measure the
    // nesting, and to name the owner of a member that is too large.
    std::vector<int32_t> pendingExpansions_;
    uint64_t bytesOfAllUses_ = 0;
};

const ResourceExpansion::Expanded& ResourceExpansion::expandIthValue(int32_t position) {
    // If value 3 lists value 5 and value 5 lists value 3, the third step asks for 3 while 3 and 5
    // are pending, and stops here. Without this test the recursion would run on to the depth
    // limit, and the log would blame the nesting.
    if (std::count(pendingExpansions_.begin(), pendingExpansions_.end(), position)) {
        logAndThrow(
            format("Value cycle detected.  Current value reference: %lu.  Previous value references: %@.", position, pendingExpansions_));
    }
    Expanded& slot = objectWithBoundsCheck(expandedValues_, position, "value");
    // An unexpanded slot has depth 1, so this bounds the recursion itself; a finished slot brings
    // its real depth. A value of depth 3 fits below 61 pending ones, as 61 + 3 is 64, but not
    // below 62.
    if (pendingExpansions_.size() + slot.depth > deepestValue) logAndThrow(format("Value %lu is nested too deeply", position));
    // A slot without a value hasn't been expanded yet. This keeps the work in step with the number
    // of stored values, however often they are named.
    if (slot.value) return slot;

    pendingExpansions_.push_back(position);
    slot = expandValue(storedValues_[position]);
    pendingExpansions_.pop_back();
    return slot;
}

ResourceExpansion::Expanded ResourceExpansion::expandValue(const TAGValue& stored) {
    switch (stored->type()) {
        case TAGPValue_Type::List:
        case TAGPValue_Type::Map:
        case TAGPValue_Type::MacroReference:
        case TAGPValue_Type::Template:
            return expandComposedValue(stored);
        case TAGPValue_Type::String:
        case TAGPValue_Type::FunctionId:
        case TAGPValue_Type::Integer:
        case TAGPValue_Type::Boolean:
            // Plain values have no links to follow, so the stored object itself is used.
            return {.value = stored, .bytes = bytesAroundAValue + stored->serializedSize()};
        case TAGPValue_Type::TagReference:
            TAGLog::warning("Tag type of TagReference shouldn't be present");
            break;
    }
    logAndThrow(format("Invalid value: %@", stored));
}

ResourceExpansion::Expanded ResourceExpansion::expandComposedValue(const TAGValue& stored) {
    const auto links = stored->getExistingExtension(TAGPServingValue::ext());
    if (!links) logAndThrow("Expected a ServingValue and didn't get one");

    const TAGValue value = TAGTypes::valueOfType(stored->type());
    for (const auto escaping : stored->escapingArray()) value->escapingArray().add(escaping);
    if (stored->containsReferences()) value->setContainsReferences(true);

    // The size is taken while the copy has no members yet. expandMember adds theirs, and measuring
    // later would count them twice.
    Expanded expanded{.value = value, .bytes = bytesAroundAValue + value->serializedSize()};
    auto expandMembers = [&](const PBArrayOf<int32_t>& positions, const PBArrayOf<TAGValue>& members) {
        for (const int32_t position : positions) members.add(expandMember(position, expanded));
    };
    if (stored->type() == TAGPValue_Type::List) {
        expandMembers(links->listItemArray(), value->listItemArray());
    } else if (stored->type() == TAGPValue_Type::Template) {
        expandMembers(links->templateTokenArray(), value->templateTokenArray());
    } else if (stored->type() == TAGPValue_Type::Map) {
        if (links->mapKeyArray().size() != links->mapValueArray().size())
            logAndThrow(format("Uneven map keys (%lu) and map values (%lu)", links->mapKeyArray().size(), links->mapValueArray().size()));
        expandMembers(links->mapKeyArray(), value->mapKeyArray());
        expandMembers(links->mapValueArray(), value->mapValueArray());
    } else {
        if (!links->hasMacroNameReference()) logAndThrow("Missing macro name reference");
        // The macro's name is itself a value in the list, so it is expanded like a member and then
        // turned into text.
        value->setMacroReference(TAGTypes::valueToString(expandMember(links->macroNameReference(), expanded)).value);
    }
    return expanded;
}

TAGValue ResourceExpansion::expandMember(int32_t position, Expanded& owner) {
    const Expanded& member = expandIthValue(position);
    owner.depth = std::max(owner.depth, member.depth + 1);
    // A shared member counts again for each mention. A plain value counts at least 16 bytes; if
    // each of 17 lists names the one before it twice, the count passes 16 × 2^17, which is 2 MiB,
    // and the expansion ends.
    owner.bytes += member.bytes;
    // The member has been taken off the pending list by now, so the last entry is its owner.
    if (owner.bytes > mostBytesOfOneValue) logAndThrow(format("Value %lu is too large", pendingExpansions_.back()));
    return use(member);
}

TAGValue ResourceExpansion::use(const Expanded& expanded) {
    // A value inside a list is charged as a member and again within the list's own bytes wherever
    // that list is used.
    bytesOfAllUses_ += expanded.bytes;
    if (bytesOfAllUses_ > mostBytesOfAllUses) logAndThrow("The values are too large");
    return expanded.value;
}

TAGFunctionCalls ResourceExpansion::expandFunctionCalls(const PBArrayOf<std::shared_ptr<TAGPFunctionCall>>& stored) {
    const auto properties = resource_.propertyArray();
    const auto keys = resource_.keyArray();
    TAGFunctionCalls calls;
    for (auto&& storedCall : stored) {
        auto& call = *calls.emplace_back(make<TAGExpandedFunctionCall>());
        for (const int32_t position : storedCall->propertyArray()) {
            const auto property = objectWithBoundsCheck(properties, position, "properties");
            const std::string& key = objectWithBoundsCheck(keys, property->key(), "keys");
            bytesOfAllUses_ += key.size();
            // Reads the slot without expanding it, which works because expand() has filled all
            // slots before it turns to the calls. The check in use() also covers the key size
            // added just above.
            TAGValue value = use(objectWithBoundsCheck(expandedValues_, property->value(), "values"));
            // Kept out of the properties because it is no argument of the function: the runtime
            // expands and pushes it after the macro has its answer.
            if (key == "push_after_evaluate")
                call.pushAfterEvaluate = std::move(value);
            else
                call.properties[key] = std::move(value);
        }
    }
    return calls;
}

TAGFunctionCalls callsAt(const PBArrayOf<int32_t>& positions, const TAGFunctionCalls& calls, const char* listName) {
    TAGFunctionCalls chosen;
    // Rules share the call objects. The runtime tells calls apart by address, so copies here would
    // break its removal of tags and its cache of results.
    for (const int32_t position : positions) chosen.push_back(objectWithBoundsCheck(calls, position, listName));
    return chosen;
}

std::shared_ptr<TAGExpandedResource> ResourceExpansion::expand() {
    // Must come before the function calls. It also checks values that no call uses, so a broken
    // one fails the resource all the same.
    for (size_t position = 0; position < storedValues_.size(); ++position) expandIthValue(int32_t(position));
    const auto tags = expandFunctionCalls(resource_.tagArray());
    const auto predicates = expandFunctionCalls(resource_.predicateArray());
    const auto macros = expandFunctionCalls(resource_.macroArray());

    auto expanded = make<TAGExpandedResource>();
    // Macros are added whether or not a rule names them: one without a rule can still be the
    // default for its name.
    for (const auto& macro : macros) expanded->addMacro(macro);
    for (auto&& stored : resource_.ruleArray()) {
        auto& rule = *expanded->rules.emplace_back(make<TAGExpandedRule>());
        rule.positivePredicates = callsAt(stored->positivePredicateArray(), predicates, "predicates");
        rule.negativePredicates = callsAt(stored->negativePredicateArray(), predicates, "predicates");
        rule.addTags = callsAt(stored->addTagArray(), tags, "tags");
        rule.removeTags = callsAt(stored->removeTagArray(), tags, "tags");
        rule.addMacros = callsAt(stored->addMacroArray(), macros, "macros");
        rule.removeMacros = callsAt(stored->removeMacroArray(), macros, "macros");
    }
    expanded->version = resource_.version();
    expanded->resourceFormatVersion = resource_.resourceFormatVersion();
    return expanded;
}

}  // namespace

const PBExtensionRegistry& extensionRegistry() {
    // Built on the first call, once even if several threads arrive together, and alive until the
    // program ends.
    static const PBExtensionRegistry registry = [] {
        PBExtensionRegistry made;
        made.addExtension(TAGPServingValue::ext());
        return made;
    }();
    return registry;
}

std::shared_ptr<TAGExpandedResource> expandResource(const TAGPResource& resource) { return ResourceExpansion(resource).expand(); }

}  // namespace dulm::TAGResourceUtil
