#pragma once

#include <memory>

namespace engine {

// A reference-counted pointer to an immutable record; any thread may copy it. A rebuild swaps the whole record, so no reader
// sees half of a change.
template <typename T>
class RecordRef {
public:
    RecordRef() = default;
    explicit RecordRef(std::shared_ptr<const T> record) : record_(std::move(record)) {}

    const T& operator*() const { return *record_; }
    const T* operator->() const { return record_.get(); }
    const T* Get() const { return record_.get(); }
    explicit operator bool() const { return record_ != nullptr; }
    friend bool operator==(const RecordRef&, const RecordRef&) = default;  // the same record

private:
    std::shared_ptr<const T> record_;
};

template <typename T>
RecordRef<T> MakeRecord(T record) {
    return RecordRef<T>(std::make_shared<const T>(std::move(record)));
}

}  // namespace engine
