/*
 * Fires the analytics tag against a simulated collection service and looks at the parameters that
 * arrive there. The fixture turns plain objects into tag arguments, dispatches, and hands back the
 * hits of that one firing. Three tests take one way of building hits each; the last is about the
 * order in which a dispatch sends.
 */
#include <gmock/gmock.h>

#include "analytics/dzw.h"
#include "simulator/services/analytics_service.h"
#include "tag_manager/functions/analytics_tag.h"
#include "tag_manager/testing/tag_world.h"

namespace dulm {

namespace {

using namespace testing;

struct AnalyticsTag : Test {
    TagWorld world;
    std::shared_ptr<TAGDataLayer> dataLayer = make<TAGDataLayer>();
    const Value yes = TAGBoolean::yes();
    const Dictionary event{{"&tid", "QA-1-1"}, {"&t", "event"}, {"&ec", "Shop"}, {"&ea", "Seen"}};

    /// What the collection service has of it.
    std::vector<services::Parameters> fire(const Dictionary& arguments) {
        // The arguments hold references to these parameters and this budget, so both must live
        // until the tag returns. A fresh budget keeps one firing from using up another's.
        TAGParameters parameters;
        for (const auto& [key, object] : arguments) parameters[key] = TAGTypes::objectToValue(object);
        TAGWorkBudget budget;
        TAGTravenorAnalytics(*dataLayer, {parameters, budget});
        EXPECT_FALSE(DZW::sharedInstance().defaultTracker());
        TAGManager::instance()->dispatch();
        world.run(5s);
        // Emptying the service's list keeps a later firing in the same test from seeing these hits
        // again.
        return std::exchange(world.services->get<services::AnalyticsService>()->hits, {});
    }
    std::vector<services::Parameters> fireEcommerce(const Dictionary& ecommerce) {
        return fire(
            {{"enable_ecommerce", yes}, {"analytics_fields", event}, {"ecommerce_macro_data", Dictionary{{"ecommerce", ecommerce}}}});
    }
    static auto has(const services::Parameters& some) { return IsSupersetOf(some); }
};

TEST_F(AnalyticsTag, PassesItsFieldsThrough) {
    Dictionary fields = event;
    fields["&aip"] = 1;
    EXPECT_THAT(fire({{"analytics_pass_through", yes}, {"analytics_fields", fields}}), ElementsAre(has({{"ea", "Seen"}, {"aip", "1"}})));
    fields["&aip"] = "False";
    EXPECT_THAT(fire({{"analytics_pass_through", yes}, {"analytics_fields", fields}}), ElementsAre(Not(Contains(Key("aip")))));
    // The text "true" is no boolean, so no flag counts as set and the tag ends at its warning.
    EXPECT_THAT(fire({{"analytics_pass_through", "true"}, {"analytics_fields", fields}}), IsEmpty());
    EXPECT_EQ(world.log->count("warning: Ignoring unknown tag."), 1);
    EXPECT_EQ(DZW::sharedLogger()->logLevel(), DZWLogLevel::Verbose);
}

TEST_F(AnalyticsTag, SendsATransactionWithAllItsItemsOrNothing) {
    const Dictionary tag{{"track_transaction", yes}, {"account", "QA-2-2"}, {"analytics_fields", Dictionary{{"&tid", "QA-1-1"}}}};
    const Dictionary strap{{"name", "Strap"}, {"price", 9.5}, {"quantity", 2}};
    EXPECT_THAT(fire(tag), IsEmpty());
    dataLayer->push({{"transactionId", 17}, {"transactionTotal", 19}, {"transactionProducts", Array{strap}}});
    EXPECT_THAT(fire(tag), ElementsAre(has({{"t", "transaction"}, {"tid", "QA-2-2"}, {"ti", "17"}, {"tr", "19"}}),
                                       has({{"t", "item"}, {"tid", "QA-1-1"}, {"ti", "17"}, {"in", "Strap"}, {"ip", "9.5"}, {"iq", "2"}})));
    // An item without a name, a text instead of a list, and a member that isn't a map. The good
    // strap before a wrong member must not get through either.
    for (const Value& wrong : Array{Array{strap, Dictionary{{"sku", 1}}}, "text", Array{strap, 1}}) {
        dataLayer->push({{"transactionProducts", wrong}});
        EXPECT_THAT(fire(tag), IsEmpty());
    }
    // The nameless item logs "Unable to send transaction item hit", the other two "Unable to send
    // transaction: ", and the common beginning counts all three. The very first firing complained
    // of transactionId instead.
    EXPECT_EQ(world.log->count("error: Unable to send transaction"), 3);
}

TEST_F(AnalyticsTag, BuildsOneHitOfEnhancedEcommerce) {
    const Dictionary product{{"id", 4}, {"price", "2.5"}, {"dimension12", 7}, {"metric3", "2.5"}, {"list", "Top"}};
    // Serves as both purchase and detail below. Detail comes earlier in the list of actions, so
    // "pa" must say detail although a purchase is there too.
    const Dictionary action{{"products", Array{product}}, {"actionField", Dictionary{{"id", "T1"}, {"revenue", 5}}}};
    const Dictionary promotions{{"promotions", Array{Dictionary{{"name", "Spring"}}}}};

    EXPECT_THAT(fireEcommerce({{"currencyCode", "EUR"},
                               {"impressions", Array{product}},
                               {"promoView", promotions},
                               {"purchase", action},
                               {"detail", action}}),
                ElementsAre(has({{"cu", "EUR"},
                                 {"il1nm", "Top"},
                                 {"il1pi1id", "4"},
                                 {"promoa", "view"},
                                 {"promo1nm", "Spring"},
                                 {"pa", "detail"},
                                 {"ti", "T1"},
                                 {"tr", "5"},
                                 {"pr1pr", "2.5"},
                                 {"pr1cd12", "7"},
                                 {"pr1cm3", "2.5"}})));
    // The clicked promotion keeps the purchase out of the hit, hence no "pa".
    EXPECT_THAT(fireEcommerce({{"promoClick", promotions}, {"purchase", action}}),
                ElementsAre(AllOf(has({{"promoa", "click"}}), Not(Contains(Key("pa"))))));
    EXPECT_THAT(fireEcommerce({{"impressions", "no list"}}), IsEmpty());
}

TEST_F(AnalyticsTag, ADispatchWithAHandlerSendsAnalyticsFirstAndThenPixels) {
    const auto manager = TAGManager::instance();
    manager->setDispatchInterval(0s);
    DZW::sharedInstance().trackerWithTrackingId("QA-1-1")->send(event);
    TAGDispatcher::instance().sendHitToUrl(world.pixelUrl());
    std::vector<std::string> seen;
    for (int i = 0; i < 3; ++i) {
        // The wait before each dispatch gives the previous one time to finish; the run after the
        // loop does so for the last.
        world.run(5s);
        manager->dispatchWithCompletionHandler([&](TAGDispatchResult result) { seen.push_back(format("%d %@", result, world.pixels())); });
    }
    world.run(5s);
    // Result and pixels at each completion: no pixel yet after the first dispatch, one after the
    // second, and no further one after the third, whose result differs as well.
    EXPECT_THAT(seen, ElementsAre("1 ()", "1 ({})", "0 ({})"));
}

}  // namespace

}  // namespace dulm
