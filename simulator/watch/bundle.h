#pragma once
#include <map>

#include "messages/link/data_bundle.proto.h"
#include "platform/base/data.h"

namespace dulm::watch {

/// The payload of a call: named values.
class Bundle {
public:
    using Type = BFZDataBundle_Field_TypedValue_Type;
    using Value = BFZDataBundle_Field_TypedValue_Value;

    Bundle() = default;
    explicit Bundle(const Data& payload) : message_(parseFromData<BFZDataBundle>(payload)) {}

    Bundle& add(const std::string& name, int32_t value) {
        return put(name, Type::Int, [&](auto& v) { v.setValueInt(value); });
    }
    Bundle& add(const std::string& name, int64_t value) {
        return put(name, Type::Long, [&](auto& v) { v.setValueLong(value); });
    }
    Bundle& add(const std::string& name, const Data& value) {
        return put(name, Type::ByteArray, [&](auto& v) { v.setValueByteArray(value); });
    }
    Bundle& add(const std::string& name, const std::string& value) {
        return put(name, Type::String, [&](auto& v) { v.setValueString(value); });
    }
    Bundle& addBoolean(const std::string& name, bool value) {
        return put(name, Type::Boolean, [&](auto& v) { v.setValueBoolean(value); });
    }
    Bundle& addDouble(const std::string& name, double value) {
        return put(name, Type::Double, [&](auto& v) { v.setValueDouble(value); });
    }
    Bundle& addAssetIndex(const std::string& name, int64_t index) {
        return put(name, Type::AssetIndex, [&](auto& v) { v.setValueAssetIndex(index); });
    }
    Bundle& addNested(const std::string& name, const Bundle& inner) {
        return put(name, Type::DataBundle, [&](auto& v) { v.setValueDataBundleArray(inner.message_->fieldArray().vector()); });
    }
    Bundle& add(const std::string& name, const std::vector<Bundle>& list) {
        return put(name, Type::ArrayList, [&](auto& v) {
            for (const Bundle& one : list) {
                const auto element = make<BFZDataBundle_Field_TypedValue>();
                element->setType(Type::DataBundle);
                element->value()->setValueDataBundleArray(one.message_->fieldArray().vector());
                v.valueArrayListArray().add(element);
            }
        });
    }
    Data payload() const { return message_->data(); }

    /// Of a missing field everything is 0 and empty.
    std::shared_ptr<Value> operator[](std::string_view name) const {
        for (auto&& field : message_->fieldArray())
            if (field->name() == name) return field->typedValue()->value();
        return make<Value>();
    }
    Bundle nested(std::string_view name) const {
        Bundle inner;
        inner.message_->setFieldArray((*this)[name]->valueDataBundleArray().vector());
        return inner;
    }
    std::vector<Bundle> list(std::string_view name) const {
        std::vector<Bundle> all;
        for (auto&& element : (*this)[name]->valueArrayListArray().vector())
            all.emplace_back().message_->setFieldArray(element->value()->valueDataBundleArray().vector());
        return all;
    }

private:
    template <class F>
    Bundle& put(const std::string& name, Type type, F set) {
        auto field = make<BFZDataBundle_Field>();
        field->setName(name);
        field->typedValue()->setType(type);
        set(*field->typedValue()->value());
        message_->fieldArray().add(field);
        return *this;
    }
    std::shared_ptr<BFZDataBundle> message_ = make<BFZDataBundle>();
};

}  // namespace dulm::watch
