#include "game/screens/Attention.h"

#include "engine/input/Input.h"
#include "engine/scene/Stage.h"
#include "engine/ui/Controls.h"

namespace game {

namespace {

struct Holders {
    std::vector<uint32_t> Tickets;  // the last one has it
    uint32_t LastTicket = 0;
    bool IsPlaying = false;
    uint64_t Frame = 0;    // in which ...
    uint32_t AtBegin = 0;  // ... this one had it at first; 0: it was free

    uint32_t Now() const { return Tickets.empty() ? 0 : Tickets.back(); }
    // Called before every change and every question, so that the first one in a frame still finds how that began.
    uint32_t SinceBegin() {
        const Stage* stage = Stage::FindCurrent();
        const uint64_t frame = stage ? stage->Time.Now().Frame : 0;
        if (std::exchange(Frame, frame) != frame) AtBegin = Now();
        return AtBegin;
    }
};
PerPeer<Holders> holders;

bool HadSinceBegin(uint32_t ticket) { return holders->SinceBegin() == ticket && holders->Now() == ticket; }

bool IsMeant(DeviceButton button) {
    return Input::Current().WasPressed(button) &&
           !(button.Index() == DeviceButton(Key::Escape).Index() && ui::Control::TookEscape());
}

void ShareCursor() {
    Input& input = Input::Current();
    input.CursorLocked = holders->IsPlaying && Attention::IsFree();
    input.CursorVisible = !input.CursorLocked;
}

}  // namespace

Attention& Attention::operator=(Attention&& other) noexcept {
    if (this == &other) return *this;
    GiveBack();
    ticket_ = std::exchange(other.ticket_, 0);
    return *this;
}

Attention Attention::Take() {
    holders->SinceBegin();
    const bool wasFree = IsFree();
    holders->Tickets.push_back(++holders->LastTicket);
    Attention taken(holders->LastTicket);
    if (wasFree) ShareCursor(), OnChanged->Raise();
    return taken;
}

void Attention::GiveBack() {
    if (ticket_ == 0) return;
    holders->SinceBegin();
    std::erase(holders->Tickets, std::exchange(ticket_, 0));
    if (IsFree()) ShareCursor(), OnChanged->Raise();
}

bool Attention::WasPressed(DeviceButton button) const { return ticket_ != 0 && HadSinceBegin(ticket_) && IsMeant(button); }

bool Attention::IsFree() { return holders->Tickets.empty(); }

bool Attention::WasPressedInPlay(DeviceButton button) { return HadSinceBegin(0) && IsMeant(button); }

void Attention::SetPlaying(bool isPlaying) {
    holders->IsPlaying = isPlaying;
    ShareCursor();
}

}  // namespace game
