#pragma once
#include <map>
#include <memory>

namespace net {

/// Lets others hang objects on this one, which die with it. A key is the address of some constant of theirs.
class SupportsUserData {
public:
    class Data {
    public:
        virtual ~Data() = default;
    };

    virtual ~SupportsUserData() = default;
    void SetUserData(const void* key, std::unique_ptr<Data> data) { user_data_[key] = std::move(data); }  // null takes it away
    Data* Find(const void* key) const {
        const auto found = user_data_.find(key);
        return found == user_data_.end() ? nullptr : found->second.get();
    }

private:
    std::map<const void*, std::unique_ptr<Data>> user_data_;
};

}  // namespace net
