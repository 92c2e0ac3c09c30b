/*
 * Turns the arguments of a container's tag into hits and sends them through a tracker that is
 * removed again after the firing. The flags of the tag choose one of three ways to build the hits.
 * The list is complete before a tracker is asked for, so malformed data ends in an empty list
 * rather than in half a transaction. Values of the data layer are paid for from the arguments'
 * budget as they are read.
 */
#include "tag_manager/functions/analytics_tag.h"

#include "analytics/dzw.h"
#include "platform/base/text.h"
#include "tag_manager/base/encodings.h"
#include "tag_manager/base/log.h"
#include "tag_manager/functions/ecommerce.h"

namespace dulm {

constexpr const char* analyticsTagTrackerName = "__BVK_DEFAULT_TRACKER__";

namespace {

// Passes the library's messages on to TAGLog at the same level. The level belongs to the tag
// manager, so setting it here changes nothing and only leaves a warning.
class DZWLoggerImpl : public NSObject, public DZWLogger {
public:
    void verbose(const std::string& message) override { TAGLog::verbose(message); }
    void info(const std::string& message) override { TAGLog::info(message); }
    void warning(const std::string& message) override { TAGLog::warning(message); }
    void error(const std::string& message) override { TAGLog::error(message); }
    void setLogLevel(DZWLogLevel) override { TAGLog::warning("DZ uses BVK logger. Please use TAGManager.logger.logLevel instead."); }

