#pragma once
#include <functional>
#include <string>

#include "platform/base/result.h"

namespace dulm::tour {

// A stop is a file of this folder with one function, and a line in the table of tour.cc. It is written like a test: do something,
// wait for the outcome, look at it.

using Seen = Result<std::string>;  // one line for the user, or why there is none

/// Lets the phone run until `holds`; false when that hasn't come about in good time.
bool waitUntil(const std::function<bool()>& holds);
NSError wentWrong(const std::string& what);
/// What the simulated service of that name has seen or holds; null when it can't be asked.
Value reportOf(const std::string& service);
/// What the watch's app of that name shows, after the wearer has done the deed; null when it can't be asked or doesn't know the deed.
Value askWatch(const std::string& app, const std::string& deed = "", const Value& details = {});

/// Waits until nothing is on its way and that text or name is on the screen, and keeps a picture where pictures are wanted.
Result<> see(const std::string& name);
/// Waits until a finger can reach it, and taps.
Result<> tap(const std::string& name);

Seen analytics();
Seen browser();
Seen bugReport();
Seen crash();
Seen internet();
Seen pairing();
Seen homeScreen();
Seen phoneSources();
Seen notifications();
Seen screens();
Seen dialogs();
Seen webServices();
Seen signingIn();
Seen signInApproval();
Seen calendar();
Seen spokenQuery();
Seen typedQuery();
Seen phonesMicrophone();
Seen searchContext();
Seen tagManager();
Seen pictures();
Seen assistant();
Seen location();
Seen watchFaces();
Seen settings();

}  // namespace dulm::tour
