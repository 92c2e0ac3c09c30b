/*
 * Collects the fields of one hit and flattens them into a dictionary. A create function sets the
 * hit type and the first fields; set, setAll and the campaign call then write into the same
 * dictionary, where a later value replaces an earlier one. Products, promotions and impression
 * lists are kept apart until build, which numbers them by position. The create functions and the
 * calls that read or write single fields also record their use through trackAction.
 */
#include "analytics/dictionary_builder.h"

#include "analytics/log.h"
#include "analytics/string_util.h"
#include "analytics/usage_tracker.h"

namespace dulm {

using DZWUsageTracker::trackAction;
using DZWUtil::valueForNumber;

/// The name in a link, and the name in a hit.
constexpr std::pair<const char*, const char*> campaignParameters[] = {
    {"qclid", kDZWSearchClickId},       {"sclid", kDZWDisplayClickId},
    {"qmob_t", kDZWMobileClickId},      {"utm_source", kDZWCampaignSource},
    {"utm_medium", kDZWCampaignMedium}, {"utm_campaign", kDZWCampaignName},
    {"utm_term", kDZWCampaignKeyword},  {"utm_content", kDZWCampaignContent},
    {"utm_id", kDZWCampaignId},         {"aclid", kDZWCampaignAdNetworkClickId},
    {"anid", kDZWCampaignAdNetworkId},
};

// Serves the warning in setAll, which lets text and null through beforehand, so Object stands for
// whatever else is left.
static const char* typeNameOfParameter(const Value& value) {
    if (value.getIf<Number>()) return "Number";
    if (value.getIf<Array>()) return "Array";
    if (value.getIf<Dictionary>()) return "Dictionary";
    if (value.getIf<Date>()) return "Date";
    return value.getIf<Data>() ? "Data" : "Object";
}

// The type is written last, so it wins over an entry of the same name in the parameters.
DZWDictionaryBuilder DZWDictionaryBuilder::ofType(const char* hitType, Dictionary parameters) {
    Builder builder;
    builder.parameters_ = std::move(parameters);
    builder.parameters_[kDZWHitType] = hitType;
    return builder;
}

// Gives the same screen view hit as createScreenView; the recorded usage is what differs.
DZWDictionaryBuilder DZWDictionaryBuilder::createAppView() {
    trackAction(DZWUsage::CreateAppView);
    return ofType(kDZWScreenView, {});
}

DZWDictionaryBuilder DZWDictionaryBuilder::createScreenView() {
    trackAction(DZWUsage::CreateScreenView);
    return ofType(kDZWScreenView, {});
}

DZWDictionaryBuilder DZWDictionaryBuilder::createEventWithCategory(const DZWText& category, const DZWText& action, const DZWText& label,
                                                                   const DZWNumber& value) {
    trackAction(DZWUsage::CreateEvent);
    return ofType(
        kDZWEvent,
        {{kDZWEventCategory, category}, {kDZWEventAction, action}, {kDZWEventLabel, label}, {kDZWEventValue, valueForNumber(value)}});
}

// Records the usage and hands over. The variant below builds the same hit without recording, so a
// direct call to it isn't counted as a use of this one.
DZWDictionaryBuilder DZWDictionaryBuilder::createExceptionWithDescription(const DZWText& description, const DZWNumber& fatal) {
    trackAction(DZWUsage::CreateException);
    return dzw_exceptionWithDescription(description, fatal);
}

DZWDictionaryBuilder DZWDictionaryBuilder::dzw_exceptionWithDescription(const DZWText& description, const DZWNumber& fatal) {
    return ofType(kDZWException, {{kDZWExDescription, description}, {kDZWExFatal, valueForNumber(fatal)}});
}

DZWDictionaryBuilder DZWDictionaryBuilder::createItemWithTransactionId(const DZWText& transactionId, const DZWText& name,
                                                                       const DZWText& sku, const DZWText& category, const DZWNumber& price,
                                                                       const DZWNumber& quantity, const DZWText& currencyCode) {
    trackAction(DZWUsage::CreateItem);
    // Transaction id and currency code go under the same fields as in createTransactionWithId, so
    // an item and its transaction carry matching values when given the same ones.
    return ofType(kDZWItem, {{kDZWTransactionId, transactionId},
                             {kDZWItemName, name},
                             {kDZWItemSku, sku},
                             {kDZWItemCategory, category},
                             {kDZWItemPrice, valueForNumber(price)},
                             {kDZWItemQuantity, valueForNumber(quantity)},
                             {kDZWCurrencyCode, currencyCode}});
}

DZWDictionaryBuilder DZWDictionaryBuilder::createSocialWithNetwork(const DZWText& network, const DZWText& action, const DZWText& target) {
    trackAction(DZWUsage::CreateSocial);
    return ofType(kDZWSocial, {{kDZWSocialNetwork, network}, {kDZWSocialAction, action}, {kDZWSocialTarget, target}});
}

// The duration comes before the name in the arguments. It is taken to be in milliseconds already;
// no unit is converted here.
DZWDictionaryBuilder DZWDictionaryBuilder::createTimingWithCategory(const DZWText& category, const DZWNumber& milliseconds,
                                                                    const DZWText& name, const DZWText& label) {
    trackAction(DZWUsage::CreateTiming);
    return ofType(
        kDZWTiming,
        {{kDZWTimingCategory, category}, {kDZWTimingValue, valueForNumber(milliseconds)}, {kDZWTimingVar, name}, {kDZWTimingLabel, label}});
}

DZWDictionaryBuilder DZWDictionaryBuilder::createTransactionWithId(const DZWText& transactionId, const DZWText& affiliation,
                                                                   const DZWNumber& revenue, const DZWNumber& tax,
                                                                   const DZWNumber& shipping, const DZWText& currencyCode) {
    trackAction(DZWUsage::CreateTransaction);
    return ofType(kDZWTransaction, {{kDZWTransactionId, transactionId},
                                    {kDZWTransactionAffiliation, affiliation},
                                    {kDZWTransactionRevenue, valueForNumber(revenue)},
                                    {kDZWTransactionTax, valueForNumber(tax)},
                                    {kDZWTransactionShipping, valueForNumber(shipping)},
                                    {kDZWCurrencyCode, currencyCode}});
}

DZWDictionaryBuilder& DZWDictionaryBuilder::set(const DZWText& value, const std::string& key) {
    trackAction(DZWUsage::BuilderSet);
    // Passing no text doesn't erase the key: the entry stays, with a null value that replaces the
    // earlier one.
    parameters_[key] = value;
    return *this;
}

DZWDictionaryBuilder& DZWDictionaryBuilder::setAll(const Dictionary& parameters) {
    trackAction(DZWUsage::BuilderSetAll);
    // One unsuitable value doesn't stop the rest: from {"a": "x", "b": 5}, a is set and b is
    // skipped with a warning that names Number. Null is accepted, as in set.
    for (const auto& [key, value] : parameters)
        if (value.isNull() || value.getIf<std::string>())
            parameters_[key] = value;
        else
            dzw::warning("Unexpected value type: %@", typeNameOfParameter(value));
    return *this;
}

// Sees just the fields set directly; products, promotions and impressions have none until build.
// find is used because the lookup must not add an entry for an absent key.
DZWText DZWDictionaryBuilder::get(const std::string& key) const {
    trackAction(DZWUsage::BuilderGet);
    const auto found = parameters_.find(key);
    return found == parameters_.end() ? std::nullopt : DZWUtil::textOf(found->second);
}

DZWDictionaryBuilder& DZWDictionaryBuilder::setCampaignParametersFromUrl(const std::string& url) {
    trackAction(DZWUsage::SetCampaignParameters);
    const std::string query = DZWStringUtil::urlParams(url);
    // When no query part is found, the whole text is decoded as one, so a bare utm_source=news can
    // be passed as well as a full link.
    const Value inLink = DZWStringUtil::decodeParametersFromQuery(query.empty() ? url : query);
    // Every name in the table is assigned, also those the link lacks, so nothing of an earlier
    // campaign is left mixed with the new one.
    for (const auto& [nameInLink, nameInHit] : campaignParameters) parameters_[nameInHit] = inLink[nameInLink];
    return *this;
}

// A hit has one action, so a second call replaces the first, whereas products and promotions add
// up.
DZWDictionaryBuilder& DZWDictionaryBuilder::setProductAction(DZWEcommerceProductAction action) {
    productAction_ = std::move(action);
    return *this;
}

// The order of calls matters: the place in this vector becomes the product's index in build.
DZWDictionaryBuilder& DZWDictionaryBuilder::addProduct(DZWEcommerceProduct product) {
    products_.push_back(std::move(product));
    return *this;
}

DZWDictionaryBuilder& DZWDictionaryBuilder::addPromotion(DZWEcommercePromotion promotion) {
    promotions_.push_back(std::move(promotion));
    return *this;
}

DZWDictionaryBuilder& DZWDictionaryBuilder::addProductImpression(DZWEcommerceProduct product, const DZWText& impressionList,
                                                                 const DZWText& impressionSource) {
    // Impressions without a list name share one list, whose name is empty.
    const std::string name = impressionList.value_or("");
    auto list = std::find_if(impressionLists_.begin(), impressionLists_.end(), [&](auto& one) { return one.name == name; });
    // The source is taken when the list is first seen; a different one passed later for the same
    // name is ignored. The iterator is assigned anew because inserting into the vector invalidates
    // the old one.
    if (list == impressionLists_.end()) list = impressionLists_.insert(list, {name, impressionSource.value_or(""), {}});
    list->products.push_back(std::move(product));
    return *this;
}

// Works on a copy of the fields and leaves the builder unchanged, so it can be extended and built
// again.
Dictionary DZWDictionaryBuilder::build() const {
    Dictionary hit = parameters_;
    DZWUtil::layOver(hit, productAction_.build());
    // Indexes in a hit start at 1, so products_[0] is built with index 1; promotions are counted
    // separately in the same way.
    for (size_t i = 0; i < products_.size(); ++i) DZWUtil::layOver(hit, products_[i].buildWithIndex(i + 1));
    for (size_t i = 0; i < promotions_.size(); ++i) DZWUtil::layOver(hit, promotions_[i].buildWithIndex(i + 1));
    uint64_t listIndex = 0;
    for (const auto& list : impressionLists_) {
        // The number is raised before use, so the first list is 1. Products start again at 1 in
        // each list: the third product of the second list is built with 2 and 3.
        const std::string prefix = DZWEcommerceFields::impressionListForIndex(++listIndex);
        hit[prefix + "nm"] = list.name;
        // The name is written even when it is empty, the source just when there is one.
        if (!list.source.empty()) hit[prefix + "ls"] = list.source;
        for (size_t i = 0; i < list.products.size(); ++i) DZWUtil::layOver(hit, list.products[i].buildWithListIndex(listIndex, i + 1));
    }
    return hit;
}

}  // namespace dulm
