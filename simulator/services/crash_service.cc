/*
 * Takes crash reports posted as multipart forms, keeps them in memory and lists them. answer
 * checks path, method and form in turn, and a report is stored only when all of them pass. The
 * minidump is kept apart from the other fields.
 */
#include "simulator/services/crash_service.h"

#include "foundation/config/hosts.h"
#include "platform/base/encoding.h"
#include "platform/dispatch/engine.h"

namespace dulm::services {

/// By name, as it was sent. None when the body is no whole form.
static std::optional<Parameters> partsOfForm(const Request& request) {
    constexpr std::string_view formType = "multipart/form-data; boundary=";
    constexpr std::string_view partStart = "\r\nContent-Disposition: form-data; name=\"";
    const std::string type = request.fields.value("Content-Type").value_or("");
    if (!type.starts_with(formType)) return std::nullopt;
    // The line break put in front lets the first boundary match the same separator as the others.
    // A form of two parts gives four pieces: what precedes the first boundary, the two parts, and
    // the "--" that closes the form.
    const auto pieces = split("\r\n" + request.body, "\r\n--" + type.substr(formType.size()));
    // A body that was cut short lacks the closing piece. Two pieces at least also keep the
    // subtraction below from wrapping around.
    if (pieces.size() < 2 || pieces.back() != "--\r\n") return std::nullopt;

    Parameters parts;
    for (const std::string& piece : std::span(pieces).subspan(1, pieces.size() - 2)) {
        const size_t nameEnd = piece.find('"', partStart.size());
        const size_t headerEnd = piece.find("\r\n\r\n");
        // Also catches a name without a closing quote, since npos is greater than headerEnd.
        if (!piece.starts_with(partStart) || headerEnd == std::string::npos || nameEnd > headerEnd) return std::nullopt;
        // Further headers of the part are skipped. When a name comes twice, the later part wins.
        parts[piece.substr(partStart.size(), nameEnd - partStart.size())] = piece.substr(headerEnd + 4);
    }
    return parts;
}

bool CrashService::serves(const Request& request) const { return request.host == hosts::crashReports; }

ServerAnswer CrashService::answer(const Request& request) {
    if (request.path != "/crash/report" && request.path != "/crash/staging") return textAnswer(404, "No report goes here.");
    if (request.method != "POST" || !request.isSecure) return textAnswer(405, "Reports are posted, over HTTPS.");
    auto parts = partsOfForm(request);
    if (!parts || !parts->contains("prod") || !parts->contains("ver")) return textAnswer(400, "What has crashed?");
    // Extracting takes the minidump out of the parts, so that the fields stored below hold just
    // the small texts.
    const auto minidump = parts->extract("upload_file_minidump");
    if (!minidump || !minidump.mapped().starts_with("MDMP")) return textAnswer(400, "That is no minidump.");
    // Eight random bytes make an id of 16 hex digits.
    crashes.push_back({lowercaseHex(randomBytes(8)), *parts, minidump.mapped()});
    say("a crash report has come: " + crashes.back().id);
    return textAnswer(200, crashes.back().id + "\n");
}

Value CrashService::report() const {
    Array all;
    for (const Crash& crash : crashes) {
        Dictionary one{{"minidump", crash.minidump.size()}};
        // A value that isn't UTF-8 is reported as an empty text.
        for (const auto& [name, value] : crash.fields) one[name] = textFromUtf8(value).value_or("");
        all.emplace_back(one);
    }
    return Dictionary{{"crashes", all}};
}

}  // namespace dulm::services
