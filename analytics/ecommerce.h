/*
 * Collects the shopping fields of a hit through setters that can be chained. The shared base keeps
 * them in one dictionary, and a later call with the same key replaces the earlier value. Products
 * and promotions store short keys, which get their numbered prefix only when they are built, so
 * they need not know their place in the hit. The product action stores complete parameter names,
 * and its dictionary is handed out as it is.
 */
#pragma once
#include "analytics/fields.h"
#include "analytics/util.h"

namespace dulm {

// What a hit can say about shopping. All are values: fill one, then hand it to a DZWDictionaryBuilder.

/// The numbered names under which their fields are sent. Counting begins at 1.
namespace DZWEcommerceFields {
// The empty default gives the bare prefix, such as "&pr2", to which a product's fields are then
// added one by one.
std::string productFieldForIndex(uint64_t index, std::string_view suffix = "");                          // "&pr2nm"
std::string impressionListForIndex(uint64_t index);                                                      // "&il1"
std::string productImpressionForList(const std::string& list, uint64_t index, std::string_view suffix);  // "&il1pi3pr"
std::string promotionForIndex(uint64_t index, std::string_view suffix);                                  // "&promo1cr"
}  // namespace DZWEcommerceFields

/// Fields whose setters can be chained.
template <class Self>
class DZWEcommerceObject {
public:
    // Both setters pass the value through DZWUtil first, so that texts and numbers end up as the
    // one Value type that the dictionary holds.
    Self& setString(const DZWText& value, const std::string& key) { return set(DZWUtil::valueForString(value), key); }
    Self& setNumber(const DZWNumber& value, const std::string& key) { return set(DZWUtil::valueForNumber(value), key); }

protected:
    // Protected, because the derived classes read it in their build methods.
    Dictionary parameters_;

private:
    Self& set(Value value, const std::string& key) {
        parameters_[key] = std::move(value);
        // Valid only while each class names itself as Self. It is what lets a chain go on with the
        // derived class's own setters after a call to the base.
        return static_cast<Self&>(*this);
    }
};

// One product, either as part of a product action or as an impression in a list. The same keys
// serve both; only the prefix differs, "&pr1nm" against "&il1pi1nm".
class DZWEcommerceProduct : public DZWEcommerceObject<DZWEcommerceProduct> {
public:
    auto& setId(const DZWText& id) { return setString(id, "id"); }
    auto& setName(const DZWText& name) { return setString(name, "nm"); }
    auto& setBrand(const DZWText& brand) { return setString(brand, "br"); }
    auto& setCategory(const DZWText& category) { return setString(category, "ca"); }
    auto& setVariant(const DZWText& variant) { return setString(variant, "va"); }
    // The key matches the campaign parameter "&cc" only until it is built, when it becomes
    // "&pr1cc" for the first product.
    auto& setCouponCode(const DZWText& code) { return setString(code, "cc"); }
    auto& setPrice(const DZWNumber& price) { return setNumber(price, "pr"); }
    auto& setQuantity(const DZWNumber& quantity) { return setNumber(quantity, "qt"); }
    auto& setPosition(const DZWNumber& position) { return setNumber(position, "ps"); }
    // The key comes with its own "&", as "&cd3" for index 3, and loses it when the prefix is
    // added: "&pr1cd3".
    auto& setCustomDimension(uint64_t index, const DZWText& value) { return setString(value, DZWFields::customDimensionForIndex(index)); }
    auto& setCustomMetric(uint64_t index, const DZWNumber& value) { return setNumber(value, DZWFields::customMetricForIndex(index)); }

    Dictionary buildWithIndex(uint64_t index) const;
    Dictionary buildWithListIndex(uint64_t listIndex, uint64_t index) const;
};

class DZWEcommercePromotion : public DZWEcommerceObject<DZWEcommercePromotion> {
public:
    auto& setId(const DZWText& id) { return setString(id, "id"); }
    auto& setName(const DZWText& name) { return setString(name, "nm"); }
    auto& setCreative(const DZWText& creative) { return setString(creative, "cr"); }
    // A text here, unlike a product's position, which is a number.
    auto& setPosition(const DZWText& position) { return setString(position, "ps"); }

    Dictionary buildWithIndex(uint64_t index) const;
};

// The keys here already start with "&" and take no index, so a hit has room for one value of each,
// whatever the number of products.
class DZWEcommerceProductAction : public DZWEcommerceObject<DZWEcommerceProductAction> {
public:
    auto& setAction(const DZWText& action) { return setString(action, kDZWProductAction); }
    auto& setTransactionId(const DZWText& id) { return setString(id, kDZWTransactionId); }
    auto& setAffiliation(const DZWText& affiliation) { return setString(affiliation, kDZWTransactionAffiliation); }
    auto& setCouponCode(const DZWText& code) { return setString(code, kDZWTransactionCouponCode); }
    auto& setCheckoutOption(const DZWText& option) { return setString(option, kDZWCheckoutOption); }
    auto& setProductActionList(const DZWText& list) { return setString(list, kDZWProductActionList); }
    auto& setProductListSource(const DZWText& source) { return setString(source, kDZWProductListSource); }
    auto& setRevenue(const DZWNumber& revenue) { return setNumber(revenue, kDZWTransactionRevenue); }
    auto& setTax(const DZWNumber& tax) { return setNumber(tax, kDZWTransactionTax); }
    auto& setShipping(const DZWNumber& shipping) { return setNumber(shipping, kDZWTransactionShipping); }
    auto& setCheckoutStep(const DZWNumber& step) { return setNumber(step, kDZWCheckoutStep); }

    // A reference into this object: copy it if it has to outlive the object, as at the end of a
    // chain on a temporary.
    const Dictionary& build() const { return parameters_; }
};

}  // namespace dulm
