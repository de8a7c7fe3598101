/*
 * Bends drawn streets while the seam between two of them, or a short piece, is dragged. At() and
 * Of() walk outwards over short streets to a longer or last one on either side, and note the
 * original lines and the joints. MoveTo() starts from those originals each time, so errors do not
 * add up during a drag. It looks for two bends that lead back to the old course, moves the short
 * streets between them as one rigid body, and lays all lines before joining them again.
 */
#include "city/editor/roads/DraggedSeam.h"

#include "city/editor/roads/RoadTools.h"
#include "city/road/NeighbourStreets.h"
#include "city/road/PathHelper.h"
#include "city/road/RoadParent.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/scene/SceneObject.h"

#include <ranges>

namespace city {

// Where another drawn street goes on behind a short one: the beginning of the other street.
static std::optional<DrawnEnd> NextBehind(const DrawnEnd& end) {
    constexpr float Longest = 40;  // metres
    if (end.Street().HasParkingPlaces() || PathHelper::LengthOf(end.LineTo()) > Longest) return std::nullopt;
    return DrawnEnd::Of(NeighbourOf(end.Far().Node()));
}

std::optional<DraggedSeam> DraggedSeam::At(TrafficNode& end) {
    DraggedSeam dragged;
    dragged.seam_ = StreetSeam::At(end);
    if (!dragged.seam_) return std::nullopt;
    const TrafficNode& next = *NeighbourOf(end);
    // Begin comes first in the condition, so that it runs even at a stop. Where it fails, the seam
    // can still slide along its line.
    dragged.staysOnLine_ = !dragged.Begin(end, *DrawnEnd::Of(&end), *DrawnEnd::Of(&next)) || IsStop(&end) || IsStop(&next);
    return dragged;
}

std::optional<DraggedSeam> DraggedSeam::Of(RoadSegmentCreator& piece) {
    if (piece.drawnStreet.Line().empty()) return std::nullopt;
    const auto [first, last] = DrawnEnd::BothOf(piece);
    // NextBehind looks past the far end, so asking it for the last end gives the street that
    // touches the first one. The seam therefore lies at the first end: one side runs through the
    // piece, the other away from it.
    const std::optional<DrawnEnd> next = NextBehind(last);
    DraggedSeam dragged;
    if (!next || !NextBehind(first) || !dragged.Begin(piece, first, *next)) return std::nullopt;
    return dragged;
}

// False where there are only short streets all round.
bool DraggedSeam::Begin(Object& grabbed, const DrawnEnd& end, const DrawnEnd& next) {
    start_ = PlaceOf(grabbed);
    joints_.emplace_back(end.Node(), next.Node());
    if (!AddSide(sides_[0], end) || !AddSide(sides_[1], next)) return false;
    // Both sides must be walked before either is measured, since only their two parts together
    // show whether they meet in a ring.
    for (Side& side : sides_) {
        side.Line = EndOf(side).Far().Turned(parts_[side.Part].Line);
        MeasureRoom(side);
    }
    along_ = NormalizedSafe(Flat(sides_[1].Line.front() - sides_[0].Line.front()));
    return true;
}

DrawnEnd DraggedSeam::EndOf(const Side& side) const { return {*parts_[side.Part].Street, *side.End}; }

// Walks from the seam until no drawn street follows or the street is too long to be passed over.
// Meeting a known street that could still be passed means a ring of short ones, which has nothing
// to bend. A known long one is fine: both sides then share that part.
bool DraggedSeam::AddSide(Side& side, DrawnEnd end) {
    for (;;) {
        RoadSegmentCreator& street = end.Street();
        const auto known = std::ranges::find(parts_, &street, [](const Part& part) { return part.Street.Get(); });
        const bool isKnown = known != parts_.end();
        side.End = end.Node();
        // For a new street this is the size of the list, which is the index that it gets below.
        side.Part = static_cast<size_t>(known - parts_.begin());
        const std::optional<DrawnEnd> next = NextBehind(end);
        if (isKnown && next) return false;
        if (!isKnown) parts_.push_back({street, street.drawnStreet.Line()});
        if (!next) return true;
        joints_.emplace_back(end.Far().Node(), next->Node());
        end = *next;
    }
}

void DraggedSeam::MeasureRoom(Side& side) const {
    constexpr float BeforeFarEnd = 12, BesidePlaces = 25;  // metres that stay as they are; before a bend, lanes move apart
    const bool isRing = sides_[0].Part == sides_[1].Part;
    const float length = PathHelper::LengthOf(side.Line);
    // In a ring of 100 m each side gets 49 m, which leaves 2 m between the bends. A street of 100
    // m that is no ring gives 88 m. Room can be negative on a very short street, and BendWithin
    // then refuses.
    side.Room = isRing ? length / 2 - 1 : length - BeforeFarEnd;
    if (const auto toPlaces = EndOf(side).MetresToPlaces()) side.Room = std::min(side.Room, *toPlaces - BesidePlaces);
}

void DraggedSeam::MoveTo(const Vec3& position) {
    constexpr float Same = 0.05f, Step = 0.1f;  // metres; a part of the way there
    std::vector<std::vector<Vec3>> before;
    for (const Part& part : parts_) before.push_back(part.Line);
    obstacle_.clear();
    if (staysOnLine_ || (seam_ && seam_->LeadsTo(position))) {
        // A bend from an earlier move is taken back first, as the seam slides on the original
        // lines.
        if (std::exchange(isBent_, false)) Lay(before);
        seam_->MoveTo(position);
        obstacle_ = seam_->Obstacle();
        return;
    }
    isBent_ = true;
    if (Distance(position, start_) < Same) return Lay(before);
    // Tries the whole way, then 90 percent of it, down to 10. Half a step as the limit keeps
    // rounding from adding or losing a try. The obstacle stays set when a shorter way is found.
    for (float share = 1; share > Step / 2; share -= Step) {
        const std::optional<Bends> bends = FindBends(Lerp(start_, position, share));
        if (bends) return Lay(LinesWith(*bends));
        obstacle_ = "The streets on either side have no room to bend farther.";
    }
    Lay(before);
}

// As near to what was grabbed as cars can follow, so that the rest keeps its course.
std::optional<DraggedSeam::Bends> DraggedSeam::FindBends(const Vec3& position) const {
    constexpr float Least = 25, Step = 7, LeastForHeight = 8;  // metres, also for each metre up or down
    const Vec3 way = position - start_;
    // From this reach on, both sides are cut to their room, so a longer one would give the same
    // bends. The step added to the limit lets the loop get there.
    const float farthest = std::max(sides_[0].Room, sides_[1].Room) + Length(way);
    for (float reach = std::max(Least, LeastForHeight * std::abs(way.y)); reach < farthest + Step; reach += Step)
        if (const auto bends = BendWithin(reach, position)) return bends;
    return std::nullopt;
}

std::optional<DraggedSeam::Bends> DraggedSeam::BendWithin(float reach, const Vec3& position) const {
    constexpr float Lead = 4, Comfort = 6;  // metres: straight ones before the end, and wider than a bend must be
    const float ahead = Dot(position - start_, along_);
    Bends bends{.Place = position};
    std::array<Vec3, 2> stays;
    for (const size_t i : {0, 1}) {
        // Keeps both bends about equally long. With a reach of 25 m and a drag of 5 m towards the
        // second side, they start 20 and 30 m from the old place, which is 25 m from the new one.
        bends.Metres[i] = std::min(reach + (i == 0 ? -ahead : ahead), sides_[i].Room);
        if (bends.Metres[i] < 0) return std::nullopt;
        stays[i] = PathHelper::PointAlong(sides_[i].Line, bends.Metres[i]);
    }
    const Vec3 across = Flat(stays[1] - stays[0]);
    if (Length(across) < 2 * Lead) return std::nullopt;
    bends.Turn = LookRotation(Normalized(across)) * Conjugate(LookRotation(along_));
    for (const size_t i : {0, 1}) {
        const auto& [end, part, line, room] = sides_[i];
        const Vec3 place = position + bends.Turn * (line.front() - start_), out = bends.Turn * Normalized(line[1] - line[0]);
        const Vec3 behind = PathHelper::PointAlong(line, bends.Metres[i] + Lead);
        bends.Lines[i] = BendBetween(place + out * Lead, out, stays[i], Normalized(stays[i] - behind));
        bends.Lines[i].insert(bends.Lines[i].begin(), place);
        std::vector<Vec3> whole = bends.Lines[i];
        // Includes a piece of the old course, so that a kink where the bend meets it counts, too.
        whole.push_back(behind);
        if (TightestRadius(whole) < parts_[part].Street->drawnStreet.LeastRadius() + Comfort) return std::nullopt;
    }
    return bends;
}

std::vector<std::vector<Vec3>> DraggedSeam::LinesWith(const Bends& bends) const {
    constexpr float Apart = 1;  // metre between two points
    std::vector<std::vector<Vec3>> lines;
    for (const Part& part : parts_) {
        std::vector<Vec3>& line = lines.emplace_back(part.Line);
        // The parts of the two sides are moved here as well, but replaced below.
        for (Vec3& point : line) point = bends.Place + bends.Turn * (point - start_);
    }
    const bool isRing = sides_[0].Part == sides_[1].Part;
    for (const size_t i : {0, 1}) {
        const Side& side = sides_[i];
        // In a ring the old points end where the other side's bend begins: with 100 m and bends of
        // 30 m, those between 31 and 69 m stay. Each pass then builds the whole line, so the
        // second may overwrite the first.
        const float last = isRing ? PathHelper::LengthOf(side.Line) - bends.Metres[1 - i] - Apart : INFINITY;
        std::vector<Vec3>& line = lines[side.Part] = bends.Lines[i];
        float way = 0;
        for (size_t point = 1; point < side.Line.size(); ++point) {
            way += Distance(side.Line[point - 1], side.Line[point]);
            if (way > bends.Metres[i] + Apart && way < last) line.push_back(side.Line[point]);
        }
        if (isRing) std::ranges::copy(bends.Lines[1 - i] | std::views::reverse, std::back_inserter(line));
        // Back from the order outwards from the seam to the street's own.
        line = EndOf(side).Far().Turned(std::move(line));
    }
    return lines;
}

void DraggedSeam::Lay(const std::vector<std::vector<Vec3>>& lines) {
    for (size_t i = 0; i < lines.size(); ++i) {
        DrawnStreet& street = parts_[i].Street->drawnStreet;
        street.ChangeBesidePlaces([&] { street.SetCustomPath(lines[i]); });
    }
    // Only now do both ends of each joint lie where they belong.
    for (const auto& [end, next] : joints_) end->Owner().GetInParents<RoadParent>()->Join(*end, *next);
}

}  // namespace city
