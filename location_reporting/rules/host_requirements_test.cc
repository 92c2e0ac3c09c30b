/*
 * Takes single needs away from a host that has them all and compares both the answers and the
 * lines in the log. HostWorld fills the main bundle and the environment, which the requirements
 * read. As the checks keep their first answer, a test changes the world before it asks, unless the
 * kept answer is what it wants to see.
 */
#include "location_reporting/rules/host_requirements.h"

#include "location_reporting/rules/environment.h"
#include "location_reporting/testing/reporting_world.h"
#include "platform/system/bundle.h"

namespace dulm {

/// An application that has all that it needs, until the test takes something away.
struct HostWorld : ReportingWorld {
    HostWorld() {
        host.backgroundModes = {"location"};
        // The empty dictionary comes first and the scheme second in its list: the search has to
        // pass over a type without schemes and look beyond the first scheme.
        host.declarations = {{"CFBundleURLTypes", Array{Dictionary{}, Dictionary{{"CFBundleURLSchemes", Array{"other", "dulmappulr"}}}}},
                             {"NSLocationAlwaysUsageDescription", "So that you find your way back."}};
        const auto& required = environment.requiredURLSchemes;
        environment.queryableURLSchemes = required;
        EXPECT_EQ(required.size(), 8u);
    }
    NSBundle& host = NSBundle::mainBundle();
    ULREnvironment& environment = ULREnvironment::environment();
    ULRHostRequirements& requirements = ULRHostRequirements::requirements();
};

TEST(ULRHostRequirements, AreMetByAHostThatHasAll) {
    HostWorld world;
    auto& requirements = world.requirements;
    EXPECT_TRUE(requirements.identifyingURLSchemeMeetsRequirements("dulmappulr"));
    EXPECT_TRUE(requirements.appCanQueryRequiredURLSchemes());
    EXPECT_TRUE(requirements.appMeetsLocalizedResourceRequirements());
    EXPECT_TRUE(requirements.appMeetsBackgroundLocationRequirements());
    requirements.warnForLanguageRequirements();
    EXPECT_EQ(world.logged("ULRManager"), 0u);

    // A fresh look would now find none of the schemes and say no; the kept answer still says yes.
    world.environment.queryableURLSchemes.clear();
    EXPECT_TRUE(requirements.appCanQueryRequiredURLSchemes());  // as it was found at first
}

TEST(ULRHostRequirements, SayOnceWhatIsMissing) {
    HostWorld world;
    world.environment.queryableURLSchemes.erase("dulmappulr");
    world.environment.textLocalizations.clear();
    world.host.backgroundModes.clear();
    // The second round must give the same answers and add no line, hence the counts of one below.
    for (int i = 0; i < 2; ++i) {
        EXPECT_FALSE(world.requirements.appCanQueryRequiredURLSchemes());
        EXPECT_FALSE(world.requirements.appMeetsLocalizedResourceRequirements());
        EXPECT_FALSE(world.requirements.appMeetsBackgroundLocationRequirements());
        world.requirements.warnForLanguageRequirements();
        world.requirements.warnForAppKeychainRequirements();
    }
    EXPECT_EQ(world.logged("ULRManager requires LSApplicationQueriesSchemes: "), 1u);
    EXPECT_EQ(world.logged("ULRManager requires ULR localizations."), 1u);
    EXPECT_EQ(world.logged("ULRManager missing some required languages: "), 1u);
    // HostWorld provides nothing for the keychain, so this line comes without anything being taken
    // away. The test above doesn't ask, as it expects no such lines.
    EXPECT_EQ(world.logged("ULRManager requires ULR Keychain group access."), 1u);
}

TEST(ULRHostRequirements, WantAKnownAndDeclaredScheme) {
    HostWorld world;
    // One scheme for each stage: the capital letter makes the first invalid, the second is valid
    // and declared by HostWorld but not known, the third is known but not declared.
    const std::pair<const char*, const char*> refused[] = {
        {"Dulmappulr", "requires a valid identifying URL scheme"},
        {"other", "doesn't know the identifying URL scheme \"other\""},
        {"demoappulr", "to be declared in main bundle CFBundleURLTypes"},
    };
    for (auto& [scheme, reason] : refused) {
        const size_t before = world.logged(reason);
        EXPECT_FALSE(world.requirements.identifyingURLSchemeMeetsRequirements(scheme));
        EXPECT_EQ(world.logged(reason), before + 1) << reason;
    }
    // Being unable to query the schemes is a matter for the log here: the answer stays yes.
    world.environment.queryableURLSchemes.clear();
    EXPECT_TRUE(world.requirements.identifyingURLSchemeMeetsRequirements("dulmappulr"));
    EXPECT_EQ(world.logged("declared in LSApplicationQueriesSchemes"), 4u);
}

TEST(ULRHostRequirements, WantBackgroundLocationExplained) {
    // The first bundle needs the background mode and a text that isn't empty; the second passes
    // without the mode, but not without the text.
    const std::tuple<const char*, bool, const char*, bool> cases[] = {
        {"com.quemba.dulm", true, "why", true},   {"com.quemba.dulm", true, "", false},   {"com.quemba.dulm", false, "why", false},
        {"com.quemba.drive", false, "why", true}, {"com.quemba.drive", false, "", false},
    };
    for (auto& [bundle, hasMode, explanation, expected] : cases) {
        // A new world for each case, or the first answer would serve them all.
        HostWorld world;
        world.host.bundleIdentifier = bundle;
        if (!hasMode) world.host.backgroundModes.clear();
        world.host.declarations["NSLocationAlwaysUsageDescription"] = explanation;
        EXPECT_EQ(world.requirements.appMeetsBackgroundLocationRequirements(), expected) << bundle << explanation;
    }
}

TEST(ULRHostRequirements, AllowOneManagerInTheLifeOfAProcess) {
    HostWorld world;
    auto first = make<NSObject>();
    EXPECT_TRUE(world.requirements.isFirstAppInstance(first));
    EXPECT_TRUE(world.requirements.isFirstAppInstance(first));
    EXPECT_FALSE(world.requirements.isFirstAppInstance(make<NSObject>()));
    first = nullptr;
    // A new object may get the old address, so a comparison of bare addresses could take it for
    // the first; ten tries make that likelier to show.
    for (int i = 0; i < 10; ++i) EXPECT_FALSE(world.requirements.isFirstAppInstance(make<NSObject>()));  // some lie where the first was
    world.requirements.resetFirstAppInstance();
    EXPECT_TRUE(world.requirements.isFirstAppInstance(make<NSObject>()));
}

}  // namespace dulm
