#include "city/traffic/wayround/FreeWaySearch.h"

#include <algorithm>

namespace city {

RoadRaster::RoadRaster(const Vec3& middle) : corner_(Flat(middle) - Vec3(Width, 0, Width) / 2.0f), clearance_(Side * Side, 0) {}

void RoadRaster::AddDisc(const Vec3& middle, float radius) {
    const Vec3 place = middle - corner_;
    for (int z = std::max(CellOf(place.z - radius), 0); z <= std::min(CellOf(place.z + radius), Side - 1); ++z) {
        const float off = (z + 0.5f) * Cell - place.z, half = std::sqrt(std::max(radius * radius - off * off, 0.0f));
        const int from = std::max(CellOf(place.x - half + Cell / 2), 0),
                  to = std::min(CellOf(place.x + half - Cell / 2), Side - 1);
        if (from <= to) std::fill_n(clearance_.begin() + z * Side + from, to - from + 1, INFINITY);
    }
}

void RoadRaster::AddRoad(const Vec3& from, const Vec3& to, float halfWidth) {
    constexpr float Step = 1;
    const Vec3 low = glm::min(from, to) - corner_ - halfWidth, high = glm::max(from, to) - corner_ + halfWidth;
    if (high.x < 0 || high.z < 0 || low.x > Width || low.z > Width) return;
    const int steps = static_cast<int>(Distance(from, to) / Step) + 1;
    for (int i = 0; i <= steps; ++i) AddDisc(from + (to - from) * (static_cast<float>(i) / steps), halfWidth);
}

void RoadRaster::Block(const ObstacleLayout& ground) {
    blocked_.push_back(ground);
    const Vec4& limits = ground.Limits;
    const Vec3 from = ground.LeftBottomPoint, side = Flat(ground.RightBottomPoint - from),
               ahead = Flat(ground.LeftTopPoint - from);
    const int west = std::max(CellOf(limits.x - corner_.x), 0), east = std::min(CellOf(limits.y - corner_.x), Side - 1);
    for (int z = std::max(CellOf(limits.z - corner_.z), 0); z <= std::min(CellOf(limits.w - corner_.z), Side - 1); ++z) {
        for (int x = west; x <= east; ++x) {
            const Vec3 offset = Flat(MiddleOf(x, z) - from);
            const float aside = Dot(offset, side), along = Dot(offset, ahead);
            if (aside >= 0 && along >= 0 && aside <= LengthSquared(side) && along <= LengthSquared(ahead))
                clearance_[z * Side + x] = 0;
        }
    }
}

// Chamfer distance.
void RoadRaster::MeasureClearance() {
    constexpr float Straight = 0.96f * Cell, Aslant = 1.36f * Cell;
    for (int i = 0; i < Side; ++i)
        for (const int edge : {i, (Side - 1) * Side + i, i * Side, i * Side + Side - 1}) clearance_[edge] = 0;
    const auto pass = [&](int cell, int way) {
        const float beside = std::min(clearance_[cell - way], clearance_[cell - way * Side]) + Straight;
        const float corner = std::min(clearance_[cell - way * (Side + 1)], clearance_[cell - way * (Side - 1)]) + Aslant;
        clearance_[cell] = std::min({clearance_[cell], beside, corner});
    };
    for (int z = 1; z < Side - 1; ++z)
        for (int x = 1; x < Side - 1; ++x) pass(z * Side + x, 1);
    for (int z = Side - 2; z > 0; --z)
        for (int x = Side - 2; x > 0; --x) pass(z * Side + x, -1);
}

float RoadRaster::ClearanceAt(const Vec3& place) const {
    const int x = CellOf(place.x - corner_.x), z = CellOf(place.z - corner_.z);
    return IsInside(x) && IsInside(z) ? clearance_[z * Side + x] - Cell / 2 : 0;
}

bool RoadRaster::IsBlocked(const ObstacleLayout& ground) const {
    return std::ranges::any_of(blocked_, [&](const ObstacleLayout& other) { return ground.Intersects(other); });
}

namespace {

// Cells of the map that tells how far it is to the nearest aim.
constexpr float MapCell = 0.5f;
constexpr int MapSide = static_cast<int>(RoadRaster::Width / MapCell);

constexpr float Squeeze = 0.3f;  // metres by which the cells may tell too little room
constexpr float Step = 1;        // metres

}  // namespace

FreeWaySearch::FreeWaySearch(const RoadRaster& ground, const LocalTransform& car, const Vec3& size, float berth,
                             const Resolution& resolution, std::vector<Aim> aims)
    : ground_(ground), start_(Flat(car.Position)), size_(size), berth_(berth), resolution_(resolution), aims_(std::move(aims)) {
    constexpr float MostBack = 8, ByBack = 2;  // metres
    constexpr size_t Usual = 1 << 14;          // of poses
    poses_.reserve(Usual);
    best_.reserve(Usual);
    MeasureWaysToAims();
    const Vec3 ahead = NormalizedSafe(Flat(car.Forward()));
    for (float back = 0; back <= MostBack; back += Step) {
        const Pose start{
            .Position = start_ - ahead * back, .Heading = std::atan2(ahead.x, ahead.z), .Cost = back * ByBack, .Back = back};
        if (back == 0) roomAtStart_ = RoomAround(start), touchesAtStart_ = Touches(start, 0);
        else if (RoomAround(start) < std::min(roomAtStart_, -Squeeze)) break;
        Add(start);
    }
}

// Dijkstra's algorithm, for a thing that is much narrower than the car.
void FreeWaySearch::MeasureWaysToAims() {
    constexpr float Narrower = 0.5f, Aslant = 1.41f;  // metres
    using Reached = std::pair<float, int>;
    std::priority_queue<Reached, std::vector<Reached>, std::greater<>> open;
    toAim_.assign(MapSide * MapSide, INFINITY);
    const auto reach = [&](int x, int z, float metres) {
        if (x < 0 || z < 0 || x >= MapSide || z >= MapSide || toAim_[z * MapSide + x] <= metres) return;
        const Vec3 middle = ground_.Corner() + Vec3(x + 0.5f, 0, z + 0.5f) * MapCell;
        if (ground_.ClearanceAt(middle) < size_.x / 2 - Narrower) return;
        toAim_[z * MapSide + x] = metres;
        open.emplace(metres, z * MapSide + x);
    };
    for (const Aim& aim : aims_) {
        const Vec3 place = (aim.Position - ground_.Corner()) / MapCell;
        const Pose end{.Position = Flat(aim.Position), .Heading = std::atan2(aim.Ahead.x, aim.Ahead.z)};
        if (RoomAround(end) > -Squeeze) reach(static_cast<int>(std::floor(place.x)), static_cast<int>(std::floor(place.z)), 0);
    }
    while (!open.empty()) {
        const auto [metres, cell] = open.top();
        open.pop();
        if (metres > toAim_[cell]) continue;
        for (int z = -1; z <= 1; ++z) {
            for (int x = -1; x <= 1; ++x)
                reach(cell % MapSide + x, cell / MapSide + z, metres + MapCell * (x != 0 && z != 0 ? Aslant : 1));
        }
    }
}

float FreeWaySearch::MetresToAim(const Vec3& place) const {
    const Vec3 at = (place - ground_.Corner()) / MapCell;
    const int x = static_cast<int>(std::floor(at.x)), z = static_cast<int>(std::floor(at.z));
    return x < 0 || z < 0 || x >= MapSide || z >= MapSide ? INFINITY : toAim_[z * MapSide + x];
}

// It is covered by circles.
float FreeWaySearch::RoomAround(const Pose& at) const {
    constexpr float Apart = 0.7f;  // metres
    const int circles = std::max(static_cast<int>(std::lround(size_.z / Apart)), 1);
    const float part = size_.z / static_cast<float>(circles);
    float least = INFINITY;
    for (int i = 0; i < circles; ++i) {
        const float along = (static_cast<float>(i) + 0.5f) * part - size_.z / 2;
        least = std::min(least, ground_.ClearanceAt(at.Position + at.Ahead() * along));
    }
    return least - std::hypot(size_.x / 2, part / 2);
}

bool FreeWaySearch::Touches(const Pose& at, float berth) const {
    const Vec3 ahead = at.Ahead() * (size_.z / 2 + berth),
               side = Vec3(ahead.z, 0, -ahead.x) / Length(ahead) * (size_.x / 2 + berth);
    return ground_.IsBlocked({at.Position, side, ahead});
}

void FreeWaySearch::Add(const Pose& pose) {
    const float toAim = MetresToAim(pose.Position);
    if (toAim == INFINITY) return;
    const Vec3 place = (pose.Position - ground_.Corner()) / resolution_.Cell;
    const auto key = (static_cast<uint64_t>(std::lround(place.x)) << 40) | (static_cast<uint64_t>(std::lround(place.z)) << 16) |
                     static_cast<uint16_t>(std::lround(pose.Heading / resolution_.Turn));
    auto [known, isNew] = best_.try_emplace(key, pose.Cost);
    if (!isNew && known->second <= pose.Cost) return;
    known->second = pose.Cost;
    poses_.push_back(pose);
    open_.emplace(pose.Cost + toAim, static_cast<int>(poses_.size()) - 1);
}

const FreeWaySearch::Aim* FreeWaySearch::FindAimAt(const Pose& at) const {
    constexpr float Near = 0.35f;  // metres
    const auto aim = std::ranges::find_if(aims_, [&](const Aim& aim) {
        return Distance(Flat(aim.Position), at.Position) < Near &&
               Dot(NormalizedSafe(Flat(aim.Ahead)), at.Ahead()) > resolution_.AlignedAtAim;
    });
    return aim == aims_.end() ? nullptr : &*aim;
}

void FreeWaySearch::Expand(int index) {
    constexpr float ByTurn = 1;
    constexpr float Lag = 1;                // metres by which the car turns later than its way
    constexpr float Start = 2.5f;           // metres in which it may touch somebody as it does now
    constexpr float Usual = 1, ByRoom = 2;  // metres: with less room, a way counts as longer
    const Pose at = poses_[index];
    const float tightest = resolution_.Tightest;
    for (const float turn : {0.0f, -tightest / 2, tightest / 2, -tightest, tightest}) {
        Pose next = at;
        float room = INFINITY;
        for (int half = 0; half < 2; ++half) {
            next.Heading += turn * Step / 2;
            next.Position += next.Ahead() * (Step / 2);
            Pose lagging = next;
            lagging.Heading -= turn * Lag;
            const bool isAtStart = Distance(next.Position, start_) < Start;
            const float here = RoomAround(lagging);
            if (here < (isAtStart ? std::min(roomAtStart_, -Squeeze) : -Squeeze) ||
                (here < std::max(Squeeze, berth_) && !(isAtStart && touchesAtStart_) &&
                 Touches(lagging, isAtStart ? 0 : berth_)))
                room = -INFINITY;
            room = std::min(room, here);
        }
        if (room == -INFINITY) continue;
        next.Cost += Step + std::abs(turn) * ByTurn + std::max(Usual - room, 0.0f) * ByRoom;
        next.Before = index;
        Add(next);
    }
}

bool FreeWaySearch::Advance(int poses) {
    constexpr size_t Most = 60000;
    for (; poses > 0 && !open_.empty() && poses_.size() < Most; --poses) {
        const int index = open_.top().second;
        open_.pop();
        const Pose& at = poses_[index];
        if (const Aim* aim = FindAimAt(at)) {
            found_ = Way{.Points = {}, .Back = at.Back, .End = *aim};
            for (int i = index; i >= 0; i = poses_[i].Before) found_->Points.push_back(poses_[i].Position);
            std::ranges::reverse(found_->Points);
            return false;
        }
        Expand(index);
    }
    return !open_.empty() && poses_.size() < Most;
}

}  // namespace city
