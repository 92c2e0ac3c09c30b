#pragma once
#include "platform/base/data.h"
#include "platform/dispatch/process.h"
#include "platform/web/engine/layout.h"

namespace dulm {

/// What has come for a page by now, for another thread.
struct KnownResources : WebResources {
    std::map<std::string, std::shared_ptr<UIImage>> pictures;  // by their addresses; null where there will be none
    std::map<std::string, std::string> sheets;
    std::shared_ptr<UIImage> picture(const NSURL& url) override;
    bool isPictureLost(const NSURL& url) override;
    const std::string* styleSheet(const NSURL& url) override;
};

/// Reads and lays out pages in a program of its own first, which ends when one takes too much time or memory, or breaks it: whatever a page
/// does, it does there. That program, `page-trial`, lies beside the running one. It is started at once, so that no page waits for it, tries
/// one page after the other, and goes with the trial. Lives on its queue.
class PageTrial : public NSObject {
public:
    /// How far the page got. In simulated worlds it isn't tried. Where the program can't be started, it counts as readable.
    enum Outcome : uint8_t { NotTried, NotReadable, Readable, LaidOut };

    /// Everything that a layout depends on. Of pictures that is the size.
    struct Page {
        std::string html;
        NSURL url;
        CGSize view;
        std::shared_ptr<KnownResources> resources;
        Data bytes() const;
        static Page fromBytes(const Data& bytes);
    };

    ~PageTrial() override;
    const QueueRef queue = Queue::serial("trial of a page");
    void run(const Page& page, std::function<void(Outcome)> done);  // the next one after `done`
    /// From any queue: nobody waits for the outcome any more.
    static void end(std::shared_ptr<PageTrial>& trial);

protected:
    void didMake() override;

private:
    void start();
    void stop();
    bool send(const Data& page) const;
    void hear();
    int line_ = -1;
    pid_t program_ = 0;
    Outcome reached_ = NotTried;
    std::function<void(Outcome)> done_;
    std::shared_ptr<DescriptorWatch> hearing_;
};

}  // namespace dulm
