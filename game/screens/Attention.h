#pragma once

#include "engine/base/Peer.h"
#include "engine/input/Buttons.h"
#include "engine/scene/Event.h"
#include "game/Game.h"

namespace game {

// The mouse, and the keys that mean something else in every window. A window takes them while it is open; the last one that
// did has them. Meanwhile the player walks on, but the mouse turns no camera and fires nothing.
//
//     attention_ = Attention::Take();                                 // the shop opens
//     if (attention_.WasPressed(Key::Escape)) attention_.GiveBack();  // and closes
//
// A press belongs to whoever had the attention when the frame began, so one Escape closes one window.
class Attention {
public:
    Attention() = default;  // nothing was taken
    Attention(Attention&& other) noexcept : ticket_(std::exchange(other.ticket_, 0)) {}
    Attention& operator=(Attention&& other) noexcept;
    ~Attention() { GiveBack(); }

    [[nodiscard]] static Attention Take();
    void GiveBack();
    explicit operator bool() const { return ticket_ != 0; }
    // By this window. Escape doesn't count when a text field took it.
    bool WasPressed(DeviceButton button) const;

    static bool IsFree();  // no window has taken it
    static bool WasPressedInPlay(DeviceButton button);
    static inline PerPeer<Event<>> OnChanged;  // it was free and is taken, or the other way round

    // While somebody moves about in a world and no window is open, the cursor is locked and the mouse turns the view.
    static void SetPlaying(bool isPlaying);

private:
    explicit Attention(uint32_t ticket) : ticket_(ticket) {}

    uint32_t ticket_ = 0;
};

}  // namespace game
