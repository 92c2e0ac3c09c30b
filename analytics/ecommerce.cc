/*
 * Turns the short field names of products and promotions into the numbered names of a hit. Each
 * build method first makes a prefix from the index, or from list and index, and then copies its
 * fields under that prefix. The objects themselves stay unchanged, so one product can be built
 * under several numbers.
 */
#include "analytics/ecommerce.h"

#include "analytics/string_util.h"
#include "platform/base/format.h"

namespace dulm {

// The suffix loses its leading "&" because the prefix already has one: "&pr", 1 and "&cd3" give
// "&pr1cd3".
static std::string numberedField(const std::string& prefix, uint64_t index, std::string_view suffix) {
    return format("%@%llu%@", prefix, index, DZWStringUtil::stripLeadingAmpersand(suffix));
}

std::string DZWEcommerceFields::productFieldForIndex(uint64_t index, std::string_view suffix) {
    return numberedField("&pr", index, suffix);
}
std::string DZWEcommerceFields::impressionListForIndex(uint64_t index) { return numberedField("&il", index, ""); }
std::string DZWEcommerceFields::promotionForIndex(uint64_t index, std::string_view suffix) {
    return numberedField("&promo", index, suffix);
}
std::string DZWEcommerceFields::productImpressionForList(const std::string& list, uint64_t index, std::string_view suffix) {
    return numberedField(list + "pi", index, suffix);
}

static Dictionary fieldsUnder(const std::string& prefix, const Dictionary& fields) {
    Dictionary named;
    for (const auto& [suffix, value] : fields) named[prefix + DZWStringUtil::stripLeadingAmpersand(suffix)] = value;
    return named;
}

Dictionary DZWEcommerceProduct::buildWithIndex(uint64_t index) const {
    return fieldsUnder(DZWEcommerceFields::productFieldForIndex(index), parameters_);
}

// Field "nm" of the second product in list 1 goes from "&il1" through "&il1pi2" to "&il1pi2nm".
Dictionary DZWEcommerceProduct::buildWithListIndex(uint64_t listIndex, uint64_t index) const {
    const std::string list = DZWEcommerceFields::impressionListForIndex(listIndex);
    return fieldsUnder(DZWEcommerceFields::productImpressionForList(list, index, ""), parameters_);
}

Dictionary DZWEcommercePromotion::buildWithIndex(uint64_t index) const {
    return fieldsUnder(DZWEcommerceFields::promotionForIndex(index, ""), parameters_);
}

}  // namespace dulm
