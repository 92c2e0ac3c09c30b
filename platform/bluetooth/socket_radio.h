#pragma once
#include "platform/bluetooth/radio.h"

namespace dulm {

/// The air between programs on one machine: a folder in which every device that can be connected to has a socket. The format
/// stands in docs/radio.md, so that a watch for it can be written in any language.
class SocketRadio : public BluetoothRadio {
public:
    SocketRadio(std::string air, std::string identifier);  // the folder, and who we are: a UUID
    ~SocketRadio() override;

    bool isPoweredOn() const override { return poweredOn_; }
    /// Off: every connection ends, and nobody is found or finds us.
    void setPoweredOn(bool on);
    void setListener(Role role, std::weak_ptr<BluetoothRadioListener> listener, QueueRef queue) override;
    void advertise(const RadioAdvertisement& advertisement) override;
    void stopAdvertising() override;
    void scan(bool enabled) override;
    void connect(const std::string& device) override;
    void disconnect(Role role, const std::string& device) override;
    bool send(Role role, const std::string& device, const Data& packet) override;

protected:
    void didMake() override;

private:
    struct Connection;
    using ConnectionRef = std::shared_ptr<Connection>;
    struct Ear {
        std::weak_ptr<BluetoothRadioListener> listener;
        QueueRef queue;
    };
    template <class F>
    void tell(Role role, F call);
    std::string socketOf(const std::string& device) const { return air_ + "/" + device + ".radio"; }
    void lookAround();
    void awaitConnections();
    void accept();
    void open(const std::string& device);
    void add(const ConnectionRef& connection);
    void receive(const ConnectionRef& connection);
    void meet(const ConnectionRef& connection, const std::string& packet);
    Job whileOpen(const ConnectionRef& connection, void (SocketRadio::*act)(const ConnectionRef&));
    void frame(Connection& connection, std::string_view packet);
    void flush(Connection& connection);
    void drain(const ConnectionRef& connection);
    void close(const ConnectionRef& connection);
    ConnectionRef find(Role role, const std::string& device);

    const std::string air_, identifier_;
    const QueueRef queue_ = Queue::serial("radio");
    Lock lock_;
    Ear ears_[2];
    RadioAdvertisement advertisement_;
    int listening_ = -1;
    std::shared_ptr<DescriptorWatch> accepting_;
    std::list<ConnectionRef> connections_;
    std::set<std::string> wanted_;
    bool scanning_ = false;
    std::atomic<bool> poweredOn_ = true;
    std::shared_ptr<Timer> looking_;
};

}  // namespace dulm
