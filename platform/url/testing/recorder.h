/*
 * Lets a test follow a URL session from the outside: it gives the object to the session as
 * delegate, sets the functions whose answers matter to it, and afterwards compares the strings and
 * counters. The record covers one task at a time, and a load that turns into a download counts as
 * the same one.
 */
#pragma once
#include "platform/url/session.h"

namespace dulm {

/// A delegate that writes down what it hears of the last task, and answers as the test says.
class Recorder : public NSObject, public NSURLSessionDelegate {
public:
    std::string events, data;
    // Set at the end of a task whether it failed or not; the error's code is found in events.
    std::shared_ptr<NSURLSessionTask> completed;
    std::string file;  // the content of the downloaded one
    // These belong to the session and not to a task, so they bypass note(): they don't show up in
    // events and no new task resets them.
    int invalidated = 0, finishedBackgroundEvents = 0;
    // Each of these four may stay empty, and then the default in the matching method answers. One
    // that is set has to call the completion itself.
    std::function<void(const std::shared_ptr<NSURLRequest>&, const RedirectCompletion&)> onRedirect;
    std::function<void(const NSURLAuthenticationChallenge&, const ChallengeCompletion&)> onChallenge;
    std::function<void(const StreamCompletion&)> onBodyStream;
    std::function<void(const ResponseCompletion&)> onResponse;

    void willPerformHTTPRedirection(const Session&, const Task& task, const std::shared_ptr<NSHTTPURLResponse>& response,
                                    const std::shared_ptr<NSURLRequest>& next, const RedirectCompletion& completion) override;
    void didReceiveChallenge(const Session&, const Task&, const NSURLAuthenticationChallenge&, const ChallengeCompletion&) override;
    void needNewBodyStream(const Session&, const Task&, const StreamCompletion&) override;
    void didSendBodyData(const Session&, const Task&, int64_t now, int64_t total, int64_t expected) override;
    void didReceiveResponse(const Session&, const Task&, const std::shared_ptr<NSURLResponse>&, const ResponseCompletion&) override;
    void didBecomeDownloadTask(const Session&, const Task&, const std::shared_ptr<NSURLSessionDownloadTask>&) override;
    void didReceiveData(const Session&, const Task&, const Data&) override;
    void didWriteData(const Session&, const Task&, int64_t now, int64_t total, int64_t expected) override;
    void didResumeAtOffset(const Session&, const Task&, int64_t offset, int64_t expected) override;
    void didFinishDownloadingToURL(const Session&, const Task&, const NSURL& file) override;
    void didCompleteWithError(const Session&, const Task&, const NSError&) override;
    void didBecomeInvalidWithError(const Session&, const NSError&) override { ++invalidated; }
    void URLSessionDidFinishEventsForBackgroundURLSession(const Session&) override { ++finishedBackgroundEvents; }

private:
    void note(const Task& task, const std::string& event);
    // Holding the task, and not just its address, keeps a later task from getting the same address
    // and passing for this one.
    std::shared_ptr<NSURLSessionTask> about_;
    std::string last_;
};

}  // namespace dulm
