#pragma once

#include "city/City.h"

#include <algorithm>
#include <mutex>
#include <utility>
#include <vector>

namespace city {

// Events that many systems raise, also from parallel loops, and one system carries out. They come in the order in which their
// writers were handed out, then by sort key, then as written: the same with any number of threads. Writing takes a lock, so it
// suits what happens to few entities in a frame.
template <typename T>
class EventStream {
public:
    // Good for one update of a system.
    class Writer {
    public:
        void Write(int sortKey, const T& event) const {
            const std::scoped_lock lock(stream_.mutex_);
            stream_.pending_.push_back({{number_, sortKey}, event});
        }
        void Write(const T& event) const { Write(0, event); }  // outside parallel loops

    private:
        friend EventStream;
        explicit Writer(EventStream& stream) : stream_(stream), number_(stream.writers_++) {}
        EventStream& stream_;
        const int number_;
    };
    Writer CreateConsumerWriter() { return Writer(*this); }

    // What `visit` raises waits for the next call.
    template <typename F>
    void Consume(F&& visit) {
        writers_ = 0;
        std::vector<Pending> events = std::exchange(pending_, {});
        std::ranges::stable_sort(events, {}, &Pending::Order);
        for (const Pending& pending : events) visit(pending.Event);
    }

private:
    struct Pending {
        std::pair<int, int> Order;  // writer, sort key
        T Event;
    };
    std::vector<Pending> pending_;
    int writers_ = 0;
    std::mutex mutex_;
};

}  // namespace city
