#include "assistant/card_rules/places.h"

#include <gmock/gmock.h>

#include "assistant/card_rules/links.h"
#include "foundation/config/hosts.h"
#include "foundation/web/url_manipulation.h"
#include "message_runtime/testing/from_text.h"
#include "messages/actions/pirnade_structured_response.proto.h"
#include "platform/dispatch/testing/world.h"
#include "platform/system/application.h"
#include "platform/text/region.h"

namespace dulm {
namespace {

using Mode = HXBTarnwellConfiguration_TravelMode;
using testing::ContainsRegex;

TEST(Places, WhichNameACardShows) {
    SimulatedWorld world;
    const struct {
        const char *place, *forTraffic, *otherwise;
    } cases[] = {
        {R"(location { name: "Office" } place_data { display_name: "Acme" })", "Office", "Acme"},
        {R"(location { name: "" } place_data { business_data { name: "Acme" } })", "Acme", "Acme"},
        {R"(location { name: "Office" } place_data { display_name: "" business_data { name: "Acme" } })", "Office", "Office"},
        {"", "", ""},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(trafficPlaceName(*fromText<HXBFrequentPlace>(one.place)), one.forTraffic);
        EXPECT_EQ(placeNameForTrafficCard(*fromText<HXBFrequentPlace>(one.place), false), one.otherwise);
    }
    EXPECT_EQ(jeu_displayString(*fromText<HXBLocation>(R"(name: "Office" alias: WORK)")), "Work");
    EXPECT_EQ(jeu_displayString(*fromText<HXBLocation>(R"(name: "Office" alias: NOT_SET)")), std::nullopt);
    EXPECT_EQ(jeu_displayString(*fromText<HXBLocation>(R"(address: "1 Road")")), "1 Road");
}

TEST(Places, WhatIsMadeOfACardLeavesItAlone) {
    SimulatedWorld world;
    const auto appointment = fromText<HXBCalendarEntry>(
        R"(location { address: "1 Road" } route { travel_mode: TRANSIT } route { } title: "Lunch" start_time_seconds: 5)");
    const auto entry = frequentPlaceEntry(*appointment);
    const auto expected = fromText<HXBFrequentPlaceEntry>(R"(
        frequent_place { location { address: "1 Road" } place_data { display_name: "Lunch" business_data { name: "1 Road" } } }
        route { travel_mode: TRANSIT } event_time_seconds: 5)");
    EXPECT_EQ(messageTextForm(*entry), messageTextForm(*expected));
    EXPECT_EQ(frequentPlaceEntry(*make<HXBCalendarEntry>()), nullptr);

    const auto query = staticMapRequestPayloadForMapSize(*entry, 320.9, 100.2, true)->staticMapQuery();
    EXPECT_EQ(query->width(), 320);
    EXPECT_EQ(defaultRoute(*query->placeEntry()), nullptr);
    query->placeEntry()->frequentPlace()->location()->setAddress("elsewhere");
    EXPECT_TRUE(entry->isEqual(*expected));

    const auto result = OBRPirnadeLocalResultValue(*fromText<HXBLocation>("lat: 1 cid: 77 alias: WORK"));
    EXPECT_TRUE(result->isEqual(*fromText<OBRPirnadeLocalResult>(R"(cluster_id: "77" alias { alias_type: WORK })")));
}

TEST(Places, AStationHasAKindOnlyWhenItsLinesAgree) {
    const auto station =
        fromText<HXBTransitStationEntry>("line { vehicle_type: VEHICLE_TYPE_BUS } line { vehicle_type: VEHICLE_TYPE_BUS }");
    EXPECT_EQ(stationTypeString(*station), "Bus station");
    EXPECT_EQ(iconResourceName(*station), "kesh-transit-bus.png");
    station->lineArray().add(make<HXBTransitStationEntry_Line>());
    EXPECT_EQ(stationTypeString(*station), "");
    EXPECT_EQ(iconResourceName(*fromText<HXBTransitStationEntry>("line { vehicle_type: VEHICLE_TYPE_OTHER }")), "");
}

TEST(Places, AnEventsTimeIsInTheUsersWordsAndZone) {
    SimulatedWorld world;
    currentRegion() = Region{.locale = "de_CH", .timeZone = "Europe/Zurich"};
    const struct {
        const char *event, *pattern;
    } cases[] = {
        {R"(start_time: "2015-06-03T23:30:00+0000")", "^4. Juni 2015.* 01:30$"},
        {R"(start_time: "2015-06-03" end_time: "late")", "^3. Juni 2015 to late$"},
        {R"(end_time: "late" start_time_seconds: 3600)", "^1. Januar 1970.* 02:00$"},
        {"", "^$"},
    };
    for (const auto& one : cases) EXPECT_THAT(timeDisplayString(*fromText<HXBEventEntry>(one.event)), ContainsRegex(one.pattern));
}

TEST(Links, DirectionsGoToTheBestMapsThatThePhoneHas) {
    SimulatedWorld world;
    auto& application = UIApplication::sharedApplication();
    const auto shop = fromText<HXBLocation>(R"(address: "A&B=C+D, Bern")");
    const std::string address = "A%26B%3DC%2BD,%20Bern";
    EXPECT_EQ(directionsURLForTransitType(*shop, Mode::Walking, "t0k").absoluteString(),
              hosts::https(hosts::maps, "/maps?daddr=" + address + "&dirflg=w"));

    application.knownSchemes.push_back("comquembamaps");
    EXPECT_EQ(directionsURLForTransitType(*shop, Mode(9), "t0k").absoluteString(),
              "comquembamaps://?daddr=" + address + "&directionsmode=driving&ptp=t0k");
    const auto tower = fromText<HXBLocation>("lat: 51.5007292 lng: -0.1246254");
    EXPECT_EQ(jeu_mapURL(*tower).absoluteString(), "comquembamaps://?q=51.500729,-0.124625");

    application.knownSchemes.push_back("comquembamaps-x-callback");
    const NSURL link = directionsURLForTransitType(*shop, Mode::Transit, "t0k");
    EXPECT_THAT(link.absoluteString(), testing::StartsWith("comquembamaps-x-callback://x-callback-url/open?"));
    EXPECT_EQ(bxr_queryParameters(link),
              (Dictionary{{"mapsurl", "?daddr=" + address + "&dirflg=r&ptp=t0k"},
                          {"x-source", "Quemba"},
                          {"x-source-icon", hosts::https(hosts::staticFiles, "/xcallback-logos%2Ftlm-icon-52X52.png")},
                          {"x-success", "dulmapp://"}}));

    openInAppleMapsWithTransitType(*tower, Mode::Transit);
    openInAppleMapsWithTransitType(*tower, Mode::Biking);
    EXPECT_THAT(application.openedURLs, testing::ElementsAre("maps:51.500729,-0.124625;driving", "maps:51.500729,-0.124625;walking"));
}

TEST(Links, ToCallsAndMail) {
    EXPECT_EQ(callURLWithPhoneNumber("+1 (800) FLOW-ERS").absoluteString(), "tel:1800FLOWERS");
    EXPECT_TRUE(isCallURL(callURLWithPhoneNumber("")));
    EXPECT_FALSE(isCallURL(textURLWithPhoneNumber("1")));
    EXPECT_FALSE(URLWithZirpoRecipient("a b@zirpo.test"));
    const auto entry = fromText<HXBFrequentPlaceEntry>(
        R"(frequent_place { zirpo_reference { email_identifier: "first" } zirpo_reference { email_identifier: "a&b" email_url: "x" } })");
    EXPECT_EQ(zirpoMessageURL(*entry).absoluteString(), hosts::https(hosts::mail, "/mail?source=sync&messageid=a%26b"));
    EXPECT_FALSE(hasZirpoMessageURL(*make<HXBFrequentPlaceEntry>()));
}

}  // namespace
}  // namespace dulm
