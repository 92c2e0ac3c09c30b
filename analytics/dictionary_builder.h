#pragma once
#include "analytics/ecommerce.h"

namespace dulm {

/// Fills the parameters of one hit. A value, for one thread at a time; it sends nothing itself:
///
///     tracker->send(DZWDictionaryBuilder::createEventWithCategory("Settings", "Cookies Cleared", {}, {}).build());
class DZWDictionaryBuilder {
public:
    using Builder = DZWDictionaryBuilder;
    static Builder createAppView();
    static Builder createScreenView();
    static Builder createEventWithCategory(const DZWText& category, const DZWText& action, const DZWText& label, const DZWNumber& value);
    static Builder createExceptionWithDescription(const DZWText& description, const DZWNumber& fatal);
    static Builder createItemWithTransactionId(const DZWText& transactionId, const DZWText& name, const DZWText& sku,
                                               const DZWText& category, const DZWNumber& price, const DZWNumber& quantity,
                                               const DZWText& currencyCode);
    static Builder createSocialWithNetwork(const DZWText& network, const DZWText& action, const DZWText& target);
    static Builder createTimingWithCategory(const DZWText& category, const DZWNumber& milliseconds, const DZWText& name,
                                            const DZWText& label);
    static Builder createTransactionWithId(const DZWText& transactionId, const DZWText& affiliation, const DZWNumber& revenue,
                                           const DZWNumber& tax, const DZWNumber& shipping, const DZWText& currencyCode);
    static Builder dzw_exceptionWithDescription(const DZWText& description, const DZWNumber& fatal);  // leaves no usage mark

    Builder& set(const DZWText& value, const std::string& key);  // the value first
    Builder& setAll(const Dictionary& parameters);               // texts and nulls; anything else is skipped
    DZWText get(const std::string& key) const;
    /// Replaces all campaign parameters by those in the URL's query, or in a query alone.
    Builder& setCampaignParametersFromUrl(const std::string& url);

    Builder& setProductAction(DZWEcommerceProductAction action);
    Builder& addProduct(DZWEcommerceProduct product);
    Builder& addPromotion(DZWEcommercePromotion promotion);
    /// A list keeps the source of its first impression.
    Builder& addProductImpression(DZWEcommerceProduct product, const DZWText& impressionList, const DZWText& impressionSource);

    Dictionary build() const;

private:
    struct ImpressionList {
        std::string name, source;
        std::vector<DZWEcommerceProduct> products;
    };
    static Builder ofType(const char* hitType, Dictionary parameters);

    Dictionary parameters_;
    std::vector<ImpressionList> impressionLists_;
    std::vector<DZWEcommerceProduct> products_;
    std::vector<DZWEcommercePromotion> promotions_;
    DZWEcommerceProductAction productAction_;
};

}  // namespace dulm
