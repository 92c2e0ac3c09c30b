/*
 * Plays the web server for certificate and OCSP requests. NewRequest makes a Fetch; its Start
 * records the question, calls the test's `answer` and reports back through a timer, after which
 * the delegate reads the body piece by piece. The fetches update counters in the fetcher, which
 * must therefore outlive them.
 */
#pragma once
#include <functional>

#include "net/cert/certificate_fetcher.h"
#include "net/runtime/timer.h"

namespace net {

/// A web server for verifications: a test's function answers. Needs a message loop.
class ScriptedCertificateFetcher : public CertificateFetcher {
public:
    struct Question {
        std::string method;
        QURL url;
        std::vector<std::pair<std::string, std::string>> headers;
        std::string body;
        int load_flags;
    };
    struct Answer {
        int code = 200;
        std::string mime_type, body;
        int error = OK;         // in place of an answer
        int error_at_end = OK;  // in place of the body's end
        QURL redirect;          // first
        Duration delay;
    };
    std::function<Answer(const Question&)> answer = [](const Question&) { return Answer{.code = 404}; };
    std::vector<Question> questions;
    // Counts the fetches that exist, from construction to destruction, whether started or not.
    int running = 0;
    size_t bytes_read = 0;

    std::unique_ptr<CertificateFetch> NewRequest(CertificateFetchOrder order, CertificateFetch::Delegate* delegate) override {
        return std::make_unique<Fetch>(this, std::move(order), delegate);
    }

private:
    class Fetch : public CertificateFetch {
    public:
        Fetch(ScriptedCertificateFetcher* fetcher, CertificateFetchOrder order, Delegate* delegate)
            : fetcher_(fetcher), order_(std::move(order)), delegate_(delegate) {
            ++fetcher_->running;
        }
        ~Fetch() override { --fetcher_->running; }

        void Start() override {
            Question question{order_.method, order_.url, order_.headers, ReadUpload(), order_.load_flags};
            fetcher_->questions.push_back(question);
            answer_ = fetcher_->answer(question);
            timer_.Start(answer_.delay, [this] {
                if (!answer_.redirect.IsEmpty()) {
                    // The delegate may destroy this fetch during the redirect, after which no
                    // member may be touched. So the fetcher's address is kept in a local variable,
                    // and a count that fell, say from 1 to 0, shows that the fetch is gone.
                    const int before = fetcher_->running;
                    ScriptedCertificateFetcher* const fetcher = fetcher_;
                    delegate_->OnReceivedRedirect(answer_.redirect);
                    if (fetcher->running < before) return;  // it was destroyed
                }
                delegate_->OnResponseStarted(answer_.error);
            });
        }

        /// Every other read has to wait.
        int Read(std::shared_ptr<IOBuffer> buffer, int length) override {
            // The flag flips with each call: the first read returns at once, the second goes
            // through the timer, and so on, so that callers meet both paths.
            if (!std::exchange(waits_, !waits_)) return Take(*buffer, length);
            timer_.Start({}, [=, this] { delegate_->OnReadCompleted(Take(*buffer, length)); });
            return ERR_IO_PENDING;
        }

        int GetResponseCode() const override { return answer_.code; }
        std::string GetMimeType() const override { return answer_.mime_type; }
        std::string GetRawHeaders() const override { return ""; }

    private:
        int Take(IOBuffer& buffer, int length) {
            // Reading a body of 5000 bytes in blocks of 4096 gives 4096, then 904, then 0, and it
            // is the 0 that turns into `error_at_end`.
            const size_t count = answer_.body.copy(buffer.data(), size_t(length), position_);
            position_ += count;
            fetcher_->bytes_read += count;
            return count ? int(count) : answer_.error_at_end;
        }
        std::string ReadUpload() const {
            if (!order_.upload || order_.upload->Initialize(nullptr) != OK) return "";
            const auto buffer = std::make_shared<IOBuffer>(size_t(order_.upload->TotalSize()));
            return {buffer->data(), size_t(order_.upload->ReadBody(buffer, int(order_.upload->TotalSize()), nullptr))};
        }

        ScriptedCertificateFetcher* const fetcher_;
        const CertificateFetchOrder order_;
        Delegate* const delegate_;
        Answer answer_;
        size_t position_ = 0;
        bool waits_ = false;
        OneShotTimer timer_;
    };
};

}  // namespace net
