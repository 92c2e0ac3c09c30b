#pragma once
#include "simulator/watch/apps/app.h"
#include "simulator/watch/apps/page_server.h"
#include "simulator/watch/internet.h"

namespace dulm::watch {

/// "fetch" gets a page through the phone, from a server beside the watch. Reports the "page" once it has come.
class Browser : public App {
public:
    explicit Browser(const std::shared_ptr<DataStore>& store) : App(store, "browser"), internet_(make<Internet>(store)) {}

    bool act(const std::string& deed, const Value&) override {
        if (deed != "fetch") return false;
        page_.clear();
        internet_->fetch("localhost", server_->port(), "/", weakly(this, [this](const std::string& answer) { show(answer); }));
        return true;
    }
    Value report() const override { return Dictionary{{"page", page_}}; }

private:
    void show(const std::string& answer) {
        const size_t endOfHead = answer.find("\r\n\r\n");
        if (endOfHead == std::string::npos) return say("no page came through the phone");
        page_ = answer.substr(endOfHead + 4);
        say("fetched a page through the phone: " + page_);
    }

    const std::shared_ptr<Internet> internet_;
    const std::shared_ptr<PageServer> server_ = make<PageServer>("Hello, watch!");
    std::string page_;
};

}  // namespace dulm::watch
