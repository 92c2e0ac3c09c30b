#pragma once
#include "net/base/testing/await.h"
#include "net/base/testing/recording_net_log.h"
#include "net/dns/testing/scripted_host_resolver.h"
#include "net/dns/testing/scripted_network_change_notifier.h"
#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/metrics/statistics_recorder.h"
#include "net/socket/pool/client_socket_handle.h"
#include "net/socket/tcp/transport_connect_job.h"
#include "net/socket/testing/scripted_socket.h"
#include "platform/dispatch/testing/world.h"
#include "platform/sockets/testing/memory_network.h"

namespace net {

/// The result of one operation, whether it came at once or later: `outcome = socket.Connect(outcome.Callback());`
struct Outcome {
    int result = ERR_IO_PENDING;
    CompletionCallback Callback() {
        return [this](int later) { result = later; };
    }
    void operator=(int at_once) { result = at_once; }
};

/// Somebody who asks a pool for a socket.
struct PoolClient {
    ClientSocketHandle handle;
    Outcome outcome;

    template <class Pool>
    int Ask(Pool& pool, const std::string& group, const typename Pool::Params& params, PriorityLevel priority = LOW) {
        outcome = handle.Init(group, std::make_shared<typename Pool::Params>(params), priority, outcome.Callback(), &pool, {});
        return outcome.result;
    }
    int result() const { return outcome.result; }
    bool IsPending() const { return result() == ERR_IO_PENDING; }
};

/// A simulated world whose main thread is the network thread, with all that sockets and pools stand on.
struct SocketWorld : dulm::SimulatedWorld {
    explicit SocketWorld(int seed = 0) : dulm::SimulatedWorld(seed) {
        loop.Attach();
        StatisticsRecorder::Initialize();
        dulm::Network::setCurrent(network);
    }

    MessageLoop loop;
    const std::shared_ptr<dulm::MemoryNetwork> network = dulm::make<dulm::MemoryNetwork>();
    RecordingNetLog log;
    ScriptedNetworkChangeNotifier notifier;
    ScriptedHostResolver resolver;
    ScriptedSocketFactory sockets;

    TransportServices Scripted() { return {&resolver, &sockets, &log}; }

    /// Those of each such entry in the log, as JSON.
    std::vector<std::string> Logged(NetLogEventType type, NetLogEventPhase phase = NetLogEventPhase::PHASE_NONE) const {
        std::vector<std::string> parameters;
        for (const auto& entry : log.Entries())
            if (entry.type == type && entry.phase == phase) parameters.push_back(entry.parameters);
        return parameters;
    }
};

// For any world, like `Await`.

int AwaitConnect(auto& world, ByteStreamSocket& socket) {
    return Await(world, [&](CompletionCallback callback) { return socket.Connect(callback); });
}

int AwaitWrite(auto& world, SocketBase& socket, const std::string& bytes) {
    return Await(world, [&](CompletionCallback callback) {
        return socket.Write(std::make_shared<StringIOBuffer>(bytes), int(bytes.size()), callback);
    });
}

/// The bytes of one read, or the name of its error.
std::string AwaitRead(auto& world, SocketBase& socket, int length = 1000) {
    const auto buffer = std::make_shared<IOBuffer>(size_t(length));
    const int result = Await(world, [&](CompletionCallback callback) { return socket.Read(buffer, length, callback); });
    return result < 0 ? NetErrorShortName(result) : std::string(buffer->data(), size_t(result));
}

}  // namespace net