    DZWLogLevel logLevel() const override {
        switch (TAGLog::logLevel()) {
            case TAGLogger::Verbose:
            case TAGLogger::Debug:
                return DZWLogLevel::Verbose;
            case TAGLogger::Info:
                return DZWLogLevel::Info;
            case TAGLogger::Warning:
                return DZWLogLevel::Warning;
            case TAGLogger::Error:
                return DZWLogLevel::Error;
            default:
                return DZWLogLevel::None;
        }
    }

private:
    // Making the object is what installs it, so the shared<DZWLoggerImpl>() at the start of a
    // firing can drop its result.
    void didMake() override { DZW::sharedInstance().setLogger(strong(this)); }
};

using AnalyticsHits = std::vector<Dictionary>;

bool checkBooleanProperty(const TAGArguments& arguments, const char* key) {
    return arguments[key] && arguments[key]->boolean();  // the text "true" doesn't count here
}

// Null or anything else but a map gives an empty result. Keys and values are parallel lists,
// paired by index up to the end of the shorter one; when two keys have the same text, the later
// pair wins.
Dictionary valueToStringMap(const TAGValue& value) {
    Dictionary texts;
    if (!value || value->type() != TAGPValue_Type::Map) return texts;
    const auto keys = value->mapKeyArray();
    const auto values = value->mapValueArray();
    for (size_t i = 0; i < std::min(keys.size(), values.size()); ++i)
        texts[TAGTypes::valueToString(keys[i]).value] = TAGTypes::valueToString(values[i]).value;
    return texts;
}

/// The server anonymises addresses whenever "&aip" is there, whatever it says.
Dictionary dzFieldsWithAnalyticsFields(const TAGValue& analyticsFields) {
    Dictionary fields = valueToStringMap(analyticsFields);
    const auto anonymize = fields.find("&aip");
    if (anonymize == fields.end()) return fields;
    // The values are texts by now: 1 has become "1" and stays, while "False" is lowered to "false"
    // and the parameter goes.
    const std::string text = lowercaseAscii(anonymize->second.string());
    if (text.empty() || text == "0" || text == "false") fields.erase(anonymize);
    return fields;
}

/// From keys of the data layer to parameters of the hit.
Dictionary transactionFieldsForTag(const TAGArguments& arguments) {
    // A map of the tag's own replaces the defaults altogether: with {"orderTax": "&tt"}, the tax
    // alone is copied. transactionHits still insists on "transactionId" itself.
    if (const TAGValue own = arguments["transaction_datalayer_map"]) return valueToStringMap(own);
    return {{"transactionId", "&ti"},       {"transactionAffiliation", "&ta"}, {"transactionTax", "&tt"},
            {"transactionShipping", "&ts"}, {"transactionTotal", "&tr"},       {"transactionCurrency", "&cu"}};
}

Dictionary transactionItemFieldsForTag(const TAGArguments& arguments) {
    if (const TAGValue own = arguments["transaction_item_datalayer_map"]) return valueToStringMap(own);
    return {{"name", "&in"}, {"sku", "&ic"}, {"category", "&iv"}, {"price", "&ip"}, {"quantity", "&iq"}, {"currency", "&cu"}};
}

// A null leaves the hit as it is, so a value that came with the analytics fields, "&cu" for
// instance, outlives a missing key of the data layer.
void addParam(const std::string& name, const Value& value, Dictionary& hit) {
    if (!value.isNull()) hit[name] = value.description();
}

AnalyticsHits transactionHits(const TAGDataLayer& dataLayer, const TAGArguments& arguments, const Dictionary& fields) {
    auto pushed = [&](const std::string& key) { return TAGReadDataLayer(dataLayer, key, arguments.budget).value_or(Value()); };
    const Value transactionId = pushed("transactionId");
    if (transactionId.isNull()) {
        TAGLog::error("Cannot find transactionId in data layer.");
        return {};
    }
    // The transaction comes first and starts as a copy of the fields. "account" then replaces
    // their "&tid" here, while the items below keep the one from the fields.
    AnalyticsHits hits{fields};
    hits[0]["&tid"] = arguments.string("account");
    hits[0]["&t"] = "transaction";
    for (const auto& [key, parameter] : transactionFieldsForTag(arguments)) addParam(parameter.string(), pushed(key), hits[0]);

    const Dictionary itemFields = transactionItemFieldsForTag(arguments);
    for (const Value& product : TAGEcommerce::getArrayOfDictionariesFromObject(pushed("transactionProducts"))) {
        if (product["name"].isNull()) {
            TAGLog::error("Unable to send transaction item hit due to missing 'name' field.");
            return {};
        }
        // The reference holds only until the next emplace_back, which may move the hits, so it is
        // taken anew for each product.
        Dictionary& item = hits.emplace_back(fields);
        item["&t"] = "item";
        addParam("&ti", transactionId, item);
        for (const auto& [key, parameter] : itemFields) addParam(parameter.string(), product[key], item);
        arguments.budget.spend(TAGWorkBudget::workOfAnEffect);
        arguments.budget.spendOn(itemFields);
        arguments.budget.spendOn(item);
    }
    return hits;
}

Value ecommerceMapForTag(const TAGDataLayer& dataLayer, const TAGArguments& arguments) {
    if (checkBooleanProperty(arguments, "ecommerce_use_data_layer"))
        return TAGReadDataLayer(dataLayer, "ecommerce", arguments.budget).value_or(Value());
    return TAGTypes::valueToObject(arguments["ecommerce_macro_data"])["ecommerce"];
}

AnalyticsHits hitsForTag(const TAGDataLayer& dataLayer, const TAGArguments& arguments) {
    const Dictionary fields = dzFieldsWithAnalyticsFields(arguments["analytics_fields"]);
    try {
        // The first flag that is set decides: with both "enable_ecommerce" and
        // "track_transaction", one enhanced hit is built and no transaction.
        if (checkBooleanProperty(arguments, "enable_ecommerce"))
            return {TAGEcommerce::enhancedHit(fields, ecommerceMapForTag(dataLayer, arguments))};
        if (checkBooleanProperty(arguments, "analytics_pass_through")) return {fields};
        if (checkBooleanProperty(arguments, "track_transaction")) return transactionHits(dataLayer, arguments, fields);
        TAGLog::warning("Ignoring unknown tag.");
    } catch (const NSException& exception) {
        // The complaint about a wrongly shaped list ends here; another exception goes on to the
        // caller, before a tracker has been made.
        if (exception.name() != TAGIllegalArgumentException) throw;
        TAGLog::error("Unable to send transaction: " + exception.reason());
    }
    return {};
}

}  // namespace

void TAGTravenorAnalytics(TAGDataLayer& dataLayer, const TAGArguments& arguments) {
    shared<DZWLoggerImpl>();
    const AnalyticsHits hits = hitsForTag(dataLayer, arguments);
    const auto tracker = DZW::sharedInstance().trackerWithTrackingId(analyticsTagTrackerName);
    // Has to come before the sending. It is set at each firing, to false when the tag lacks
    // "collect_adid".
    tracker->setAllowIDFACollection(checkBooleanProperty(arguments, "collect_adid"));
    for (const auto& hit : hits) tracker->send(hit);
    DZW::sharedInstance().removeTrackerByName(tracker->name());
}

}  // namespace dulm
