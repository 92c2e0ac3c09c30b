/*
 * Gives the parameter names and fixed values of a hit one place, so that the code that fills a hit
 * and the code that reads it use the same text. Most are plain constants; the functions at the end
 * append an index to a short prefix. A hit is a dictionary with these names as keys, so two
 * constants with the same text would overwrite each other.
 */
#pragma once
#include <cstdint>
#include <string>

namespace dulm {

// The names of a hit's parameters. Those without "&" stay with the stored hit and are never sent.
inline constexpr const char* kDZWHitType = "&t";
// Compare names as whole texts, never by their beginnings: "&a", "&an" and "&aid" are different
// parameters, and so are "&ti" and "&tid".
inline constexpr const char* kDZWProtocolVersion = "&v";
// DZW::trackerWithName sets this on each new tracker before it hands the tracker out.
inline constexpr const char* kDZWTrackingId = "&tid";
inline constexpr const char* kDZWClientId = "&cid";
inline constexpr const char* kDZWDataSource = "&ds";
inline constexpr const char* kDZWLibraryVersion = "&_v";
inline constexpr const char* kDZWAnonymizeIp = "&aip";
inline constexpr const char* kDZWSessionControl = "&sc";
inline constexpr const char* kDZWDeviceModelVersion = "&dm";
inline constexpr const char* kDZWScreenResolution = "&sr";
inline constexpr const char* kDZWLanguage = "&ul";
inline constexpr const char* kDZWNonInteraction = "&ni";
// Without a number this is the screen name; with one, as in "&cd1", it is a custom dimension.
inline constexpr const char* kDZWScreenName = "&cd";
inline constexpr const char* kDZWRixpoId = "&a";
inline constexpr const char* kDZWAppName = "&an";
inline constexpr const char* kDZWAppVersion = "&av";
inline constexpr const char* kDZWAppId = "&aid";
inline constexpr const char* kDZWAppInstallerId = "&aiid";
inline constexpr const char* kDZWUserId = "&uid";
inline constexpr const char* kDZWSampleRate = "&sf";
inline constexpr const char* kDZWIdfa = "&idfa";
inline constexpr const char* kDZWAdTargetingEnabled = "&ate";
inline constexpr const char* kDZWIdfaChangeCount = "&_crc";
inline constexpr const char* kDZWHitNumber = "&_s";
inline constexpr const char* kDZWUsage = "&_u";
inline constexpr const char* kDZWHitTime = "&ht";
// A product's quantity also has the key "qt", but is sent with its prefix, as "&pr1qt".
inline constexpr const char* kDZWQueueTime = "&qt";
inline constexpr const char* kDZWCacheBuster = "&z";
inline constexpr const char* kDZWUseSecure = "useSecure";  // "0": over plain HTTP
// Names kept with stored hits outlast the run that wrote them. After a change of the text, hits
// already on the disk would still carry the old one.
inline constexpr const char* kDZWStoredVersion = "dzwVersion";
inline constexpr const char* kDZWTimestamp = "timestamp";  // a Date, for a hit that is not of now

// Events, social actions, timings, exceptions
inline constexpr const char* kDZWEventCategory = "&ec";
inline constexpr const char* kDZWEventAction = "&ea";
inline constexpr const char* kDZWEventLabel = "&el";
inline constexpr const char* kDZWEventValue = "&ev";
inline constexpr const char* kDZWSocialNetwork = "&sn";
inline constexpr const char* kDZWSocialAction = "&sa";
inline constexpr const char* kDZWSocialTarget = "&st";
inline constexpr const char* kDZWTimingCategory = "&utc";
inline constexpr const char* kDZWTimingVar = "&utv";
inline constexpr const char* kDZWTimingValue = "&utt";
inline constexpr const char* kDZWTimingLabel = "&utl";
inline constexpr const char* kDZWExDescription = "&exd";
inline constexpr const char* kDZWExFatal = "&exf";

// Shopping
inline constexpr const char* kDZWTransactionId = "&ti";
// Names from here on are also written by DZWEcommerceProductAction. A dictionary holds one value
// for each, so a hit cannot carry one revenue of its own and another from its product action.
inline constexpr const char* kDZWTransactionAffiliation = "&ta";
inline constexpr const char* kDZWTransactionRevenue = "&tr";
inline constexpr const char* kDZWTransactionShipping = "&ts";
inline constexpr const char* kDZWTransactionTax = "&tt";
// For the whole transaction; a single product's coupon goes under its own number, as "&pr1cc".
inline constexpr const char* kDZWTransactionCouponCode = "&tcc";
inline constexpr const char* kDZWCurrencyCode = "&cu";
inline constexpr const char* kDZWItemPrice = "&ip";
inline constexpr const char* kDZWItemQuantity = "&iq";
inline constexpr const char* kDZWItemSku = "&ic";
inline constexpr const char* kDZWItemName = "&in";
inline constexpr const char* kDZWItemCategory = "&iv";
inline constexpr const char* kDZWProductAction = "&pa";
inline constexpr const char* kDZWCheckoutStep = "&cos";
inline constexpr const char* kDZWCheckoutOption = "&col";
inline constexpr const char* kDZWProductActionList = "&pal";
inline constexpr const char* kDZWProductListSource = "&pls";
// Belongs to the hit and not to a single promotion, so DZWEcommercePromotion has no setter for it.
// The letter after "&promo" keeps it apart from numbered fields such as "&promo1id".
inline constexpr const char* kDZWPromotionAction = "&promoa";

// Campaigns
inline constexpr const char* kDZWCampaignSource = "&cs";
// Shares its beginning with the custom metrics, which add a number: "&cm" is the medium, "&cm1" a
// metric.
inline constexpr const char* kDZWCampaignMedium = "&cm";
inline constexpr const char* kDZWCampaignName = "&cn";
inline constexpr const char* kDZWCampaignKeyword = "&ck";
inline constexpr const char* kDZWCampaignContent = "&cc";
// One letter short of the client id, "&cid".
inline constexpr const char* kDZWCampaignId = "&ci";
inline constexpr const char* kDZWCampaignAdNetworkClickId = "&aclid";
inline constexpr const char* kDZWCampaignAdNetworkId = "&anid";
inline constexpr const char* kDZWSearchClickId = "&qclid";
inline constexpr const char* kDZWDisplayClickId = "&sclid";
inline constexpr const char* kDZWMobileClickId = "&qmob_t";

// What kDZWPromotionAction may be
inline constexpr const char* kDZWPromotionView = "view";
inline constexpr const char* kDZWPromotionClick = "click";

// What kDZWHitType may be
inline constexpr const char* kDZWAppView = "appview";
// A hit type of its own beside "appview", and DZWDictionaryBuilder has a separate function for
// each; code that looks for screen hits by type has to expect both texts.
inline constexpr const char* kDZWScreenView = "screenview";
inline constexpr const char* kDZWEvent = "event";
inline constexpr const char* kDZWSocial = "social";
inline constexpr const char* kDZWTransaction = "transaction";
inline constexpr const char* kDZWItem = "item";
inline constexpr const char* kDZWException = "exception";
inline constexpr const char* kDZWTiming = "timing";
inline constexpr const char* kDZWData = "data";

/// The names that carry a number.
namespace DZWFields {
// The index is not checked, so 0 gives "&cd0". The number must not be left out, as the bare prefix
// is the screen name.
inline std::string customDimensionForIndex(uint64_t index) { return "&cd" + std::to_string(index); }
inline std::string customMetricForIndex(uint64_t index) { return "&cm" + std::to_string(index); }
// Index 2 gives "&cg2"; unlike the two prefixes above, "&cg" alone is not among the names listed
// here.
inline std::string contentGroupForIndex(uint64_t index) { return "&cg" + std::to_string(index); }
}  // namespace DZWFields

}  // namespace dulm
