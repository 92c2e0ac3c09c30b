#pragma once
#include "messages/tag_manager/serving.proto.h"

#include "messages/tag_manager/type_system.proto.h"

namespace dulm::services {

/// Puts a container of the tag manager together, as its publisher's tools would:
///
///     ContainerWriter container("3");
///     container.addMacro("greeting", "_c", {{"value", "Hello"}});
///     container.fireOn("Reminder Created", container.addTag("_img", {{"url", ContainerWriter::macro("pixel")}}));
///
/// A property is a text, a whole number, a boolean, an array, a dictionary, or what the two static functions give.
class ContainerWriter {
public:
    /// Positions, as the `add…` functions answer them.
    struct Rule {
        std::vector<int32_t> when, unless, addTags, removeTags, addMacros, removeMacros;
    };

    static Value macro(const std::string& name, std::vector<TAGPValue_Escaping> escapings = {});
    static Value joined(Array tokens);

    explicit ContainerWriter(std::string version) { resource->setVersion(std::move(version)); }

    int32_t addValue(const Value& value);
    int32_t addMacro(const std::string& name, const std::string& function, Dictionary properties = {});
    int32_t addTag(const std::string& function, const Dictionary& properties);
    int32_t addPredicate(const std::string& function, const Dictionary& properties);
    void addRule(const Rule& rule);
    void fireOn(const std::string& event, int32_t tag);

    const std::shared_ptr<TAGPResource> resource = make<TAGPResource>();

private:
    int32_t store(std::shared_ptr<TAGPValue> value);
    int32_t addCall(const PBArrayOf<std::shared_ptr<TAGPFunctionCall>>& calls, const std::string& function, const Dictionary& properties);
};

}  // namespace dulm::services
