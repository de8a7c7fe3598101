#pragma once

#include <vector>

namespace engine::physics {

// A set whose members remember their place in it, -1 while they are not in it. So adding and removing take no search. The
// order depends only on what was added and removed, never on addresses.
template <typename T, int T::*Slot>
class Roster {
public:
    void Add(T& item) {
        if (item.*Slot >= 0) return;
        item.*Slot = size();
        items_.push_back(&item);
    }
    void Remove(T& item) {
        if (item.*Slot < 0) return;
        items_.back()->*Slot = item.*Slot;
        items_[item.*Slot] = items_.back();
        items_.pop_back();
        item.*Slot = -1;
    }
    void Clear() {
        for (T* item : items_) item->*Slot = -1;
        items_.clear();
    }

    int size() const { return static_cast<int>(items_.size()); }
    T& operator[](int index) const { return *items_[index]; }
    auto begin() const { return items_.begin(); }
    auto end() const { return items_.end(); }

private:
    std::vector<T*> items_;
};

}  // namespace engine::physics
