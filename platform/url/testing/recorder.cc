/*
 * Turns the callbacks of a URL session into one line of text that a test can compare, such as
 * "response 200, data, complete". What concerns a task goes through note(), which begins a new
 * record as soon as a different task speaks. Where the session waits for a decision, the test's
 * own function gives it, or a default does if none is set.
 */
#include "platform/url/testing/recorder.h"

#include "platform/storage/file_manager.h"

namespace dulm {

/// Of several equal events in a row, the first counts: how bytes are cut into pieces is nobody's business.
void Recorder::note(const Task& task, const std::string& event) {
    // Another task wipes the record, while file and completed keep what the earlier task left
    // there.
    if (about_ != task) {
        about_ = task;
        events = data = last_ = "";
    }
    if (std::exchange(last_, event) != event) events += (events.empty() ? "" : ", ") + event;
}

void Recorder::willPerformHTTPRedirection(const Session&, const Task& task, const std::shared_ptr<NSHTTPURLResponse>& response,
                                          const std::shared_ptr<NSURLRequest>& next, const RedirectCompletion& completion) {
    note(task, "redirect " + std::to_string(response->statusCode));
    // A function that the test sets takes over the duty to call completion; without one the
    // redirect is followed.
    onRedirect ? onRedirect(next, completion) : completion(next);
}

void Recorder::didReceiveChallenge(const Session&, const Task& task, const NSURLAuthenticationChallenge& challenge,
                                   const ChallengeCompletion& completion) {
    note(task, "challenge " + std::to_string(challenge.previousFailureCount));
    onChallenge ? onChallenge(challenge, completion) : completion(NSURLSessionAuthChallengePerformDefaultHandling, nullptr);
}

void Recorder::needNewBodyStream(const Session&, const Task& task, const StreamCompletion& completion) {
    note(task, "stream");
    onBodyStream ? onBodyStream(completion) : completion(nullptr);
}

// The byte counts are left out of the event, so that progress reported in ten steps running still
// reads as one "sent".
void Recorder::didSendBodyData(const Session&, const Task& task, int64_t, int64_t, int64_t) { note(task, "sent"); }

void Recorder::didReceiveResponse(const Session&, const Task& task, const std::shared_ptr<NSURLResponse>& response,
                                  const ResponseCompletion& completion) {
    note(task, "response " + std::to_string(statusCodeOf(response)));
    onResponse ? onResponse(completion) : completion(NSURLSessionResponseAllow);
}

void Recorder::didBecomeDownloadTask(const Session&, const Task& task, const std::shared_ptr<NSURLSessionDownloadTask>& download) {
    note(task, "download");
    // The download carries on the same load under a new task. Without this line its first event
    // would look like a stranger's and wipe what was noted so far.
    about_ = download;
}

void Recorder::didReceiveData(const Session&, const Task& task, const Data& piece) {
    note(task, "data");
    // Must come after note(), which may just have emptied data for a new task. Pieces whose event
    // was dropped as a repeat are still added.
    data += piece.view();
}

void Recorder::didWriteData(const Session&, const Task& task, int64_t, int64_t, int64_t) { note(task, "written"); }

void Recorder::didResumeAtOffset(const Session&, const Task& task, int64_t offset, int64_t expected) {
    note(task, "resumed at " + std::to_string(offset) + " of " + std::to_string(expected));
}

void Recorder::didFinishDownloadingToURL(const Session&, const Task& task, const NSURL& url) {
    note(task, "file");
    // A file that can't be read gives the same empty string as an empty one.
    file = NSFileManager::defaultManager().read(url.path()).valueOr({}).string();
}

void Recorder::didCompleteWithError(const Session&, const Task& task, const NSError& error) {
    // Success leaves the bare word; an error with the code -1005 gives "complete -1005".
    note(task, "complete" + (error ? " " + std::to_string(error.code()) : ""));
    completed = task;
}

}  // namespace dulm
