#pragma once
#include <unordered_map>

#include "platform/dispatch/process.h"

namespace dulm {

/// How a table holds its keys or its values. Strong and weak keys are compared by identity, copied ones by equality.
enum class MZRMapTableOption { Strong = 0, Weak = 1, Copy = 2 };

/// A dictionary that may hold its members weakly: an entry leaves at the moment its weakly held key or value dies, on
/// whatever thread that happens. May be used from several threads; keeps the order of insertion.
class MZRMapTable : public NSObject {
public:
    using Option = MZRMapTableOption;
    explicit MZRMapTable(Option keyOptions = Option::Strong, Option valueOptions = Option::Strong)
        : keyOptions(keyOptions), valueOptions(valueOptions) {}
    ~MZRMapTable() override { removeAllObjects(); }

    size_t count() const;
    Value objectForKey(const Value& key) const;  // null when there is none
    void setObject(const Value& object, const Value& key);
    void removeObjectForKey(const Value& key);
    void removeAllObjects();
    std::vector<Value> allKeys() const;
    std::vector<Value> allValues() const;

    const Option keyOptions, valueOptions;

private:
    struct Held {  // a key or a value
        Value strong;
        std::weak_ptr<NSObject> weak;
        const void* guard = nullptr;  // the key of the guard attached to the weakly held object
        Value get() const { return guard ? Value(weak.lock()) : strong; }
        void letGo();
    };
    struct Cell {
        Held key, value;
        size_t hash;
    };
    struct ReferenceGuard;
    using Cells = std::map<uint64_t, Cell>;  // in the order of insertion
    Held hold(const Value& value, Option option, uint64_t id);
    size_t hashOf(const Value& key) const;
    Cells::const_iterator find(const Value& key) const;
    Cells::node_type take(uint64_t id);
    static void letGo(Cells::node_type gone);  // outside the lock

    mutable Lock lock_;
    Cells cells_;
    std::unordered_multimap<size_t, uint64_t> byHash_;
    uint64_t added_ = 0;
};

/// Two objects as one value; either may be null.
class MZRPair : public NSObject {
public:
    MZRPair(Value first, Value second) : first(std::move(first)), second(std::move(second)) {}
    bool isEqual(const NSObject& other) const override;
    size_t hash() const override;
    std::string description() const override;
    const Value first, second;
};

}  // namespace dulm
