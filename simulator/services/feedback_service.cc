/*
 * Receives bug reports as protocol buffer messages, posted to one path of the search host, and
 * sums them up on demand. A request has to pass a row of checks, each with an HTTP status of its
 * own, and only then joins the shared list. The summary reads that list without checking again, so
 * it relies on what was verified on the way in.
 */
#include "simulator/services/feedback_service.h"

#include "foundation/config/hosts.h"
#include "messages/feedback/common.proto.h"
#include "messages/feedback/image_data.proto.h"
#include "platform/base/encoding.h"
#include "platform/graphics/image.h"

namespace dulm::services {

static std::shared_ptr<UFMMobileBugReport> bugReportFromBody(const std::string& body) {
    // The parser throws on bytes that are no such message. Null stands for that, and answer()
    // turns it into a 400.
    try {
        return parseFromData<UFMMobileBugReport>(Data(body));
    } catch (const NSException&) { return nullptr; }
}

static bool isScreenshot(UFMImage& image) {
    // The content is base64 text. The declared type isn't enough: the bytes must also decode to a
    // picture.
    const auto png = bytesFromBase64(image.content().view());
    return image.mimeType() == "image/png" && png && UIImage::imageWithData(Data(*png));
}

bool FeedbackService::serves(const Request& request) const { return request.host == hosts::search && request.path == "/feedback/submit"; }

ServerAnswer FeedbackService::answer(const Request& request) {
    if (request.method != "POST" || !request.isSecure) return textAnswer(405, "Feedback is posted, over HTTPS.");
    if (request.fields.value("Content-Type") != "application/x-protobuf") return textAnswer(415, "Feedback is a message.");
    const auto heard = bugReportFromBody(request.body);
    if (!heard || !heard->isInitialized()) return textAnswer(400, "That is no whole report.");
    const auto feedback = heard->mobileData()->userInitiatedFeedbackData();
    if (feedback->hasScreenshot() && !isScreenshot(*feedback->screenshot())) return textAnswer(400, "That is no screenshot.");
    reports.push_back(heard);
    say(format("feedback has come; files with it: %d", feedback->productSpecificBinaryDataArray().size()));
    return textAnswer(200, "");
}

Value FeedbackService::report() const {
    Array all;
    for (const auto& one : reports) {
        const auto feedback = one->mobileData()->userInitiatedFeedbackData();
        Dictionary files;
        for (auto&& file : feedback->productSpecificBinaryDataArray()) files[file->name()] = file->data_p().size();
        // The screenshot's size counts base64 characters, not bytes of the picture: 3 bytes count
        // as 4.
        all.emplace_back(Dictionary{{"description", one->commonData()->description_p()},
                                    {"email", one->commonData()->userEmail()},
                                    {"log", one->mobileData()->systemData()->systemLog().size()},
                                    {"screenshot", feedback->screenshot()->content().size()},
                                    {"files", files}});
    }
    return Dictionary{{"reports", all}};
}

}  // namespace dulm::services
