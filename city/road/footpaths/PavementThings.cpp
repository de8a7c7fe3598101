/*
 * Remembers what stands beside the streets, props and pedestrian nodes, and takes it along when
 * the lanes shift. The constructor notes the lane beside each thing, so it has to run before the
 * streets change, and LeadAlong afterwards. That gathers the lanes anew, works out where each
 * thing belongs now, and keeps those that have to move. Nodes within a pavement are taken out of
 * it, moved, and then joined to a pavement again. In between, deleted objects and nodes are
 * possible, so references are checked before use.
 */
#include "city/road/PavementThings.h"

#include "city/road/PathHelper.h"
#include "city/road/PathLines.h"
#include "city/road/PedestrianNode.h"
#include "city/road/PedestrianNodeCreator.h"
#include "city/road/RoadSegment.h"
#include "city/road/RoadSegmentCreator.h"
#include "engine/physics/CollisionCategories.h"
#include "engine/physics/PhysicsAuthoring.h"
#include "engine/scene/Stage.h"

namespace city {

// Those along which pavements lead: none within a junction, and none into parking places.
class PavementThings::Lanes {
public:
    // The second list is a copy that is thinned out below. The full one is still needed to look
    // for street ends and for room beside any lane.
    explicit Lanes(const Stage& stage) : all_(SegmentLinesOf(stage.FindAll<RoadSegment>())), segments_(all_) {
        for (SegmentLines& of : segments_) {
            const auto* segment = of.Segment->Owner().Get<RoadSegmentCreator>();
            const bool isJunction = segment && segment->Arms().size() > 2;
            std::erase_if(of.Lines, [&](const PathLine& line) {
                const TrafficNode* end = line.Source->connectedTrafficNode.Get();
                // FindBeside follows the connected node without a check, so lines without one must
                // go here. The test comes first because the last one uses that node.
                return !end || (isJunction && !line.Source->IsExternal()) || IsParkingPlace(line.Node) || IsParkingPlace(end);
            });
        }
    }

    std::optional<Kerb> FindBeside(const Vec3& place) const {
        constexpr float HalfLane = 2, Farthest = 7, Beside = 0.1f;  // metres; a cosine
        std::optional<Kerb> found;
        float nearest = Farthest;
        for (const SegmentLines& of : segments_) {
            for (const PathLine& line : of.Lines) {
                if (!line.IsNear(place, Farthest)) continue;
                const Spot spot = SpotNextTo(line, place);
                const Vec3 way = Flat(place - spot.Point);
                const float metres = Length(way);
                // Whatever is nearer than HalfLane stands in the lane and not beside it. This also
                // keeps the division by metres below away from zero.
                if (metres < HalfLane || metres >= nearest || std::abs(place.y - spot.Point.y) > HeadroomOnFoot ||
                    std::abs(Dot(way / metres, spot.Along)) > Beside)
                    continue;
                nearest = metres;
                TrafficNode &first = *line.Node, &last = *line.Source->connectedTrafficNode;
                // Besides the spot and the side, it notes both ends of the lane and where they
                // were, so that MoveOf can tell later how far they went.
                found = {spot.Point,
                         way / metres,
                         {first, last},
                         {first.Owner().Position(), last.Owner().Position()},
                         PathHelper::MetresAlong(line.Points, spot.Point) / PathHelper::LengthOf(line.Points)};
            }
        }
        return found;
    }

