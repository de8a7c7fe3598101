#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace engine {

// An ordered list of pointers, for what exists by the million: it takes 16 bytes, and a single pointer no memory beside.
template <typename T>
class PointerList {
public:
    PointerList() = default;
    PointerList(const PointerList&) = delete;
    PointerList& operator=(const PointerList&) = delete;
    ~PointerList() {
        if (room_ > 1) delete[] many_;
    }

    T** begin() { return room_ > 1 ? many_ : &one_; }
    T** end() { return begin() + count_; }
    T* const* begin() const { return room_ > 1 ? many_ : &one_; }
    T* const* end() const { return begin() + count_; }
    size_t size() const { return count_; }
    bool empty() const { return count_ == 0; }
    T*& operator[](size_t index) { return begin()[index]; }
    T* operator[](size_t index) const { return begin()[index]; }

    void Reserve(size_t room) {
        if (room <= room_) return;
        T** more = new T*[room];
        std::ranges::copy(*this, more);
        if (room_ > 1) delete[] many_;
        many_ = more;
        room_ = static_cast<uint32_t>(room);
    }
    void Add(T* pointer) {
        if (count_ == room_) Reserve(size_t{2} * room_);
        begin()[count_++] = pointer;
    }
    void RemoveAt(size_t index) {
        std::copy(begin() + index + 1, end(), begin() + index);
        --count_;
    }
    // All that are equal. False when there was none.
    bool Remove(const T* pointer) {
        const auto removed = std::ranges::remove(*this, pointer);
        count_ -= static_cast<uint32_t>(removed.size());
        return !removed.empty();
    }

private:
    union {
        T* one_ = nullptr;
        T** many_;
    };
    uint32_t count_ = 0;
    uint32_t room_ = 1;
};

}  // namespace engine
