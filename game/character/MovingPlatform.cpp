#include "game/character/MovingPlatform.h"

#include "engine/physics/RigidBody.h"
#include "engine/relay/RoomClient.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"
#include "game/character/NetworkInfo.h"

namespace game {

COMPONENT(MovingPlatform) {
    field("stops", &MovingPlatform::stops).Unit("m").Help("From where it lies at first, which is the first stop");
    field("speed", &MovingPlatform::speed).Range(0.01, 100).Unit("m/s");
    field("pause", &MovingPlatform::pause).Range(0, 3600).Unit("s").Help("At each stop");
}

void MovingPlatform::OnCreate() { origin_ = Owner().Position(); }

Vec3 MovingPlatform::PlaceAt(double seconds) const {
    // There and back again: each way between neighbours is taken twice in a round.
    std::vector<Vec3> round{Zero};
    round.insert(round.end(), stops.begin(), stops.end());
    for (size_t i = stops.size(); i-- > 0;) round.push_back(i > 0 ? stops[i - 1] : Zero);

    const auto timeOf = [&](size_t way) { return static_cast<double>(pause + Distance(round[way], round[way + 1]) / speed); };
    double length = 0;
    for (size_t way = 0; way + 1 < round.size(); ++way) length += timeOf(way);
    if (!(length > 0)) return Zero;
    double left = std::fmod(std::max(seconds, 0.0), length);
    size_t way = 0;
    while (way + 2 < round.size() && left >= timeOf(way)) left -= timeOf(way++);
    const double moving = std::max(0.0, left - pause), needed = timeOf(way) - pause;
    return Lerp(round[way], round[way + 1], needed > 0 ? static_cast<float>(std::min(1.0, moving / needed)) : 1);
}

// Its own time runs evenly, which that of the room does not quite, and is brought up to it little by little.
void MovingPlatform::OnStep() {
    constexpr double LargestGap = 1, Haste = 0.2;
    const float step = GetStage().Time.FixedStep;
    seconds_ += step;
    if (RoomClient::CurrentRoom()) {
        const double gap = RoomClient::ServerTime() - seconds_;
        seconds_ += std::abs(gap) > LargestGap ? gap : std::clamp(gap, -Haste * step, Haste * step);
    }
    RigidBody* body = Owner().Get<RigidBody>();
    if (!body || !NetworkInfo::IsServer(Owner())) return;
    // A new master client has shown it late, and lets it catch up.
    const Vec3 way = origin_ + PlaceAt(seconds_) - body->Position();
    const float most = 2 * speed * step;
    body->MovePosition(body->Position() + (Length(way) > most && Length(way) < 2 * speed ? Normalized(way) * most : way));
}

}  // namespace game
