/*
 * Turns a fetch into a numbered text record and an HTML entry and, when writing to files is on,
 * puts them into a folder of this run. writeRecord leads: it takes a number, makes the response
 * body readable, stores XML or a picture beside the record, builds text and entry, then writes
 * them out. Folder and file names are made on first use and kept, so that the records of a run end
 * up together. These getters call each other while holding lock_, which therefore must be a lock
 * the same thread can take again.
 */
#include "fetcher/session/fetch_log.h"

#include <filesystem>

#include "fetcher/session/secrets.h"
#include "foundation/categories/html_entities.h"
#include "platform/storage/file_handle.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/json.h"
#include "platform/system/process_info.h"
#include "platform/system/system_log.h"
#include "platform/text/date_formatter.h"

namespace dulm {

constexpr const char* folderName = "BVKHTTPDebugLogs";
// Month, day, time and am or pm, such as 3-07_02-05-09PM. There is no year, and two starts in one
// second look alike, so a name can come up twice.
constexpr const char* dateStampPattern = "M-dd_hh-mm-ssa";
constexpr int mostFoldersOfOneName = 19;
// Shorter bodies, such as {} or null, are left as plain text.
constexpr size_t shortestJson = 6;

// Where the records go

static std::string usualDirectory() { return pathAppending(NSFileManager::defaultManager().documentsFolder(), folderName); }

std::string BVKFetchLog::loggingDirectory() {
    std::lock_guard guard(lock_);
    if (!directory_.empty()) return directory_;
    const std::string path = usualDirectory();
    // Kept only when the folder is there; after a failure the answer is empty and the next call
    // tries again.
    if (NSFileManager::defaultManager().makeFolder(path)) directory_ = path;
    return directory_;
}

std::string BVKFetchLog::logDirectoryForCurrentRun() {
    std::lock_guard guard(lock_);
    if (!runDirectory_.empty()) return runDirectory_;
    const std::string parent = loggingDirectory();
    if (parent.empty()) return "";
    auto& files = NSFileManager::defaultManager();
    const std::string wanted = pathAppending(parent, processNameLogPrefix() + loggingDateStamp());
    std::string path = wanted;
    // Without files the path is only worked out, and no run folder is created.
    if (toFile_) {
        // Tries the plain name, then _2 up to _19, and stops at the first that doesn't exist; _19
        // is taken even if it does. The search is made once; a later pass uses the plain name.
        if (!std::exchange(hasSearchedName_, true))
            for (int number = 2; number <= mostFoldersOfOneName && files.exists(path); ++number) path = format("%@_%d", wanted, number);
        if (!files.makeFolder(path)) return "";
    }
    return runDirectory_ = path;
}

std::string BVKFetchLog::loggingProcessName() {
    std::lock_guard guard(lock_);
    if (processName_.empty()) processName_ = replaceAll(processName(), " ", "_");
    return processName_;
}

std::string BVKFetchLog::loggingDateStamp() {
    std::lock_guard guard(lock_);
    // Fixed at the first call, so that the run's names carry the same time however late they are
    // asked for.
    if (dateStamp_.empty()) {
        NSDateFormatter formatter;
        formatter.setDateFormat(dateStampPattern);
        dateStamp_ = formatter.stringFromDate(Date::now());
    }
    return dateStamp_;
}

std::string BVKFetchLog::processNameLogPrefix() {
    std::lock_guard guard(lock_);
    if (prefix_.empty()) prefix_ = loggingProcessName() + "_log_";
    return prefix_;
}

void BVKFetchLog::deleteLogDirectoriesOlderThanDate(Date date) {
    auto& files = NSFileManager::defaultManager();
    // The current folder is asked for before the listing, so that it is known and can be passed
    // over, however old it is.
    const std::string current = logDirectoryForCurrentRun(), parent = loggingDirectory();
    for (auto& name : files.list(parent).valueOr({})) {
        const std::string path = pathAppending(parent, name);
        if (path == current) continue;
        const auto attributes = files.attributes(path);
        // Each entry is judged by its own date of change; a failure is logged and the rest still
        // gets its turn.
        if (!attributes) {
            NSLog(format("deleteLogDirectoriesOlderThanDate failed to get mod date of %@: %@", path, attributes.error()));
        } else if (attributes->modified < date) {
            if (auto removed = files.remove(path); !removed)
                NSLog(format("deleteLogDirectoriesOlderThanDate failed to delete %@: %@", path, removed.error()));
        }
    }
}

void BVKFetchLog::deleteRecords() {
    auto& files = NSFileManager::defaultManager();
    // Not asked of loggingDirectory(), which would create the folder.
    const std::string chosen = read(directory_), parent = chosen.empty() ? usualDirectory() : chosen;
    for (const std::string& run : files.list(parent).valueOr({})) {
        const std::string folder = pathAppending(parent, run);
        // Only the files go. The run's folder stays, so its remembered path still holds, and
        // addToOverview begins a new page when it finds none.
        for (const std::string& name : files.list(folder).valueOr({})) std::ignore = files.remove(pathAppending(folder, name));
    }
}

// Bodies

BVKFetchLog::Body BVKFetchLog::formattedStringFromData(const std::optional<Data>& data, const std::string& contentType) {
    if (!data) return {};
    // Secrets are taken out of the parsed value, not the text, and the cleaned value is returned
    // too, for the error shown by statusInHTML. If parsing or printing fails, the body is treated
    // as plain text below.
    if (contentType.starts_with("application/json") && data->size() >= shortestJson) {
        if (const auto json = valueFromJsonData(*data)) {
            const Value clean = jsonWithoutSecrets(*json);
            if (auto text = jsonFromValue(clean, JsonStyle::Pretty)) return {*text, clean};
        }
    }
    // There is no text when the bytes aren't UTF-8, which writeBody takes as a sign that it may be
    // a picture.
    const auto text = textFromUtf8(data->view());
    return {text ? std::optional(withoutSecrets(*text)) : std::nullopt, {}};
}

std::string BVKFetchLog::stringFromStreamData(const Data& data, const std::string& contentType) {
    if (auto text = formattedStringFromData(data, contentType).text) return *text;
    // The first line of a multipart body is its boundary with the dashes; without a line break
    // this is the whole data.
    const std::string boundary = data.string().substr(0, data.view().find("\r\n"));
    if (!boundary.starts_with("--")) return format("<<%u bytes>>", data.size());
    std::vector<std::string> parts = split(data.view(), boundary);
    for (auto& part : parts) {
        if (isValidUtf8(part)) continue;
        const size_t end = part.find("\r\n\r\n");
        std::string headers = end == std::string::npos ? "" : part.substr(0, end);
        // What follows the headers is only counted, its blank line included: a part of 1040 bytes
        // with 40 of headers shows 1000.
        const size_t rest = part.size() - headers.size();
        // Zero bytes and bytes above 127 become underscores, so the headers can stand in a text.
        for (char& c : headers)
            if (c == 0 || uint8_t(c) > 127) c = '_';
        part = format("\r%@\r<<%lu bytes>>\r", headers, rest);
    }
    return withoutSecrets(join(parts, boundary));
}

// Records

std::string BVKFetchLog::writeRecord(const Record& record) {
    int number = 0;
    {
        // Held just for the count, so that fetches ending together get different numbers, from 1
        // on, without waiting for each other's formatting.
        std::lock_guard guard(lock_);
        number = ++count_;
    }
    const auto answer = std::dynamic_pointer_cast<NSHTTPURLResponse>(record.response);
    Body body;
    if (record.responseLength > 0)
        body = formattedStringFromData(record.responseData, answer ? answer->allHeaderFields.value("Content-Type").value_or("") : "");
    // Comes before the entry, which links to the file by the name made here.
    const File file = writeBody(number, record, body);
    const std::string textFile = format("%@_%d.txt", filePrefix_, number);
    const std::string written = text(record, body);
    const std::string entry = html(record, textFile, file, body.json);
    // Without files the entry is dropped and only the text is handed back.
    if (!toFile_) return written;
    writeFile(textFile, written + std::string(59, '-') + "\n");
    addToOverview(entry + "<br><hr><p>");
    return written;
}

/// XML and pictures lie beside the record.
BVKFetchLog::File BVKFetchLog::writeBody(int number, const Record& record, const Body& body) {
    const std::string type = record.response ? record.response->MIMEType : "";
    File file;
    if (body.text) {
        // Other text, such as JSON, gets no file of its own.
        if (type == "application/atom+xml" || type.ends_with("/xml")) file.extension = "xml";
    } else if (record.responseLength > 0 && record.responseData) {
        file.extension = type == "image/jpeg" ? "jpg" : type == "image/gif" ? "gif" : type == "image/png" ? "png" : "";
        file.isImage = !file.extension.empty();
    }
    if (file.extension.empty()) return file;
    file.name = format("%@_%d_response.%@", filePrefix_, number, file.extension);
    // Without text an extension was only given after checking responseData, so it is there. Text
    // has been through the removal of secrets by now; a picture is written byte for byte.
    if (toFile_) writeFile(file.name, body.text ? std::string_view(*body.text) : record.responseData->view());
    return file;
}

void BVKFetchLog::writeFile(const std::string& name, std::string_view content) {
    const std::string path = pathAppending(logDirectoryForCurrentRun(), name);
    const auto written = NSFileManager::defaultManager().write(Data(std::string(content)), path, false);
    if (!written) NSLog(format("%@ logging write error:%@ (%@)", fetcherClass_, written.error(), name));
}

void BVKFetchLog::addToOverview(const std::string& html) {
    // Held to the end, so that two records can't both write the page's head or mix their entries.
    std::lock_guard guard(lock_);
    const std::string overview = pathAppending(logDirectoryForCurrentRun(), htmlFileName), parent = loggingDirectory();
    // Only a new page gets a head. No closing tags follow, as later entries are appended.
    std::string head;
    if (!NSFileManager::defaultManager().exists(overview))
        head =
            format("<html><head><meta http-equiv=\"content-type\" content=\"text/html; charset=UTF-8\"><title>%@ HTTP fetch log %@</title>",
                   loggingProcessName(), loggingDateStamp());
    if (auto file = NSFileHandle::open(overview, NSFileHandle::Open::Appending)) (void)(*file)->write(head + html);
    const std::string newest = pathAppending(parent, loggingProcessName() + symlinkNameSuffix);
    std::error_code ignored;
    // A link can't be made over an existing one, so the old one goes first. Errors are ignored,
    // since the page is there without the link.
    std::filesystem::remove(newest, ignored);
    std::filesystem::create_symlink(overview, newest, ignored);
    if (!std::exchange(hasAnnounced_, true)) NSLog(format("%@ logging to \"%@\"", fetcherClass_, parent));
}

static HTTPHeaderFields fieldsOf(const std::shared_ptr<NSURLResponse>& response) {
    const auto answer = std::dynamic_pointer_cast<NSHTTPURLResponse>(response);
    return answer ? answer->allHeaderFields : HTTPHeaderFields();
}

static std::string headersStringForDictionary(const HTTPHeaderFields& headers) {
    // The map sorts by bytes, so capitals come before small letters.
    std::map<std::string, std::string> sorted(headers.begin(), headers.end());
    std::string text;
    for (auto& [name, value] : sorted) text += format("  %@: %@\n", name, headerValueWithoutSecrets(name, value));
    return text;
}

/// What others wrote, such as a server, is text and nothing else.
static std::string inHTML(const std::string& text) { return bvk_stringByEscapingForHTML(withoutSecrets(text)); }

static std::string requestHeadersInHTML(const NSMutableURLRequest& request) {
    auto& headers = request.allHTTPHeaderFields;
    if (headers.empty()) return "&nbsp;&nbsp; headers: none<br>";
    std::string flags;
    if (headers.contains("Authorization"))
        flags += request.URL.scheme() == "http" ? "&nbsp;&nbsp;&nbsp;<i>authorized, non-SSL</i><FONT COLOR='#FF00FF'> &#x26A0;</FONT> "
                                                : "&nbsp;&nbsp;&nbsp;<i>authorized</i>";
    if (headers.contains("Cookie")) flags += "&nbsp;&nbsp;&nbsp;<i>cookies</i>";
    if (headers.contains("If-Match")) flags += "&nbsp;&nbsp;&nbsp;<i>if-match</i>";
    if (headers.contains("If-None-Match")) flags += "&nbsp;&nbsp;&nbsp;<i>if-none-match</i>";
    return format("&nbsp;&nbsp; headers: %d  %@<br>", headers.size(), flags);
}

static std::string statusInHTML(int64_t status, const std::string& words, const Value& json) {
    if (status == 0) return "";
    // The words stand in for the number, with a flag from 400 on: 304 has none, 404 has one.
    if (status != 200 && status != 201)
        return format("<FONT COLOR='#FF00FF'>%@ %@</FONT>", inHTML(words), status >= 400 ? "&nbsp;&#x2691;" : "");
    // A request can succeed and still carry an error in its JSON, so code and message are shown
    // beside the status.
    const Value &code = json["error"]["code"], &message = json["error"]["message"];
    std::string text = std::to_string(status);
    if (!code.isNull() || !message.isNull())
        text += format("&nbsp;&nbsp;&nbsp;<i>JSON error:</i> <FONT COLOR='#FF00FF'>%@ %@ &nbsp;&#x2691;</FONT>", inHTML(code.string()),
                       inHTML(message.string()));
    return text;
}

static std::string responseInHTML(const NSURL& asked, const std::shared_ptr<NSURLResponse>& response, const std::string& words,
                                  const Value& json) {
    const int64_t status = statusCodeOf(response);
    const HTTPHeaderFields headers = fieldsOf(response);
    std::string html = format("<b>response:</b>&nbsp;&nbsp;status %@<br>\n", statusInHTML(status, words, json));
    if (response->URL && response->URL != asked)
        html += format("<FONT COLOR='#FF00FF'>response URL:</FONT> <code>%@</code><br>\n", inHTML(response->URL.absoluteString()));
    if (headers.empty()) return html + "&nbsp;&nbsp; headers: none<br>\n";
    // Location alone isn't enough: a 201 may name the new resource with it.
    const bool redirects = headers.contains("Location") && status >= 300 && status <= 399;
    return html + format("&nbsp;&nbsp; headers: %d  %@ %@<br>\n", headers.size(),
                         headers.contains("Set-Cookie") ? "&nbsp;&nbsp;<FONT COLOR='#990066'><i>sets cookies</i></FONT>" : "",
                         redirects ? "&nbsp;&nbsp;<FONT COLOR='#990066'><i>redirects</i></FONT>" : "");
}

// Needs a request, and knows the body only through its file's name and the JSON. Links are bare
// file names, which works as the page lies in the same folder. Words from the fetch go through
// inHTML; elapsedInHTML is markup already and is put in as it is.
std::string BVKFetchLog::html(const Record& record, const std::string& textFile, const File& body, const Value& json) {
    const auto& request = *record.request;
    std::string html = format("<b>%@ &nbsp;&nbsp;&nbsp;&nbsp; ", Date::now());
    if (!record.comment.empty()) html += format("%@ &nbsp;&nbsp;&nbsp;&nbsp; ", inHTML(record.comment));
    html += format("</b><a href='%@'><i>request/response log</i></a><br>", textFile) + record.elapsedInHTML;
    if (!record.redirectedFrom.empty())
        html += format("<FONT COLOR='#990066'><i>redirected from %@</i></FONT><br>", inHTML(record.redirectedFrom));
    html += format("<b>request:</b> %@ <code>%@</code><br>\n", inHTML(request.HTTPMethod), inHTML(request.URL.absoluteString()));
    html += requestHeadersInHTML(request);
    if (record.requestLength > 0)
        html += format("&nbsp;&nbsp; data: %llu bytes, <code>%@</code><br>\n", record.requestLength,
                       inHTML(request.valueForHTTPHeaderField("Content-Type").value_or(record.unknownRequestType)));
    if (record.response) html += responseInHTML(request.URL, record.response, record.status, json);
    if (record.error) html += format("<b>Error:</b> %@ <br>\n", inHTML(record.error.description()));

    const std::string type = record.response ? record.response->MIMEType : "";
    html += format("&nbsp;&nbsp; data: %lld bytes, <code>%@</code>", record.responseLength,
                   inHTML(type.empty() ? record.unknownResponseType : type));
    if (body.isImage)
        return html +
               format("<br><a href=\"%@\"><img src='%@' alt='image' style='border:solid thin;max-height:32'></a>\n", body.name, body.name);
    if (body.name.empty()) return html + "\n";
    return html + format("&nbsp;&nbsp;&nbsp;<i><a href=\"%@\">%@</a></i>\n", body.name, body.extension);
}

std::string BVKFetchLog::text(const Record& record, const Body& body) {
    const auto& request = *record.request;
    std::string text;
    if (!record.comment.empty()) text += format("%@\n\n", record.comment);
    text += format("%@%@\n", Date::now(), record.elapsedInText);
    if (!record.redirectedFrom.empty()) text += format("Redirected from %@\n", record.redirectedFrom);
    text += format("Request: %@ %@\n", request.HTTPMethod, request.URL.absoluteString());
    // Cleans the lines so far in one go. Headers come after it, because headerValueWithoutSecrets
    // needs their names one by one.
    text = withoutSecrets(text);
    if (!request.allHTTPHeaderFields.empty())
        text += format("Request headers:\n%@\n", headersStringForDictionary(request.allHTTPHeaderFields));
    if (record.requestLength > 0) {
        text += format("Request body: (%llu bytes)\n", record.requestLength);
        if (!record.requestBody.empty()) text += withoutSecrets(record.requestBody) + "\n";
        text += "\n";
    }
    if (record.response) {
        text += format("Response: status %d\nResponse headers:\n%@\n", statusCodeOf(record.response),
                       headersStringForDictionary(fieldsOf(record.response)));
        text += format("Response body: (%lld bytes)\n", record.responseLength);
        // A body given by the record wins, then the formatted one, then the words for what has no
        // text.
        const std::string own = withoutSecrets(record.responseBody);
        if (record.responseLength > 0) text += (!own.empty() ? own : body.text.value_or(record.responseBodyWords)) + "\n";
    }
    if (record.error) text += format("Error: %@\n", withoutSecrets(record.error.description()));
    return text;
}

}  // namespace dulm
