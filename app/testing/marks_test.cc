#include "app/testing/marks.h"

#include <gtest/gtest.h>

#include "platform/base/encoding.h"

namespace dulm {
namespace {

TEST(Marks, AreFoundInWhateverFormTheyTravel) {
    const CLLocationCoordinate2D town{47.3717, 8.5421};
    const int32_t latitude = 473717000, longitude = 85421000;
    std::string message = "\x0d....\x15....";
    std::memcpy(message.data() + 1, &latitude, 4);
    std::memcpy(message.data() + 6, &longitude, 4);

    Marks marks;
    marks.add("Ada", "address", "ada+sample@example.test");
    marks.add("Ben", "town", town);
    const std::pair<std::string, std::string> texts[] = {
        {"to=ada+sample@example.test;", "Ada"},
        {"to=ada%2Bsample%40example.test&", "Ada"},
        {base64FromBytes("ada+sample@example.test?"), "Ada"},
        {base64FromBytes("[ada+sample@example.test]"), "Ada"},
        {base64FromBytes("??ada+sample@example.test??", Base64::webSafe), "Ada"},
        {"(47.37170, 8.54210)", "Ben"},
        {base64FromBytes("latitude_e7: 473717000"), "Ben"},
        {message, "Ben"},
        {base64FromBytes("role" + message), "Ben"},
        {"ada@example.test in 47.3718, 473716000", ""},
        {"it is 1717551047.3717, or in a token " + base64FromBytes("[1717551047.3717]"), ""},
    };
    for (const auto& [text, owner] : texts) {
        const auto found = marks.in(text);
        EXPECT_EQ(found.empty() ? "" : found[0].mark->owner, owner) << text;
    }
}

}  // namespace
}  // namespace dulm
