/*
 * Turns bytes into text and waits for a download with a time limit. The download runs on the
 * global queue and reports through a shared record; its lock guards the result and the flag, and
 * the caller sleeps on its condition until the flag is set or the time is up.
 */
#include "foundation/categories/data_text.h"

#include "platform/dispatch/with_answer.h"

namespace dulm {

std::optional<std::string> bxr_stringWithEncoding(const Data& data, NSStringEncoding encoding) {
    if (encoding == NSUTF8StringEncoding) return textFromUtf8(data.view());
    std::string text;
    for (uint8_t byte : data) {
        if (encoding == NSASCIIStringEncoding && byte >= 0x80) return std::nullopt;
        // Each Latin-1 byte is its own code point: 0xE9 becomes U+00E9, two bytes in UTF-8.
        appendUtf8(text, byte);
    }
    return text;
}

std::optional<Data> jeu_dataWithContentsOfURL(const std::string& url, Duration timeout) {
    struct Download {  // shared, since it may outlive the waiting
        Lock lock;
        Condition change;
        bool ended = false;
        std::optional<Data> data;
    };
    auto download = std::make_shared<Download>();
    // Captures by value, as the caller may have returned before this ends.
    Process::current().global->async([download, url] {
        const auto& read = shared<URLContents>().read;
        auto data = read ? resultOf([&] { return read(url); }).valueOr(std::nullopt) : std::nullopt;
        std::lock_guard guard(download->lock);
        download->data = std::move(data);
        download->ended = true;
        download->change.wakeAll();
    });
    std::lock_guard guard(download->lock);
    download->change.wait(download->lock, timeout, [&] { return download->ended; });
    return download->data;
}

}  // namespace dulm
