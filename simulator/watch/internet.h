#pragma once
#include "simulator/watch/data_store.h"

namespace dulm::watch {

/// The watch's way to the internet, through the phone: connections, and the addresses of hosts. Lives on the watch's queue.
class Internet : public NSObject {
public:
    using Address = std::array<uint8_t, 4>;
    struct Connection {
        std::function<void(const Data& data)> onData;
        std::function<void()> onClosed;  // by the server, the phone or ourselves
    };

    /// Before the watch is started.
    explicit Internet(std::shared_ptr<DataStore> calls) : calls_(std::move(calls)) {}

    int32_t open(const Address& address, int32_t port, Connection connection);  // answers its number
    void open(int32_t number, const Address& address, int32_t port, Connection connection);
    void write(int32_t number, const Data& data);
    void close(int32_t number);
    void resolve(const std::string& host, std::function<void(const Address& address)> resolved);  // 0.0.0.0: there is none

    /// A page of a web server, with its headers; empty when nothing came of it.
    void fetch(const std::string& host, int32_t port, const std::string& path, std::function<void(const std::string& page)> fetched);

    void send(const Data& payload);  // whatever one likes

protected:
    void didMake() override;

private:
    struct Stream {
        Connection connection;
        int64_t awaited = 0;  // number of the next chunk
    };
    void receive(const Data& payload);
    void receiveAnswer(const Data& answer);
    void tell(const std::string& what) {
        if (calls_->onEvent) calls_->onEvent(what);
    }

    const std::shared_ptr<DataStore> calls_;
    std::map<int32_t, Stream> streams_;
    std::map<uint16_t, std::function<void(const Address&)>> questions_;
    int32_t opened_ = 0;
    uint16_t asked_ = 0;
};

}  // namespace dulm::watch
