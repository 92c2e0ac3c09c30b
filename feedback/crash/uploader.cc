/*
 * Carries one crash report from a configuration dictionary to a server over HTTP. Constructing an
 * Uploader splits the configuration into parameters_ and extraServerVars_, then loads the minidump
 * that they point at into minidumpContents_. Extra fields and logFileData have to be set before
 * report(), which builds the request from that state and blocks until it is answered. The outcome
 * decides what happens on disk: a failed upload renames the minidump, an accepted one is logged in
 * uploads.log and its minidump removed.
 */
#include "feedback/crash/uploader.h"

#include "feedback/crash/keys.h"
#include "feedback/crash/multipart_upload.h"
#include "feedback/crash/report_config.h"
#include "foundation/logging/log.h"
#include "platform/base/encoding.h"
#include "platform/storage/file_handle.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/security.h"

namespace dulm::quemba_shunwick {

// A file of exactly this size still goes, since the check is for larger ones.
constexpr uint64_t largestMinidumpBytes = 2'097'152;
constexpr size_t longestReportIdBytes = 128;
constexpr const char* clientIdKey = "clientid";
constexpr const char* excludeFromSyncKey = "com.apple.PreferenceSync.ExcludeAllSyncKeys";

/// How the two kinds of server call the fields; null: that one doesn't want it.
struct FieldNames {
    const char *key, *quemba, *alternate;
};
// For example, the e-mail is sent as "email" to the one kind and as "Email" to the other, while
// "guid" has no alternate name and is left out there.
constexpr FieldNames fieldNames[] = {
    {shunwick_keys::processUpTime, "ptime", nullptr},
    {shunwick_keys::email, "email", "Email"},
    {shunwick_keys::comments, "comments", "Comments"},
    {shunwick_keys::product, "prod", "ProductName"},
    {shunwick_keys::version, "ver", "Version"},
    {"guid", "guid", nullptr},
    {shunwick_keys::processCrashTime, nullptr, "CrashTime"},
    {shunwick_keys::processStartTime, nullptr, "StartupTime"},
};

static void tellOfUploadFault(const std::string& what) { std::fprintf(stderr, "Shunwick Uploader: %s\n", what.c_str()); }

/// Whether an id from outside may name a minidump, or stand in the log.
static bool isHarmlessName(const std::string& name) {
    // The cast matters where char is signed: bytes above 0x7F, which make up all non-ASCII
    // characters, would otherwise be negative, count as less than a space and be refused. A slash
    // could lead out of the minidump directory, and a line break would split a log entry.
    const auto isHarmful = [](char byte) { return byte == '/' || uint8_t(byte) < ' ' || byte == 0x7F; };
    // An empty name passes, so a caller for whom that matters tests it separately, as
    // readMinidumpData does.
    return name.size() <= longestReportIdBytes && isValidUtf8(name) && std::none_of(name.begin(), name.end(), isHarmful);
}

// Reading

std::optional<Dictionary> Uploader::readConfigurationDataFromFile(const std::string& path) {
    auto& files = NSFileManager::defaultManager();
    const auto bytes = files.read(path);
    if (!bytes) return std::nullopt;
    // Removed before it is parsed, so a file with unusable contents is not met again on the next
    // call.
    std::ignore = files.remove(path);
    return reportConfigFromBytes(bytes->view());
}

std::optional<Uploader> Uploader::withConfigFile(const std::string& path) {
    const auto config = readConfigurationDataFromFile(path);
    return config ? std::optional(Uploader(*config)) : std::nullopt;
}

// The first call makes the id and stores it, later ones return the stored one. It is three random
// numbers in hexadecimal without leading zeros, so its length varies, up to 24 digits.
std::string Uploader::clientID() {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    if (const auto known = defaults.stringForKey(clientIdKey)) return *known;
    const std::string made = format("%lx%lx%lx", randomBelow(INT32_MAX), randomBelow(INT32_MAX), randomBelow(INT32_MAX));
    defaults.setObject(made, clientIdKey);
    defaults.synchronize();
    return made;
}

Uploader::Uploader(const Dictionary& config) {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    if (!defaults.boolForKey(excludeFromSyncKey)) defaults.setObject(true, excludeFromSyncKey);  // no other phone may get the client id
    // The order counts: this may create and store the client id, so the exclusion from sync has to
    // be set before, and readMinidumpData needs the directory and id that this puts into
    // parameters_.
    translateConfigurationData(config);
    readMinidumpData();
}

// A missing key reads as an empty string, so callers test for empty and not for absence.
std::string Uploader::parameter(const char* key) const {
    const auto found = parameters_.find(key);
    return found == parameters_.end() ? "" : found->second.string();
}

std::string Uploader::pathInDirectory(const std::string& name) const {
    return pathAppending(parameter(shunwick_keys::minidumpDirectory), name);
}

void Uploader::addServerParameter(const Value& value, const std::string& key) { extraServerVars_[key] = value; }

// Keys with the prefix lose it and become server parameters, the others are kept as they are. A
// key that is nothing but the prefix would leave an empty name and is skipped.
void Uploader::translateConfigurationData(const Dictionary& config) {
    const std::string_view prefix = shunwick_keys::serverParameterPrefix;
    for (const auto& [key, value] : config) {
        if (!key.starts_with(prefix))
            parameters_[key] = value;
        else if (key != prefix)
            addServerParameter(value, key.substr(prefix.size()));
    }
    // Set after the loop, so that a "guid" in the configuration cannot replace the id of this
    // installation.
    parameters_["guid"] = clientID();
}

void Uploader::readMinidumpData() {
    const std::string id = parameter(shunwick_keys::minidumpId);
    // The id becomes part of a path that is read and may be deleted, so it is checked before
    // either. When this returns, nothing on disk has been touched.
    if (id.empty() || !isHarmlessName(id) || parameter(shunwick_keys::minidumpDirectory).empty()) return;
    auto& files = NSFileManager::defaultManager();
    const std::string path = pathInDirectory(id + ".dmp");
    const auto attributes = files.attributes(path);
    if (!attributes)
        tellOfUploadFault("unable to determine minidump file length");
    else if (attributes->size > largestMinidumpBytes)
        tellOfUploadFault(format("minidump file too large to upload : %d", attributes->size));
    else if (const Data contents = files.read(path).valueOr({}); !contents.empty())
        minidumpContents_ = contents;
    // Reached with no contents when the file is missing, too large, unreadable or empty. It would
    // fare no better next time, so it is removed; for a missing file the failure to remove it is
    // ignored.
    if (!minidumpContents_) std::ignore = files.remove(path);
}

// Sending

static std::string bytesOfField(const Value& value) { return value.getIf<Data>() ? value.getIf<Data>()->string() : value.string(); }

std::map<std::string, std::string> Uploader::urlParameterDictionary() const {
    const std::string server = parameter(shunwick_keys::serverType);
    std::map<std::string, std::string> fields;
    for (const FieldNames& names : fieldNames) {
        const char* name = nullptr;
        // No server type counts as "quemba". With a type that is neither of the two, name stays
        // null and just the extra parameters are sent.
        if (server.empty() || server == "quemba") name = names.quemba;
        if (server == "alternate") name = names.alternate;
        if (name && parameters_.contains(names.key)) fields[name] = bytesOfField(parameters_.at(names.key));
    }
    // Written last, so an extra parameter called "email" replaces the one from the table.
    for (const auto& [name, value] : extraServerVars_) fields[name] = bytesOfField(value);
    return fields;
}

void Uploader::report() {
    // Without a minidump the log still goes, on its own, and whether it arrived is not looked at.
    if (!minidumpContents_) {
        if (logFileData) uploadData(*logFileData, "log");
        return;
    }
    HTTPMultipartUpload upload(NSURL::fromString(parameter(shunwick_keys::url)));
    upload.parameters = urlParameterDictionary();
    upload.addFileContents(*minidumpContents_, "upload_file_minidump");
    if (logFileData) upload.addFileContents(*logFileData, "log");
    const auto answer = upload.send();
    // With a file URL the request is written to a file. There is no HTTP status to judge then, and
    // the minidump stays where it is.
    if (upload.URL.isFileURL()) {
        if (!answer) tellOfUploadFault("Error writing request file: " + answer.error().description());
        return;
    }
    const int64_t status = statusCodeOf(upload.response());
    // A server's refusal still comes as a successful answer. With status 503, say, it is turned
    // into an error here, so that handleNetworkResponse keeps the minidump instead of deleting it.
    // A failed send already holds its error and is passed on unchanged.
    const bool isRefused = answer && (status < 200 || status > 299);
    handleNetworkResponse(isRefused ? NSError("com.quemba.Shunwick.HTTPStatus", status) : answer);
}

void Uploader::uploadData(const Data& data, const std::string& name) const {
    HTTPMultipartUpload upload(NSURL::fromString(parameter(shunwick_keys::url)));
    upload.parameters = urlParameterDictionary();
    // Set after the other fields, so it replaces a server parameter called "type".
    upload.parameters["type"] = name;
    upload.addFileContents(data, name);
    std::ignore = upload.send();
}

void Uploader::handleNetworkResponse(const Result<Data>& answer) const {
    // report() comes here with a loaded minidump alone, so the id has already passed the check in
    // readMinidumpData.
    const std::string minidump = pathInDirectory(parameter(shunwick_keys::minidumpId) + ".dmp");
    if (!answer) {
        tellOfUploadFault("Send Error: " + answer.error().description());
        // The name is fixed, so a later failure replaces the file of an earlier one and at most
        // one is kept in the directory.
        std::rename(minidump.c_str(), pathInDirectory("ERR.dmp").c_str());
        return;
    }
    // The body of the answer is taken as the report id. One that could garble the log, such as a
    // page of 200 bytes, is logged as the 40 hexadecimal digits of its SHA-1 instead.
    const std::string reportId = trim(answer->view());
    logUploadWithID(isHarmlessName(reportId) ? reportId : lowercaseHex(sha1(reportId)));
    std::ignore = NSFileManager::defaultManager().remove(minidump);  // it holds pieces of memory in the clear
}

// Appends one line of whole seconds since 1970, a comma and the id. If the log cannot be opened
// the entry is dropped, and the upload still counts as done.
void Uploader::logUploadWithID(const std::string& reportId) const {
    if (const auto log = NSFileHandle::open(pathInDirectory("uploads.log"), NSFileHandle::Open::Appending))
        std::ignore = (*log)->write(format("%0.f,%s\n", Date::now().since1970(), reportId));
}

}  // namespace dulm::quemba_shunwick
