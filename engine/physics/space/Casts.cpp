// The queries of a space. They only read.
#include "engine/physics/space/SpaceInside.h"

namespace engine::physics {

namespace {

// Pieces lie relative to the space's origin, so the probe is moved there. StrikeOf adds the origin
// again.
Piece PieceOf(const SpaceInside& space, const Probe& probe) {
    return ShapeAt{probe.Shape, btTransform(ToBullet(probe.Rotation), ToBullet(probe.Position) - space.Origin)}.Whole();
}

bool IsFinite(const Volume& bounds) { return std::isfinite(bounds.Mins().length2() + bounds.Maxs().length2()); }

// The caller's own test comes last, for fixtures that passed the others. An empty one takes them
// all.
bool IsChosen(const Fixture& fixture, const Choice& choice) {
    return choice.Filter.Meets(fixture.Settings().Filter) && (choice.Triggers || !fixture.Settings().IsTrigger) &&
           (!choice.Accepts || choice.Accepts(fixture));
}

Strike StrikeOf(const SpaceInside& space, const Fixture& fixture, const Gap& gap, double distance) {
    return {&fixture, ExactFromBullet(gap.OnSecond + space.Origin), FromBullet(gap.Normal), static_cast<float>(distance)};
}

// Order settles equal distances, so sorted strikes do not depend on how the trees were walked.
bool ComesBefore(const Strike& a, const Strike& b) {
    return std::pair(a.Distance, a.Target->Order) < std::pair(b.Distance, b.Target->Order);
}

// Calls `found` for what the probe hits, near bounds first. `length` may shrink meanwhile.
void ForStrikes(const SpaceInside& space, const Cast& cast, const Choice& choice, const double& length,
                Callback<void(const Strike&)> found) {
    const Piece moving = PieceOf(space, cast.Moving);
    // A sliding cast stops Clearance short of a piece, and bare bounds could miss one that near.
    const Volume start = Swept(moving.Bounds(), AllAxes(0), 2 * Clearance);
    // Zero, NaN and infinite directions cannot be normalized. The negated comparison turns away a
    // NaN length as well as a negative one, while 0 is allowed.
    if (!std::isnormal(ToBullet(cast.Direction).length2()) || !IsFinite(start) || !(length >= 0)) return;
    const btVector3 direction = ToBullet(cast.Direction).normalized();

    const auto visit = [&](const btDbvtNode& leaf) {
        const Fixture& fixture = FixtureIn(leaf);
        if (!IsChosen(fixture, choice)) return;
        std::optional<Strike> first;
        double left = length;
        space.ShapeOf(fixture).ForPiecesAlong(start, direction, left, [&](int, const Piece& piece) {
            const std::optional<Approach> hit = cast.Start == AtStart::Slides
                                                    ? SweepClear(moving, piece, direction, left, Clearance)
                                                    : Sweep(moving, piece, direction, left);
            // A piece met at the very start is skipped alone: others of the same fixture may still
            // be hit farther on.
            if (!hit || (hit->Went == 0 && cast.Start == AtStart::Skipped)) return;
            first = StrikeOf(space, fixture, hit->There, hit->Went);
            // Later pieces are swept only this far, so the next hit may replace the first without
            // a comparison.
            left = first->Distance;
        });
        if (first) found(*first);
    };
    // Trees are passed over as a whole by their categories; IsChosen still asks each fixture in
    // the rest.
    const MovingVolume way(start, direction);
    for (const auto& tree : space.Trees)
        if (tree->Categories & choice.Filter.CollidesWith) WalkAlong(tree->Leaves, way, length, visit);
}

// Calls `visit` for the pieces that may lie within `reach` of a probe.
void ForPiecesNear(const SpaceInside& space, const Piece& probe, double reach, const Choice& choice,
                   Callback<void(const Fixture&, const Piece&)> visit) {
    const Volume bounds = Swept(probe.Bounds(), AllAxes(0), reach);
    if (!IsFinite(bounds)) return;
    for (const auto& tree : space.Trees) {
        if (!(tree->Categories & choice.Filter.CollidesWith)) continue;
        WalkWithin(tree->Leaves, bounds, [&](const btDbvtNode& leaf) {
            const Fixture& fixture = FixtureIn(leaf);
            if (!IsChosen(fixture, choice)) return;
            space.ShapeOf(fixture).ForPiecesWithin(bounds, [&](int, const Piece& piece) { visit(fixture, piece); });
        });
    }
}

}  // namespace

std::optional<Strike> Space::CastNearest(const Cast& cast, const Choice& choice) const {
    std::optional<Strike> nearest;
    // ForStrikes holds this by reference, so what the callback writes shortens the rest of the
    // walk. After a hit at 3 m of 10, the next fixtures are swept for 3 m.
    double length = cast.Length;
    ForStrikes(*inside_, cast, choice, length, [&](const Strike& strike) {
        if (nearest && !ComesBefore(strike, *nearest)) return;
        nearest = strike;
        length = strike.Distance;  // nothing farther matters from now on
    });
    return nearest;
}

std::vector<Strike> Space::CastAll(const Cast& cast, const Choice& choice) const {
    std::vector<Strike> strikes;
    // The length stays as it is here, so a near fixture does not hide those behind it. Each one
    // struck gives a single strike, its nearest.
    ForStrikes(*inside_, cast, choice, cast.Length, [&](const Strike& strike) { strikes.push_back(strike); });
    std::ranges::sort(strikes, ComesBefore);
    return strikes;
}

std::vector<const Fixture*> Space::Overlap(const Probe& probe, const Choice& choice) const {
    const Piece own = PieceOf(*inside_, probe);
    std::vector<const Fixture*> found;
    ForPiecesNear(*inside_, own, 0, choice, [&](const Fixture& fixture, const Piece& piece) {
        // The pieces of a fixture come one after another, so comparing with the last entry keeps
        // it from being listed twice, and spares further tests.
        if ((found.empty() || found.back() != &fixture) && physics::Overlap(own, piece)) found.push_back(&fixture);
    });
    std::ranges::sort(found, {}, &Fixture::Order);
    return found;
}

std::optional<Strike> Space::Deepest(const Probe& probe, float reach, const Choice& choice) const {
    const Piece own = PieceOf(*inside_, probe);
    std::optional<Strike> deepest;
    ForPiecesNear(*inside_, own, reach, choice, [&](const Fixture& fixture, const Piece& piece) {
        const Gap gap = GapBetween(own, piece);
        const Strike strike = StrikeOf(*inside_, fixture, gap, gap.Distance);
        // Widened bounds may meet where the shapes lie farther apart, so the gap itself is
        // checked. With a reach of 0.1, gaps of 0.05 and 0.02 both count and 0.02 wins, while one
        // of 0.2 is dropped.
        if (strike.Distance < reach && (!deepest || ComesBefore(strike, *deepest))) deepest = strike;
    });
    return deepest;
}

}  // namespace engine::physics
