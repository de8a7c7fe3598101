#pragma once

#include <cstdint>
#include <string_view>

namespace engine {

// The places in a frame at which a room can do its work, without the frame loop knowing the room.
enum class FramePoint : uint8_t {
    Begin,            // the clocks have advanced, nothing else has run: input, arriving messages
    BeforeLateHooks,  // hooks, routines and the entities' simulation have said what they want: animation
    AfterLateHooks,   // scene objects stand where they will be seen; the entities' presentation follows
    BeforeDrawing,    // after the presentation: layout of the interface
    End,              // after deferred destruction: leaving messages
};

// Says in a .cpp file that a function runs at a point of every frame, once for each peer and with that peer current.
// Lower numbers run first, equal ones by name. A function that throws is logged, and the others go on.
//
//     static void DeliverMessages() { ... }
//     AT_FRAME_POINT(Begin, 20, DeliverMessages);
#define AT_FRAME_POINT(point, order, function) \
    static const ::engine::detail::FrameWork frameWork##function(::engine::FramePoint::point, order, #function, function)

void RunFramePoint(FramePoint point);  // called by the stage

namespace detail {
struct FrameWork {
    FrameWork(FramePoint point, int order, std::string_view name, void (*run)());
    int Order;
    std::string_view Name;
    void (*Run)();
};
}  // namespace detail

}  // namespace engine
