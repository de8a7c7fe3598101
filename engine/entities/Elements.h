#pragma once

#include "engine/entities/Misuse.h"
#include "engine/entities/Storage.h"

namespace engine {

// A view of an entity's buffer of T. It is valid until the entity's set of components changes or the entity is destroyed.
template <typename T>
class Elements {
    static_assert(KindOf<T> == ComponentKind::Buffer, "derive the element from BufferElement");

public:
    explicit Elements(detail::BufferHead* head) : head_(head) {}

    int size() const { return head_->Count; }
    bool empty() const { return head_->Count == 0; }
    T* begin() const { return static_cast<T*>(head_->Data); }
    T* end() const { return begin() + head_->Count; }
    T& operator[](int index) const {
        detail::CheckIndex(index, head_->Count);
        return begin()[index];
    }

    T& Add(T value) {
        Reserve(head_->Count + 1);
        return *new (begin() + head_->Count++) T(std::move(value));
    }
    void Insert(int index, T value) {
        detail::CheckIndex(index, head_->Count + 1);
        Add(std::move(value));
        std::rotate(begin() + index, end() - 1, end());
    }
    void RemoveAt(int index) {
        detail::CheckIndex(index, head_->Count);
        std::move(begin() + index + 1, end(), begin() + index);
        std::destroy_at(begin() + --head_->Count);
    }
    void Clear() {
        std::destroy(begin(), end());
        head_->Count = 0;
    }
    // New elements are default-built.
    void Resize(int count) {
        Reserve(count);
        while (head_->Count < count) new (begin() + head_->Count++) T();
        while (head_->Count > count) std::destroy_at(begin() + --head_->Count);
    }
    void Reserve(int capacity) {
        if (capacity > head_->Capacity) detail::GrowBuffer(*head_, TypeOf<T>(), capacity);
    }
    void Assign(std::span<const T> values) {
        const std::vector<T> copy(values.begin(), values.end());  // they may be this buffer's own
        Clear();
        Reserve(static_cast<int>(copy.size()));
        for (const T& value : copy) Add(value);
    }

private:
    detail::BufferHead* head_;
};

}  // namespace engine

// It only refers to its elements, so a std::span may be made of a temporary one.
template <typename T>
inline constexpr bool std::ranges::enable_borrowed_range<engine::Elements<T>> = true;