    // The outermost lane on the thing's side of the road that is next to where the one beside it has gone.
    std::optional<Kerb> FindAgain(const Kerb& kerb) const {
        constexpr float Farthest = 25, LeastCosine = 0.7f;
        const SegmentLines* street = nullptr;
        std::optional<Kerb> found;
        float nearest = Farthest;
        // Takes the side that the thing was on, whichever way the lane runs, and refuses lanes
        // that have turned by more than about 45 degrees. The ends stay empty, as callers need
        // just the spot and the direction.
        const auto look = [&](const PathLine& line, const Vec3& from) -> std::optional<Kerb> {
            if (!line.IsNear(from, Farthest)) return std::nullopt;
            const Spot spot = SpotNextTo(line, from);
            const Vec3 right = Cross(Up, spot.Along), away = Dot(right, kerb.Away) > 0 ? right : -right;
            return Dot(away, kerb.Away) > LeastCosine ? std::optional(Kerb{spot.Point, away, {}, {}, 0}) : std::nullopt;
        };
        // If a lane still passes within 0.3 m of the old spot, the street didn't move there, even
        // if its ends did, and the search starts from that spot.
        const bool isWhereItWas = std::ranges::any_of(segments_, [&](const SegmentLines& of) {
            return std::ranges::any_of(of.Lines, [&](const PathLine& line) {
                const std::optional<Kerb> here = look(line, kerb.Lane);
                return here && Distance(here->Lane, kerb.Lane) < SamePlace;
            });
        });
        const Vec3 expected = isWhereItWas ? kerb.Lane : kerb.Lane + MoveOf(kerb);
        for (const SegmentLines& of : segments_) {
            for (const PathLine& line : of.Lines) {
                const std::optional<Kerb> here = look(line, expected);
                if (!here || Distance(here->Lane, expected) >= nearest) continue;
                nearest = Distance(here->Lane, expected);
                found = here;
                street = &of;
            }
        }
        if (!found) return std::nullopt;
        // A copy, as found changes in the loop while the distances have to be measured from one
        // fixed lane.
        const Kerb next = *found;
        for (const PathLine& line : street->Lines) {
            const std::optional<Kerb> here = look(line, next.Lane);
            const Vec3 way = here ? here->Lane - next.Lane : Zero;
            // Counts lanes that are less than half a metre further along the street as side by
            // side. Of lanes at 0, 3.5 and 7 m towards the thing, the one at 7 is taken.
            const bool isBeside = std::abs(Dot(way, Cross(Up, next.Away))) < 0.5f;
            if (here && isBeside && Dot(way, next.Away) > Dot(found->Lane - next.Lane, next.Away)) found = here;
        }
        return found;
    }

    bool AreFarFrom(const Vec3& place) const {
        constexpr float Room = 2.5f;  // metres from the middle of a lane
        // Takes all lanes, with those in junctions and into parking places, since a thing must not
        // stand on these either.
        for (const SegmentLines& of : all_) {
            for (const PathLine& line : of.Lines)
                if (line.IsNear(place, Room) && PathHelper::DistanceTo(line.Points, place) < Room) return false;
        }
        return true;
    }

private:
    struct Spot {
        Vec3 Point, Along;
    };

    static constexpr float SamePlace = 0.3f;  // metres

    // As the ends of its street have moved.
    Vec3 MoveOf(const Kerb& kerb) const {
        constexpr float Slant = 0.1f;  // one that moves along its street takes nothing with it
        Vec3 move = Zero;
        for (const int end : {0, 1}) {
            const Vec3 moved = kerb.Ends[end] ? kerb.Ends[end]->Owner().Position() - kerb.EndPlaces[end] : Zero;
            const bool isAside = std::abs(Dot(moved, kerb.Away)) > Slant * Length(moved);
            // Each end counts by how near the thing was to it. With a share of 0.25, a far end
            // that moves 4 m aside moves the thing by 1 m, and if both ends move 4 m, it goes 4 m.
            if (isAside && !HasEndAt(kerb.EndPlaces[end])) move += moved * (end == 1 ? kerb.Share : 1 - kerb.Share);
        }
        return move;
    }

    // Where a street is cut, its own end goes to the cut, and the other piece ends where it did.
    bool HasEndAt(const Vec3& place) const {
        return std::ranges::any_of(all_, [&](const SegmentLines& of) {
            return std::ranges::any_of(
                of.Lines, [&](const PathLine& line) { return Distance(line.Node->Owner().Position(), place) < SamePlace; });
        });
    }

