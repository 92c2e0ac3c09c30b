#pragma once

namespace net {

constexpr int kAnyConnectionType = 0, kConnectionTypeCount = 14;

/// Counts a connection of that type, and once in a process that there was one.
void RecordConnectionTypeHistograms(int type);

/// Whether a connection was worth making. Recorded when it is reset or destroyed.
class SocketUseHistory {
public:
    SocketUseHistory() = default;
    SocketUseHistory(const SocketUseHistory&) = delete;
    ~SocketUseHistory() { Record(); }
    void Reset();  // the kinds of speculation stay

    void DidConnect() { was_ever_connected_ = true; }
    void DidCarryData() { has_carried_data_ = true; }
    void MarkFirstSpeculationKind() { is_first_kind_ |= !has_carried_data_; }
    void MarkSecondSpeculationKind() { is_second_kind_ |= !has_carried_data_; }
    bool HasCarriedData() const { return has_carried_data_; }

private:
    void Record() const;

    bool was_ever_connected_ = false, has_carried_data_ = false;
    bool is_first_kind_ = false, is_second_kind_ = false;
};

}  // namespace net
