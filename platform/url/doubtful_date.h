#pragma once
#include <string>

namespace dulm {

/// Why a user can't reach a server: `usualReason`, or that the phone's date seems to be wrong, if the last certificates that servers have
/// shown don't fit it. Any thread.
std::string unlessDateIsWrong(std::string usualReason);

// For who checks certificates.
void noteFittingCertificate();
void noteOutdatedCertificate(bool isFromTheFuture);  // else it has expired

}  // namespace dulm