    // What a new junction leaves no room for goes along the street, and not right up to the crosswalk.
    static Spot SpotNextTo(const PathLine& line, const Vec3& place) {
        constexpr float FromEnd = 4, AtEnd = 0.5f;  // metres
        const std::vector<Vec3>& points = line.Points;
        const int stretch = PathHelper::NearestStretch(points, place);
        Spot spot{PathHelper::NearestPoint(points[stretch], points[stretch + 1], place),
                  NormalizedSafe(Flat(points[stretch + 1] - points[stretch]))};
        // Beside a stretch this is 0, as the way to the nearest point is square to it. It grows
        // when the place lies past an end.
        const float length = PathHelper::LengthOf(points), beyond = Dot(place - spot.Point, spot.Along);
        // On a lane of 30 m, something 2 m past the end gets the spot at 26 m. Lanes of up to 8 m
        // are left alone, as the two spots would meet or change places there.
        if (std::abs(beyond) > AtEnd && length > 2 * FromEnd)
            spot.Point = PathHelper::PointAlong(points, beyond < 0 ? FromEnd : length - FromEnd);
        return spot;
    }

    // The order matters: members are set up as declared, and the second is copied from the first.
    std::vector<SegmentLines> all_, segments_;
};

static bool IsOfRoad(const Component& thing) { return thing.Owner().GetInParents<RoadSegment>() != nullptr; }

PavementThings::PavementThings(const Stage& stage) : stage_(stage) {
    std::vector<SceneObject*> objects;
    // A node below a shape is skipped here, as it moves with the object that holds it.
    for (const PedestrianNode* node : stage.FindAll<PedestrianNode>())
        if (!IsOfRoad(*node) && !node->Owner().GetInParents<PhysicsShapeAuthoring>()) objects.push_back(&node->Owner());
    for (const PhysicsShapeAuthoring* shape : stage.FindAll<PhysicsShapeAuthoring>()) {
        if (shape->belongsTo != CollisionCategories::Props || IsOfRoad(*shape)) continue;
        const auto* body = shape->Owner().GetInParents<PhysicsBodyAuthoring>();
        // The body's object is the one to move, as the shape may be a child of it. Several shapes
        // below one body give the same object, which is added once.
        SceneObject& object = body ? body->Owner() : shape->Owner();
        if (std::ranges::find(objects, &object) == objects.end()) objects.push_back(&object);
    }
    if (objects.empty()) return;
    const Lanes lanes(stage);
    for (SceneObject* object : objects) Add(*object, lanes);
}

void PavementThings::Add(SceneObject& object, const Lanes& lanes) {
    constexpr float Straight = 0.95f;  // a cosine
    const Vec3 place = object.Position();
    const std::optional<Kerb> kerb = lanes.FindBeside(place);
    if (!kerb) return;
    Thing& thing = things_.emplace_back(Thing{object, place, *kerb, {}});
    const auto* node = object.Get<PedestrianNode>();
    if (!node) return;
    // Before it and behind it, seen along the street.
    const Vec3 along = Cross(Up, kerb->Away);
    for (const Vec3& side : {along, -along}) {
        PedestrianNode* next = nullptr;
        float best = Straight;
        node->IterateConnectedNodes([&](PedestrianNode& other) {
            // Of the neighbours within about 18 degrees of the street's direction, the straightest
            // one counts.
            const float cosine = Dot(NormalizedSafe(Flat(other.Owner().Position() - place)), side);
            if (cosine > best) std::tie(best, next) = std::pair(cosine, &other);
        });
        if (next) thing.Pavement.push_back({*next, next->Owner().Position(), IsOfRoad(*next)});
    }
    // A node with a neighbour on just one side isn't taken out of its pavement, but moved with its
    // connections. TakeOut relies on there being two entries or none.
    if (thing.Pavement.size() < 2) thing.Pavement.clear();
}

void PavementThings::FindTargets(const Lanes& lanes) {
    constexpr float Same = 0.3f;  // metres
    for (Thing& thing : things_) {
        const std::optional<Kerb> kerb = lanes.FindAgain(thing.At);
        // This stands for things that find no lane, and for those that have to move just because
        // their pavement changes: they are joined again where they are.
        thing.Target = thing.Place;
        if (kerb) {
            // Keeps the distance from the outermost lane: if that comes 2 m nearer, the thing goes
            // 2 m further out. Its height above the lane stays too.
            const float metres = Dot(thing.Place - thing.At.Lane, thing.At.Away);
            const Vec3 target = kerb->Lane + kerb->Away * metres + Up * (thing.Place.y - thing.At.Lane.y);
            // Beside a new junction there may be room for it.
            const bool canStay = thing.Pavement.empty() && std::abs(Dot(target - thing.Place, thing.At.Away)) < Same &&
                                 lanes.AreFarFrom(thing.Place);
            thing.HasToMove = Distance(target, thing.Place) > Same && !canStay;
            if (thing.HasToMove) {
                thing.Target = target;
                // The turn from the old direction away from the lane to the new one. Things that
                // are marked further below don't get it, but these are nodes, which LeadAlong
                // doesn't turn.
                thing.Turn = LookRotation(kerb->Away) * Conjugate(LookRotation(thing.At.Away));
            }
        }
        const auto isLost = [&](const Next& next) {
            return next.IsOfRoad && (!next.Node || Distance(next.Node->Owner().Position(), next.Place) > Same);
        };
        if (std::ranges::any_of(thing.Pavement, isLost)) thing.HasToMove = true;
    }
    // Those that a pavement leads through one after the other go together.
    const auto followsOther = [&](const Thing& thing) {
        return std::ranges::any_of(things_, [&](const Thing& other) {
            return other.HasToMove && std::ranges::any_of(thing.Pavement, [&](const Next& next) {
                       return next.Node && &next.Node->Owner() == other.Object.Get();
                   });
        });
    };
    // Repeats until a round marks nothing more, as the mark may have to travel against the order
    // of the list. For C, B, A in a row with A marked, the first round finds B and the second C.
    for (bool hasFound = true; hasFound;) {
        hasFound = false;
        for (Thing& thing : things_)
            if (!thing.HasToMove && followsOther(thing)) thing.HasToMove = hasFound = true;
    }
}

// The pavement then leads past it, unless its street has a new one.
void PavementThings::TakeOut(Thing& thing) {
    auto& node = *thing.Object->Get<PedestrianNode>();
    PedestrianNode *before = thing.Pavement[0].Node.Get(), *behind = thing.Pavement[1].Node.Get();
    // Has to be read before the connections are removed. A pavement that was already interrupted
    // here isn't closed.
    const bool isWhole = before && behind && node.ConnectedTo(*before) && node.ConnectedTo(*behind);
    for (PedestrianNode* next : {before, behind})
        if (next) node.RemoveConnection(next);
    if (isWhole) before->AddConnection(behind);
    // Neighbours that are to be taken out as well now point past this node. So when A and B
    // between X and Y go one after the other, X is joined to B and then to Y.
    for (Thing& other : things_) {
        for (Next& next : other.Pavement) {
            if (next.Node != &node) continue;
            const bool isBefore = before && &before->Owner() == other.Object.Get();
            next.Node = isBefore ? behind : before;
        }
    }
}

void PavementThings::LeadAlong(PedestrianNodeCreator& footpaths) {
    // What was deleted or moved by someone else in the meantime is left alone.
    std::erase_if(things_, [](const Thing& thing) { return !thing.Object || thing.Object->Position() != thing.Place; });
    if (things_.empty()) return;
    FindTargets(Lanes(stage_));
    std::erase_if(things_, [](const Thing& thing) { return !thing.HasToMove; });
    // TakeOut rewrites the neighbours in things_, so the original ones are kept for joining the
    // nodes again.
    const std::vector<Thing> before = things_;
    // All nodes leave their pavements before the first one moves, so that none is joined to a
    // neighbour that is about to go.
    for (Thing& thing : things_)
        if (!thing.Pavement.empty()) TakeOut(thing);
    for (const Thing& thing : things_) {
        thing.Object->SetPosition(thing.Target);
        if (!thing.Object->Get<PedestrianNode>()) thing.Object->SetRotation(thing.Turn * thing.Object->Rotation());
    }
    for (const Thing& thing : before) {
        if (thing.Pavement.empty()) continue;
        auto& node = *thing.Object->Get<PedestrianNode>();
        // The node goes into a walkway at its new place if that works. Otherwise it gets its old
        // neighbours back, from the copy.
        if (footpaths.SplitWalkwayAt(node)) continue;
        for (const Next& next : thing.Pavement) node.AddConnection(next.Node.Get());
    }
}

}  // namespace city
