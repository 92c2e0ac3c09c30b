#pragma once
#include <optional>
#include <string>

#include "platform/dispatch/process.h"

namespace dulm {

struct Options {
    bool once = false;                 // end after the first complete exchange
    std::optional<std::string> home;   // where files are kept, in place of the user's own folder
    std::optional<std::string> track;  // a GPX file along which the phone moves, in place of a short walk
};

/// Runs one program of its own until Ctrl-C, `kill`, or a call of `endProgram`. Gives its exit status.
int runProgram(const std::string& name, const Options& options, const Job& start);
void endProgram(int status);        // from any queue
void say(const std::string& what);  // a line in plain words

int runPhone(const Options& options);               // phone.cc
int runWatch(const Options& options);               // watch.cc
int runServices(const Options& options);            // services.cc
void leadPhoneToServices();                         // before its first request
int runBoth(const Options& options, bool showLog);  // both.cc

}  // namespace dulm
