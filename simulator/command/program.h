#pragma once
#include <optional>
#include <string>

#include "platform/base/value.h"
#include "platform/dispatch/process.h"

namespace dulm {

struct Options {
    bool once = false;                       // take the tour, and end
    bool log = false;                        // show what goes on inside, too
    std::optional<std::string> home;         // where files are kept, in place of the user's own folder
    std::optional<std::string> join;         // the home whose phone, watch and services are met
    std::optional<std::string> watch;        // the one that a phone without a display picks, as it is listed
    std::optional<std::string> track;        // a GPX file along which the phone moves, in place of a short walk
    std::optional<std::string> screenshots;  // the folder for pictures of what the tour sees
};

/// Runs one program of its own until Ctrl-C, `kill`, or a call of `endProgram`. Gives its exit status.
int runProgram(const std::string& name, const Options& options, const Job& start);
void endProgram(int status);  // from any queue
bool programIsEnding();
/// Until the process ends, in whichever way. False, and it says why, when another one lives there: two would spoil each other's files; or
/// when the folder where the three meet isn't the user's own.
bool occupyHome();
/// The same for services: other phones would lose theirs.
bool occupyAir();
/// Before a program is run: phone, watch and services find only those of that home, or else of the user's usual one. Where $DULM_AIR is
/// set, all meet there.
void chooseAir(const std::optional<std::string>& home);
void say(const std::string& what);                             // a line in plain words
void note(const std::string& what);                            // a line that only --log shows
void whenKeyIsPressed(std::function<void(char key)> pressed);  // on the main queue

// The three find each other by notes, in the folder where their sockets lie, too. Nobody else can enter it.
bool leaveNote(const std::string& name, const Value& note);  // says why when it can't
Value noteOf(const std::string& name);                       // null when there is none

inline constexpr uint16_t wearersPort = 7;  // at `ownAddress`, on the tour: there its wearer is played
inline constexpr int cantStart = 2;         // the phone's exit status when another start wouldn't help
inline constexpr const char* servicesAreAnswering = "answering on this machine";  // what they say once they can be found
inline constexpr const char* watchIsListedAs = "switched on; a phone that looks for a watch lists it as ";  // and then its name

int runPhone(const Options& options);     // phone.cc
int runGallery(const Options& options);   // phone.cc
int runWatch(const Options& options);     // watch.cc
int runServices(const Options& options);  // services.cc
int runBoth(const Options& options);      // both.cc

}  // namespace dulm
