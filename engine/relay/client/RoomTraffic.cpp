// What players say to each other: calls, events, and the states of views.
#include "engine/base/Uptime.h"
#include "engine/relay/RoomCalls.h"
#include "engine/relay/client/RoomSession.h"
#include "engine/scene/PathInScene.h"

#include <algorithm>

namespace engine {

using namespace relay;

namespace {

// The states go out at most this often, however fast the frames are.
constexpr double StateInterval = 1 / 20.0;  // seconds

bool AreStatesDue(double& next) {
    // A frame that comes up to a millisecond early still counts, or its round would have to wait
    // for the frame after it.
    constexpr double Rounding = 1e-3;
    const double now = Uptime() + Rounding;
    if (now < next) return false;
    next += StateInterval * std::max(1.0, std::ceil((now - next) / StateInterval));  // keeps its phase
    return true;
}

}  // namespace

void RoomSession::Distrust(const RoomPlayer& sender, std::string_view what, const BadMessage& fault) {
    // Warns once for each player number; a later insert finds it there and stays silent.
    if (distrusted_.insert(sender.number_).second)
        Log::Warning("{} (player {}) sends what can't be read: {}: {}", sender.nickName_, sender.number_, what, fault.what());
}

// Unreadable data is blamed on the sender, any other exception on the view's own code. Neither
// gets out, so a loop over several calls or states goes on with the next.
template <typename Work>
void RoomSession::Try(const RoomPlayer& sender, const RoomView& view, std::string_view what, const Work& work) {
    try {
        work();
    } catch (const BadMessage& fault) {
        Distrust(sender, what, fault);
    } catch (...) {
        ReportFailedHook(view, what);
    }
}

// Never goes back, so that a later state is always known as such.
double RoomSession::Stamp() { return lastStamp_ = std::max(lastStamp_, ServerTime()); }

// Calls and events

bool RoomSession::IsForMe(const Recipient& to) const {
    // A player's number outranks the target, which then isn't looked at.
    if (to.Player != 0) return to.Player == me_.number_;
    // Without a room this peer acts as its own master.
    if (to.Target == RoomTarget::MasterClient) return !Room || Master == me_.number_;
    return to.Target == RoomTarget::All || to.Target == RoomTarget::AllBuffered;
}

bool RoomSession::IsForOthers(const Recipient& to) const {
    const bool isForOne = to.Player != 0 || to.Target == RoomTarget::MasterClient;
    // What is meant for one player, and that is this one, stays here.
    return State == RoomClientState::Joined && !isOffline_ && !(isForOne && IsForMe(to));
}

void RoomSession::Call(RoomView& view, const detail::RoomCall& call, const Recipient& to, Bytes arguments) {
    // One stamp serves both ways, so the call carries the same time here and elsewhere.
    const double now = Stamp();
    if (IsForOthers(to)) {
        // This goes out before the local run, so calls that the method makes in turn follow it on
        // the line. The arguments aren't moved, as the local run still reads them.
        if (view.id_ != 0) Say(SendMessage{to, now, {view.id_, call.Hash, {arguments}}});
        else Log::Error("{} has no view id, so nobody else hears the call {}", PathInScene(view), call.Name);
    }
    if (!IsForMe(to)) return;
    NetReader in(arguments);
    call.Run(view.Owner(), in, {me_, now});
}

void RoomSession::Raise(uint8_t code, const RoomValue& content, const Recipient& to) {
    const double now = Stamp();
    if (IsForOthers(to)) {
        NetWriter out;
        out.Write(content);
        // View 0 marks an event, and the code takes the place of a call's hash. TakeSignal tells
        // the two apart by that.
        Say(SendMessage{to, now, {0, code, {out.Take()}}});
    }
    if (IsForMe(to)) Tell("OnRoomEvent", &RoomCallbacks::OnRoomEvent, code, content, RoomMessage{me_, now});
}

void RoomSession::TakeSignal(const SignalMessage& message) {
    RoomPlayer* sender = FindPlayer(message.Sender);
    if (!sender || State != RoomClientState::Joined) return;
    if (message.What.View == 0) return TakeEvent(*sender, message);
    if (RoomView* view = FindView(message.What.View)) {
        // Noted before the call runs, so that TakeStates can drop states that were written before
        // it.
        news_[message.What.View].LastCall = delivered_;
        Run(*view, message);
    } else if (message.IsOld) {
        // Only old calls wait for their view, until CatchUp runs them. A fresh one without a view
        // is dropped.
        news_[message.What.View].OldCalls.push_back(message);
    }
}

void RoomSession::TakeEvent(RoomPlayer& sender, const SignalMessage& message) {
    RoomValue content;
    try {
        NetReader in(message.What.What.Data);
        in.ReadInto(content);
        // Leftover bytes count as unreadable too, and the hooks hear nothing of such an event.
        in.ExpectEnd();
    } catch (const BadMessage& fault) {
        return Distrust(sender, "an event", fault);
    }
    Tell("OnRoomEvent", &RoomCallbacks::OnRoomEvent, static_cast<uint8_t>(message.What.Code), content,
         RoomMessage{sender, message.SentAt});
}

void RoomSession::Run(RoomView& view, const SignalMessage& message) {
    // Looked up again, since CatchUp may run a call long after it came, when its sender has left.
    RoomPlayer* sender = FindPlayer(message.Sender);
    const detail::RoomCall* call = detail::FindRoomCall(message.What.Code);
    if (!sender || !call) return;
    Try(*sender, view, call->Name, [&] {
        NetReader in(message.What.What.Data);
        call->Run(view.Owner(), in, {*sender, message.SentAt});
    });
}

// States

void RoomSession::TakeLastStates(const LastStatesMessage& message) {
    // Unlike TakeStates this doesn't ask whether a state is late: these come as reliable messages,
    // in their order.
    ReadStates(message.States.Data, [&](int32_t view, ByteView state) {
        TakeState(view, {.Sender = message.Sender, .SentAt = message.SentAt, .State = {state.begin(), state.end()}});
    });
}

void RoomSession::TakeStates(const StatesMessage& message) {
    ReadStates(message.States.Data, [&](int32_t view, ByteView state) {
        const News& before = news_[view];
        // Late is what was written before the view's latest call, or before the state it has. The
        // signed difference survives a wrap of the counter: a LastCall of 2 and an After of
        // 4294967295 give 3, so the state is late.
        const bool isLate = static_cast<int32_t>(before.LastCall - message.After) > 0 || before.SentAt > message.SentAt;
        if (!isLate)
            TakeState(view, {.Sender = message.Sender, .SentAt = message.SentAt, .State = {state.begin(), state.end()}});
    });
}

void RoomSession::TakeState(int32_t view, News latest) {
    if (State != RoomClientState::Joined) return;
    // Only these three fields are replaced; LastCall and the waiting calls must outlast a new
    // state.
    News& news = news_[view];
    news.Sender = latest.Sender;
    news.SentAt = latest.SentAt;
    news.State = std::move(latest.State);
    // Without a view the state stays in news_ for CatchUp. An empty one means that the view is
    // gone, so there is nothing to read. The copy keeps the state intact while streams run code
    // that may change news_.
    if (RoomView* here = FindView(view); here && !here->IsMine() && !news.State.empty()) ReadState(*here, News(news));
}

void RoomSession::ReadState(RoomView& view, const News& news) {
    if (RoomPlayer* sender = FindPlayer(news.Sender))
        Try(*sender, view, "ReadState", [&] { view.ReadState(news.State, {*sender, news.SentAt}); });
}

// Gives a new view what came before it. False while it has no streams that could read the last state.
bool RoomSession::CatchUp(RoomView& view) {
    const auto found = news_.find(view.Id());
    if (found == news_.end()) return true;
    // The list is emptied first, so a second try after a false doesn't run the calls again.
    for (const SignalMessage& call : std::exchange(found->second.OldCalls, {})) Run(view, call);
    // Fetched anew, because the calls may have changed the map or the view's id.
    const News news = news_[view.Id()];
    if (news.State.empty() || view.IsMine()) return true;
    if (view.streams_.empty()) return false;
    ReadState(view, news);
    return true;
}

// What changes is sent as passing states, of which some may get lost. The one that stays arrives for certain.
void RoomSession::SendStates() {
    // The clock is asked last, so it doesn't advance while nothing can be sent.
    if (State != RoomClientState::Joined || isOffline_ || !AreStatesDue(nextStates_)) return;
    constexpr size_t FullDatagram = 800;
    NetWriter passing, last;
    const auto send = [&] {
        // said_ tells which reliable messages came before these states.
        if (passing.Size() > 0) line_.Send(SendStatesMessage{said_, Stamp(), {passing.Take()}}, Delivery::Unreliable);
    };
    for (const int32_t view : std::exchange(goneViews_, {})) WriteState(last, view, {});
    // A copy, since writing a state runs the streams' code, which may add or remove views.
    for (const auto& [id, reference] : std::map(views_)) {
        RoomView* view = reference.Get();
        if (!view || view->streams_.empty() || !view->IsMine() || !view->IsActiveAndEnabled()) continue;
        Bytes state = view->WriteState();
        const bool hasChanged = state != view->sent_;
        // If a view that sends only changes goes from A to B and rests, B passes in the first
        // round, goes reliably in the second, and from the third on the view is silent.
        if (hasChanged || !view->sendsOnlyChanges) WriteState(passing, id, state);
        else if (!view->isSettled_) WriteState(last, id, state);
        view->isSettled_ = !hasChanged;
        view->sent_ = std::move(state);
        // Checked after adding, so a datagram may exceed the limit by its last state: 780 bytes
        // and then 100 make 880.
        if (passing.Size() > FullDatagram) send();
    }
    send();
    if (last.Size() > 0) Say(SendLastStatesMessage{Stamp(), {last.Take()}});
}

// Views

void RoomSession::SetId(RoomView& view, int32_t id) {
    if (FindView(view.id_) == &view) {
        views_.erase(view.id_);
        // Must come before id_ and sent_ change: IsMine goes by the old id, and only a view that
        // has sent a state needs to be taken back.
        if (view.IsMine() && !view.sent_.empty()) goneViews_.push_back(view.id_);
    }
    if (const RoomView* other = id > 0 ? FindView(id) : nullptr) {
        Log::Error("{} has the view id {} already, so {} gets none", PathInScene(*other), id, PathInScene(view));
        id = 0;
    }
    view.id_ = id;
    // An empty sent_ makes the first state that has content count as changed.
    view.sent_.clear();
    if (id <= 0) return;
    views_[id] = view;
    newViews_.emplace_back(view);
    lastViews_[OwnerOf(id)] = id;
}

RoomView* RoomSession::FindView(int32_t id) const {
    const auto found = views_.find(id);
    return found == views_.end() ? nullptr : found->second.Get();
}

// An id is used again as late as possible: something of its last view may still be on its way. The room's are even, since the
// scene's are odd.
int32_t RoomSession::AllocateViewId(int32_t player) {
    const int32_t step = player == 0 ? 2 : 1, count = (ViewsOfAPlayer - 1) / step;
    const int32_t last = lastViews_[player] % ViewsOfAPlayer / step;
    for (int32_t i = 0; i < count; ++i) {
        // Never gives offset 0. If the room's last id was 6, last is 3 and the first try is 2 * (1
        // + 3) = 8; past the end it wraps to 2.
        const int32_t id = player * ViewsOfAPlayer + step * (1 + (last + i) % count);
        // Recorded at once, so two requests in a row differ even before SetId is called.
        if (!FindView(id)) return lastViews_[player] = id;
    }
    return 0;
}

}  // namespace engine
