#pragma once

namespace dulm {

/// From now on, what somebody has said no to is told their services also when they remove their account before it was heard.
void tellLastWordsOfRemovedAccounts();

}  // namespace dulm
