#pragma once
#include <optional>

#include "platform/base/value.h"

namespace dulm {

// The crash reporter, as plain functions; applications use its controller (controller.h). A report is a minidump and the file that
// describes it, and waits for as long as that file is there. None of these raises, and all put up with a null handle.

namespace quemba_shunwick {
class ReporterInstance;
}
using ShunwickRef = quemba_shunwick::ReporterInstance*;

/// Crashes are left to a debugger or a run-time checker, unless "SHUNWICK_IGNORE_DEBUGGER" is set in the environment or the user defaults.
bool ShunwickStandsAside();

/// From now on crashes leave reports. Null when the configuration (keys.h) lacks something. A simulated process has no signals: there it
/// hears only of uncaught exceptions.
ShunwickRef ShunwickCreate(const Dictionary& configuration);
void ShunwickRelease(ShunwickRef ref);

/// Fields that go with the report of a later crash. From any thread; no value removes the key.
void ShunwickSetKeyValue(ShunwickRef ref, const std::string& key, const std::optional<std::string>& value);
void ShunwickRemoveKeyValue(ShunwickRef ref, const std::string& key);

int ShunwickGetCrashReportCount(ShunwickRef ref);
/// Takes a report off the list, whatever becomes of it.
std::optional<Dictionary> ShunwickGetNextReportConfiguration(ShunwickRef ref);
// These block until the server has answered.
void ShunwickUploadReportWithParametersAndConfiguration(ShunwickRef ref, const Dictionary& serverParameters,
                                                        const std::optional<Dictionary>& configuration);
void ShunwickUploadNextReportWithParameters(ShunwickRef ref, const Dictionary& serverParameters);

}  // namespace dulm
