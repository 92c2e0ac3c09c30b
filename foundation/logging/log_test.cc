/*
 * A line logged while no process runs reaches the complaint listener, with the calling function's
 * name first.
 */
#include "foundation/logging/log.h"

#include <gtest/gtest.h>

#include "platform/base/fail.h"

namespace dulm {

static std::string line;

TEST(Log, LearnsWhoCalls) {
    setComplaintListener([](const std::string& what) { line = what; });
    logInfo("%@ has %d", "one", 2);
    setComplaintListener(nullptr);
    EXPECT_EQ(line, "TestBody() one has 2");
}

}  // namespace dulm
