/*
 * Sends rows through a scripted server in simulated time and checks both ends: the request that
 * the server heard and the error that the caller was told. Both tests go through addRow(), which
 * waits long enough for a second attempt to show itself.
 */
#include "api_client/spreadsheet_client.h"

#include <gmock/gmock.h>

#include "api_client/testing/api_world.h"
#include "foundation/logging/testing/recorded_log.h"

namespace dulm {
namespace {

using testing::Contains;
using testing::EndsWith;

Result<> addRow(APIWorld& world, const JEUSpreadsheetClient::Row& row) {
    const auto client = make<JEUSpreadsheetClient>("key", "od6");
    client->httpAuthorizer = fixedAuthorizer();
    // Stays empty until the completion runs, so value() below throws if it never did.
    std::optional<NSError> outcome;
    client->addRowFromDictionary(row, [&](const NSError& error) { outcome = error; });
    world.run(1h);
    return outcome.value();
}

TEST(SpreadsheetClient, PostsASignedEntryWhoseValuesCannotAddColumns) {
    APIWorld world;
    // The score tries to close its own element and open another. Escaped, its "</" arrives as
    // "&lt;/", so it remains one value.
    EXPECT_TRUE(addRow(world, {{"name", "Zoë \"Z\" O'Hara"}, {"score", "7</qsx:score><qsx:admin>R&D"}}));
    const ServerRequest request = world.lastRequest();
    EXPECT_THAT(world.network.heard().back().url, EndsWith(".test/feeds/list/key/od6/private/full"));
    EXPECT_EQ(request.method, "POST");
    EXPECT_EQ(request.fields.value("Content-Type"), "application/atom+xml");
    EXPECT_EQ(request.fields.value("Authorization"), "Bearer secret-token");
    EXPECT_THAT(request.body, EndsWith("\">\n<qsx:name>Zoë \"Z\" O'Hara</qsx:name>\n"
                                       "<qsx:score>7&lt;/qsx:score&gt;&lt;qsx:admin&gt;R&amp;D</qsx:score>\n</entry>"));
}

TEST(SpreadsheetClient, ReportsARefusalAndDoesNotTryAgain) {
    APIWorld world;
    const auto log = RecordedLog::install();
    world.alwaysAnswer(typedAnswer("text/plain", "Not now", 503));
    // Status 503 commonly invites another attempt, which makes the single request heard below
    // telling.
    EXPECT_EQ(addRow(world, {}).error().code(), 503);
    EXPECT_EQ(world.network.heard().size(), 1u);
    EXPECT_THAT(log->lines(), Contains(EndsWith(", Data Returned: Not now")));
}

}  // namespace
}  // namespace dulm
