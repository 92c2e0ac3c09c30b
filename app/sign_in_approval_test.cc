/*
 * Signs in while the approval service is told to answer 400, relaunches, and expects the one
 * enrollment to appear between 4 and 6 seconds later; another relaunch must not add a second.
 */
#include <gtest/gtest.h>

#include "app/testing/application_world.h"
#include "simulator/services/approval_service.h"

namespace dulm {
namespace {

TEST(ApplicationSignInApproval, AnAccountThatCouldNotBeEnrolledIsFiveSecondsAfterTheNextLaunch) {
    ApplicationWorld world;
    const auto enrollments = [&] { return world.services.get<services::ApprovalService>()->enrollments.size(); };
    world.services.get<services::ApprovalService>()->misbehave({.status = 400});
    world.launch();
    world.run(10s);
    world.signIn();
    world.relaunch();
    world.run(4s);
    EXPECT_EQ(enrollments(), 0u);
    world.run(2s);
    EXPECT_EQ(enrollments(), 1u);
    world.relaunch();
    world.run(10s);
    EXPECT_EQ(enrollments(), 1u);
}

}  // namespace
}  // namespace dulm
