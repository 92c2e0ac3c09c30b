/*
 * Translates an e-commerce map into the parameters of a single hit, leaving their numbering to the
 * analytics library's builder. enhancedHit puts the caller's fields in first, then impressions,
 * promotions and a product action. The order matters, because the fields' currency has precedence
 * and clicked promotions shut out the action. Lists are checked before their members are read, and
 * a badly shaped one raises an exception that abandons the whole hit.
 */
#include "tag_manager/functions/ecommerce.h"

#include "analytics/dictionary_builder.h"
#include "platform/base/text.h"
#include "platform/text/regular_expression.h"
#include "tag_manager/base/encodings.h"
#include "tag_manager/base/types.h"

namespace dulm::TAGEcommerce {

// The order is the precedence: addProductAction takes the first of these that the map has. The
// names serve both as keys of the map and as the action that is sent.
constexpr const char* productActions[] = {"detail", "checkout", "checkout_option", "click", "add", "remove", "purchase", "refund"};

static DZWText descriptionOf(const Value& object) { return object.isNull() ? DZWText() : object.description(); }

// Numbers pass as they are and texts are parsed, so "2.5" and 2.5 count the same; null or another
// type gives nothing.
static DZWNumber NSNumberFromObject(const Value& object) {
    if (const auto* number = object.getIf<Number>()) return *number;
    const auto* text = object.getIf<std::string>();
    return text ? TAGTypes::numberWithString(*text) : std::nullopt;
}

Array getArrayOfDictionariesFromObject(const Value& object) {
    if (object.isNull()) return {};
    const auto* list = object.getIf<Array>();
    if (!list) throw NSException(TAGIllegalArgumentException, "Expected dictionary entry to be of type NSArray");
    // The whole list is checked before it is returned, so callers may read the members as
    // dictionaries without asking again.
    for (const auto& member : *list) {
        if (!member.getIf<Dictionary>())
            throw NSException(TAGIllegalArgumentException, "Each element of the array should be of type NSDictionary");
    }
    return *list;
}

static std::optional<uint64_t> indexInKey(const NSRegularExpression& pattern, const std::string& key) {
    const auto match = pattern.firstMatchInString(key);
    if (!match) return std::nullopt;
    // Group 1 holds the digits: "dimension12" gives 12.
    return integerFromText(match->ranges[1].in(key));
}

static DZWEcommerceProduct productFromDataLayerDictionary(const Value& map) {
    static const NSRegularExpression productDimensionRegex(R"(dimension(\d+))"), productMetricRegex(R"(metric(\d+))");
    DZWEcommerceProduct product;
    product.setId(descriptionOf(map["id"]));
    product.setName(descriptionOf(map["name"]));
    product.setBrand(descriptionOf(map["brand"]));
    product.setCategory(descriptionOf(map["category"]));
    product.setVariant(descriptionOf(map["variant"]));
    product.setCouponCode(descriptionOf(map["coupon"]));
    product.setPosition(NSNumberFromObject(map["position"]));
    product.setPrice(NSNumberFromObject(map["price"]));
    product.setQuantity(NSNumberFromObject(map["quantity"]));
    // The dereference needs the map to be a dictionary, which getArrayOfDictionariesFromObject has
    // ensured for products and impressions alike.
    for (const auto& [key, value] : *map.getIf<Dictionary>()) {
        if (const auto dimension = indexInKey(productDimensionRegex, key))
            product.setCustomDimension(*dimension, descriptionOf(value));
        else if (const auto metric = indexInKey(productMetricRegex, key))
            product.setCustomMetric(*metric, NSNumberFromObject(value));
    }
    return product;
}

static DZWEcommercePromotion promotionFromDataLayerDictionary(const Value& map) {
    DZWEcommercePromotion promotion;
    promotion.setId(descriptionOf(map["id"]));
    promotion.setName(descriptionOf(map["name"]));
    promotion.setCreative(descriptionOf(map["creative"]));
    // A text here, unlike the numeric position of a product.
    promotion.setPosition(descriptionOf(map["position"]));
    return promotion;
}

static DZWEcommerceProductAction actionDataFromDataLayerDictionary(const Value& map) {
    DZWEcommerceProductAction action;
    action.setTransactionId(descriptionOf(map["id"]));
    action.setAffiliation(descriptionOf(map["affiliation"]));
    action.setCouponCode(descriptionOf(map["coupon"]));
    action.setProductActionList(descriptionOf(map["list"]));
    action.setCheckoutOption(descriptionOf(map["option"]));
    action.setRevenue(NSNumberFromObject(map["revenue"]));
    action.setTax(NSNumberFromObject(map["tax"]));
    action.setShipping(NSNumberFromObject(map["shipping"]));
    action.setCheckoutStep(NSNumberFromObject(map["step"]));
    return action;
}

/// Whether they were clicked on: such a hit can't have a product action too.
static bool addPromotions(DZWDictionaryBuilder& builder, const Value& ecommerce) {
    const bool clicked = !ecommerce["promoClick"].isNull();
    // With a "promoClick" in the map, "promoView" isn't looked at, even if the click's list is
    // empty. Such an empty list still lets the product action in, as the answer is then false.
    const Array promotions = getArrayOfDictionariesFromObject(ecommerce[clicked ? "promoClick" : "promoView"]["promotions"]);
    if (promotions.empty()) return false;
    for (const auto& promotion : promotions) builder.addPromotion(promotionFromDataLayerDictionary(promotion));
    builder.set(clicked ? "click" : "view", "&promoa");
    return clicked;
}

static void addProductAction(DZWDictionaryBuilder& builder, const Value& ecommerce) {
    for (const char* name : productActions) {
        const Value& action = ecommerce[name];
        if (action.isNull()) continue;
        for (const auto& product : getArrayOfDictionariesFromObject(action["products"]))
            builder.addProduct(productFromDataLayerDictionary(product));
        builder.setProductAction(actionDataFromDataLayerDictionary(action["actionField"]).setAction(name));
        // Stops at the first action: with "purchase" and "detail" in the map, "detail" is sent and
        // the products of the purchase are left out.
        return;
    }
}

Dictionary enhancedHit(const Dictionary& fields, const Value& ecommerce) {
    DZWDictionaryBuilder builder;
    builder.setAll(fields);
    // A "&cu" among the fields wins over the map's currencyCode. When both are missing, an unset
    // text goes in and the erase below removes it.
    if (!builder.get("&cu")) builder.set(descriptionOf(ecommerce["currencyCode"]), "&cu");
    // An impression is a product plus where it was seen: one with id 4 and list "Top" arrives as
    // "il1pi1id" 4 and "il1nm" Top.
    for (const auto& seen : getArrayOfDictionariesFromObject(ecommerce["impressions"]))
        builder.addProductImpression(productFromDataLayerDictionary(seen), descriptionOf(seen["list"]), descriptionOf(seen["source"]));
    if (!addPromotions(builder, ecommerce)) addProductAction(builder, ecommerce);

    Dictionary hit = builder.build();
    std::erase_if(hit, [](const auto& parameter) { return parameter.second.isNull(); });  // what the map lacks stays unset
    return hit;
}

}  // namespace dulm::TAGEcommerce
