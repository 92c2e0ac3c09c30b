#pragma once
#include "platform/dispatch/queue.h"
#include "tag_manager/data_layer/data_layer.h"

namespace dulm {

/// Keeps the data layer's entries in a database of the library folder until their time has passed; when it is full, the oldest go.
/// May be called on any thread, and works on a serial queue of its own, where the file is open only during one operation.
class TAGDataLayerPersistentStoreImpl : public NSObject, public TAGDataLayerPersistentStore {
public:
    explicit TAGDataLayerPersistentStoreImpl(std::string databaseName = "quemba_tagmanager.db", int64_t maxNumStoredItems = 2000);

    void saveKeyValues(const std::vector<TAGKeyValue>& keyValues, uint64_t lifetimeInMillis) override;
    void loadSaved(Callback onKeyValuesLoaded) override;
    void clearKeysWithPrefix(const std::string& prefix) override;

private:
    const std::string databaseName_;
    const int64_t maxNumStoredItems_;
    const QueueRef operationQueue_ = Queue::serial("com.quemba.tagmanager.data-layer-store");
};

}  // namespace dulm
