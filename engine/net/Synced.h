#pragma once

#include "engine/base/Guarded.h"
#include "engine/net/Wire.h"
#include "engine/scene/Event.h"

#include <map>

// The state of a networked component. What the server sets travels when the frame ends. What a client sets is its own copy
// until the next change arrives. In a component that is not spawned these are plain values.
namespace engine {

class NetworkComponent;

namespace net {
class ComponentState;
}

namespace detail {

template <typename Class, typename T>
class VariableOf;

// A variable's place in its component's state.
struct SyncMark {
    net::ComponentState* State = nullptr;
    uint8_t Bit = 0;
    bool IsInHook = false;

    void Changed(const void* oldValue);
};

}  // namespace detail

template <typename T>
class SyncVar {
public:
    SyncVar() = default;
    SyncVar(T value) : value_(std::move(value)) {}
    SyncVar(const SyncVar& other) : value_(other.value_) {}

    SyncVar& operator=(T value) {
        if (value == value_) return *this;
        std::swap(value, value_);
        mark_.Changed(&value);
        return *this;
    }
    SyncVar& operator=(const SyncVar& other) { return *this = other.value_; }
    SyncVar& operator+=(const T& amount) { return *this = static_cast<T>(value_ + amount); }
    SyncVar& operator-=(const T& amount) { return *this = static_cast<T>(value_ - amount); }

    operator const T&() const { return value_; }
    const T& operator*() const { return value_; }
    const T* operator->() const { return &value_; }
    bool operator==(const T& other) const requires std::is_class_v<T> { return value_ == other; }

private:
    template <typename, typename>
    friend class detail::VariableOf;
    T value_{};  // first, so that the variable's address is its value's: fields rely on it
    detail::SyncMark mark_;
};

enum class SyncChange : uint8_t {
    Added,
    Set,
    Removed,
    Reset,  // it was cleared, or filled anew as a whole
};

// Sends its changes one by one.
class SyncCollection {
public:
    SyncCollection() = default;
    SyncCollection(const SyncCollection&) = delete;

protected:
    ~SyncCollection() = default;
    bool IsSent() const;
    bool IsCopy() const;
    void Record(const NetWriter& change);

private:
    friend class net::ComponentState;
    virtual void WriteAll(NetWriter& out) const = 0;
    virtual void ReadAll(NetReader& in) = 0;
    virtual void ReadChange(NetReader& in) = 0;
    virtual void ReportReset() = 0;

    net::ComponentState* state_ = nullptr;
    NetWriter changes_;  // of this frame
    size_t known_ = 0;   // on a client: so many bytes of the next changes were already in the full state
};

namespace detail {

// What lists and dictionaries share. `Container` is changed only by `Apply`, on both sides.
template <typename Container, typename Key, typename Value>
class SyncContainer : public SyncCollection {
public:
    struct Change {
        SyncChange What = SyncChange::Reset;
        Key At{};
        Value Old{}, New{};
    };
    Event<const Change&> OnChanged;  // wherever it changes: on the server too

    void Clear() { Make({}); }
    size_t size() const { return items_.size(); }
    bool empty() const { return items_.empty(); }
    auto begin() const { return items_.begin(); }
    auto end() const { return items_.end(); }

protected:
    ~SyncContainer() = default;
    virtual void Apply(Change& change) = 0;  // fills in the old value; throws std::out_of_range and changes nothing

    void Make(Change change) {
        NetWriter sent;
        if (IsSent()) {
            sent.Write(change.What);
            if (change.What != SyncChange::Reset) sent.Write(change.At);
            if (HasValue(change.What)) sent.Write(change.New);
        }
        if (IsCopy() && !servers_) servers_ = items_;
        Apply(change);
        if (IsSent()) Record(sent);
        Report(change);
    }

    Container items_;

private:
    static bool HasValue(SyncChange what) { return what == SyncChange::Added || what == SyncChange::Set; }

    void WriteAll(NetWriter& out) const override {
        out.Write(static_cast<int32_t>(items_.size()));
        for (const auto& item : items_) {
            if constexpr (IsWireArray<Container>) out.Write(item);
            else out.Write(item.first, item.second);
        }
    }
    void ReadAll(NetReader& in) override {
        servers_.reset();
        items_.clear();
        for (auto count = in.Read<int32_t>(); count > 0; --count) {
            if constexpr (IsWireArray<Container>) items_.push_back(in.Read<Value>());
            else in.ReadInto(items_[in.Read<Key>()]);
        }
    }
    void ReadChange(NetReader& in) override {
        Change change{in.Read<SyncChange>()};
        if (change.What != SyncChange::Reset) in.ReadInto(change.At);
        if (HasValue(change.What)) in.ReadInto(change.New);
        const bool wasOwnCopy = servers_.has_value();
        if (wasOwnCopy) items_ = *std::exchange(servers_, std::nullopt);
        Apply(change);
        Report(wasOwnCopy ? Change() : change);
    }
    void ReportReset() override { Report({}); }
    void Report(const Change& change) {
        RunGuarded("A listener to a list or dictionary", [&] { OnChanged(change); });
    }

    std::optional<Container> servers_;  // what the server has, while a client has changed its copy
};

}  // namespace detail

// An index that is out of range throws std::out_of_range.
template <typename T>
class SyncList final : public detail::SyncContainer<std::vector<T>, int32_t, T> {
public:
    using Change = typename SyncList::SyncContainer::Change;

    const T& operator[](int index) const { return this->items_.at(index); }
    void Add(T item) { Insert(static_cast<int>(this->size()), std::move(item)); }
    void Insert(int index, T item) { this->Make({.What = SyncChange::Added, .At = index, .New = std::move(item)}); }
    void Set(int index, T item) {
        if (!((*this)[index] == item)) this->Make({.What = SyncChange::Set, .At = index, .New = std::move(item)});
    }
    void RemoveAt(int index) { this->Make({.What = SyncChange::Removed, .At = index}); }

private:
    void Apply(Change& change) override {
        std::vector<T>& items = this->items_;
        if (change.What == SyncChange::Reset) return items.clear();
        if (change.What == SyncChange::Added) {
            if (change.At < 0 || change.At > std::ssize(items)) throw std::out_of_range("a list has no such place");
            items.insert(items.begin() + change.At, change.New);
        } else {
            change.Old = std::exchange(items.at(change.At), change.New);
            if (change.What == SyncChange::Removed) items.erase(items.begin() + change.At);
        }
    }
};

// Sorted by key.
template <typename Key, typename Value>
class SyncDictionary final : public detail::SyncContainer<std::map<Key, Value>, Key, Value> {
public:
    using Change = typename SyncDictionary::SyncContainer::Change;

    const Value* Find(const Key& key) const {
        const auto found = this->items_.find(key);
        return found == this->items_.end() ? nullptr : &found->second;
    }
    void Set(const Key& key, Value value) {
        const Value* present = Find(key);
        if (present && *present == value) return;
        this->Make({.What = present ? SyncChange::Set : SyncChange::Added, .At = key, .New = std::move(value)});
    }
    void Remove(const Key& key) {
        if (Find(key)) this->Make({.What = SyncChange::Removed, .At = key});
    }

private:
    void Apply(Change& change) override {
        if (change.What == SyncChange::Reset) return this->items_.clear();
        change.Old = std::exchange(this->items_[change.At], change.New);
        if (change.What == SyncChange::Removed) this->items_.erase(change.At);
    }
};

}  // namespace engine
