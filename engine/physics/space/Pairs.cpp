// Who touches whom in a step, and where.
#include "engine/physics/space/SpaceInside.h"

namespace engine::physics {

namespace {

// Nearer than this, a contact begins even if nothing presses. It ends at `Skin`.
constexpr double ContactBegins = 0.002;
// In metres, as the lever of the weight. Without it a ragdoll's round limbs never stop rolling.
constexpr double LinkedRollingFriction = 0.02;

bool Counts(const btManifoldPoint& point, double within) { return point.getDistance() < within || point.m_appliedImpulse > 0; }

// A gap that will be there once the first piece has gone `way`, as a point of the bodies where they are now. It takes over the
// impulse that was found there in the step before.
btManifoldPoint PointOf(const Gap& gap, const btVector3& way, const btPersistentManifold& known) {
    const btVector3 onFirst = gap.OnFirst() - way;
    btManifoldPoint point(known.getBody0()->getWorldTransform().invXform(onFirst),
                          known.getBody1()->getWorldTransform().invXform(gap.OnSecond), gap.Normal,
                          gap.Distance - way.dot(gap.Normal));
    point.m_positionWorldOnA = onFirst;
    point.m_positionWorldOnB = gap.OnSecond;
    if (const int same = known.getCacheEntry(point); same >= 0)
        point.m_appliedImpulse = known.getContactPoint(same).m_appliedImpulse;
    return point;
}

// Speculative contacts: where `a` will meet `b` on its way, which is given back. The solver lets it come just that far,
// so nothing is too fast for a wall.
btVector3 FindContactsAhead(const Piece& a, const Piece& b, const btVector3& travel, Callback<void(const Gap&)> found) {
    const double length = travel.length();
    if (length < 1e-6) return travel;
    const btVector3 direction = travel / length;
    const std::optional<Approach> hit = Sweep(a, b, direction, length);
    if (!hit) return travel;
    // A little further, so that whole faces meet, and the joint between two slabs of a floor is not taken for a wall.
    const auto depthFor = [](const Piece& piece) { return piece.InnerRadius() > 0 ? piece.InnerRadius() / 2 : Skin; };
    const btVector3 way = direction * (hit->Went + std::min({Skin, depthFor(a), depthFor(b)}));
    FindContacts(a.MovedBy(way), b, Skin, found);
    return way;
}

}  // namespace

btVector3 SpaceInside::TravelOf(const Body* body) const {
    if (!body) return AllAxes(0);
    const btRigidBody& rigid = *body->rigid_;
    return (rigid.getLinearVelocity() + rigid.getTotalForce() * (rigid.getInvMass() * Seconds)) * Seconds;
}

double SpaceInside::SwingOf(const Fixture& fixture) const {
    if (!fixture.body_) return 0;
    const btRigidBody& rigid = *fixture.body_->rigid_;
    const Volume bounds = ToBullet(fixture.bounds_);
    const double arm = bounds.Center().distance(rigid.getCenterOfMassPosition()) + bounds.Extents().length();
    return arm * std::min(rigid.getAngularVelocity().length() * Seconds, 1.0);
}

bool SpaceInside::MayTouch(const Fixture& a, const Fixture& b) {
    if (&a == &b || (a.body_ && a.body_ == b.body_) || !a.settings_.Filter.Meets(b.settings_.Filter) || a.Ignores(b))
        return false;
    if (a.settings_.IsTrigger || b.settings_.IsTrigger) return Moves(a) || Moves(b);
    if (!(a.body_ && a.body_->IsDynamic()) && !(b.body_ && b.body_->IsDynamic())) return false;
    return !a.body_ || !b.body_ ||
           std::ranges::none_of(a.body_->links_, [&](const Link* link) { return link->Other(*a.body_) == b.body_; });
}

// What a moving fixture may touch, and cannot move.
bool SpaceInside::StandsBefore(const Fixture& moving, const Fixture& other) {
    return (!other.body_ || (!other.body_->IsDynamic() && !other.body_->IsAwake())) && MayTouch(moving, other);
}

void SpaceInside::Seek(Fixture& seeker, std::vector<Find>& finds) const {
    const auto visit = [&](const btDbvtNode& leaf) {
        Fixture& other = FixtureIn(leaf);
        if (other.sought_ == StepNumber && other.Order > seeker.Order) return;  // that one finds this one
        if (!seeker.bounds_.Touches(other.bounds_) || !MayTouch(seeker, other)) return;
        const std::vector<Pair*>& fewer = seeker.pairs_.size() < other.pairs_.size() ? seeker.pairs_ : other.pairs_;
        const auto known =
            std::ranges::find(fewer, std::pair<uint64_t, uint64_t>(std::minmax(seeker.Order, other.Order)), &Pair::Key);
        finds.push_back({&seeker, &other, known == fewer.end() ? nullptr : *known});
    };
    for (const auto& tree : Trees) {
        const bool matters = Moves(seeker) || tree->What == Tree::Kind::Moving;
        if (matters && tree->Categories & seeker.settings_.Filter.CollidesWith)
            WalkWithin(tree->Leaves, ToBullet(seeker.bounds_), visit);
    }
}

void SpaceInside::FindPairs() {
    for (const Body* body : Awake)
        for (Fixture* fixture : body->fixtures_) Disturbed.Add(*fixture);
    Seekers.assign(Disturbed.begin(), Disturbed.end());
    Disturbed.Clear();
    InBatches(Seekers, [&](Fixture* seeker, int) {
        seeker->sought_ = StepNumber;
        const Body* body = seeker->body_;
        if (!body) return;
        // A link may throw its body in any direction.
        const double room = SwingOf(*seeker) + (body->links_.empty() ? 0 : TravelOf(body).length());
        seeker->bounds_ = FromBullet(Swept(ToBullet(seeker->bounds_), TravelOf(body), room));
    });
    for (Fixture* seeker : Seekers) FitLeaf(*seeker);

    Finds.resize(Seekers.size() / BatchSize + 1);
    for (std::vector<Find>& finds : Finds) finds.clear();
    InBatches(Seekers, [&](Fixture* seeker, int batch) { Seek(*seeker, Finds[batch]); });

    Near.clear();
    for (const std::vector<Find>& finds : Finds) {
        for (const Find& find : finds) {
            Pair& pair = find.Known ? *find.Known : AddPair(*find.Seeker, *find.Found);
            pair.Sought = StepNumber;
            Near.push_back(&pair);
        }
    }
    Parted.clear();
    for (const Fixture* seeker : Seekers) {
        for (Pair* pair : seeker->pairs_) {
            if (std::exchange(pair->Sought, StepNumber) != StepNumber) Parted.push_back(pair);
        }
    }
}

Pair& SpaceInside::AddPair(Fixture& a, Fixture& b) {
    Pair& pair = Pairs.emplace_back(a.body_ ? Pair{{&a, &b}} : Pair{{&b, &a}});
    pair.Self = std::prev(Pairs.end());
    for (int side = 0; side < 2; ++side) {
        pair.Slots[side] = static_cast<int>(pair.Sides[side]->pairs_.size());
        pair.Sides[side]->pairs_.push_back(&pair);
    }
    return pair;
}

void SpaceInside::RemovePair(Pair& pair) {
    for (int side = 0; side < 2; ++side) {
        Fixture& fixture = *pair.Sides[side];
        if (fixture.body_ && !pair.Patches.empty()) fixture.body_->Wake();
        Pair& last = *fixture.pairs_.back();
        last.Slots[last.Sides[1] == &fixture] = pair.Slots[side];
        fixture.pairs_[pair.Slots[side]] = &last;
        fixture.pairs_.pop_back();
    }
    Reported.Remove(pair);
    Pairs.erase(pair.Self);
}

void SpaceInside::Collide(Pair& pair) const {
    const Fixture &first = *pair.Sides[0], &second = *pair.Sides[1];
    const ShapeAt a = ShapeOf(first), b = ShapeOf(second);
    const btVector3 travel = TravelOf(first.body_) - TravelOf(second.body_);
    const double swing = SwingOf(first) + SwingOf(second);
    const auto isLinked = [](const Fixture& fixture) { return fixture.body_ && !fixture.body_->links_.empty(); };
    // Contacts with whatever is within reach also stop what would only have passed by. A plane cannot be passed, and a
    // ragdoll needs them, since its links turn its limbs aside within the step.
    const bool looksAround = isLinked(first) || isLinked(second) || b.Shape.What() == PhysicsShape::Kind::Plane;
    const double reach = Skin + (looksAround ? travel.length() + swing : 0);

    pair.Overlaps = false;
    pair.Impulse = 0;
    pair.RelativeVelocity = FromBullet(RigidOf(first.body_).getLinearVelocity() - RigidOf(second.body_).getLinearVelocity());
    a.ForPiecesWithin(Swept(ToBullet(second.bounds_), -travel, reach), [&](int indexA, const Piece& pieceA) {
        b.ForPiecesWithin(Swept(pieceA.Bounds(), travel, reach), [&](int indexB, const Piece& pieceB) {
            if (pair.IsTrigger()) pair.Overlaps = pair.Overlaps || Overlap(pieceA, pieceB);
            else CollidePieces(pair, {indexA, indexB}, pieceA, pieceB, travel, reach);
        });
    });
    std::erase_if(pair.Patches,
                  [&](const Patch& patch) { return patch.Seen != StepNumber || patch.Points->getNumContacts() == 0; });
}

// Whether a triangle is touched at an edge beyond which the ground goes on. What presses into the foot of a slope would meet
// each further triangle from below, and take its edge for a wall.
bool SpaceInside::IsSeam(const Fixture& moving, const Piece& piece, const Piece& triangle, const Gap& gap) const {
    constexpr double FromFace = 0.5, Beyond = 0.05, Above = 0.3;  // the sine of an angle, and metres
    const btVector3 face = TriangleNormal(triangle, piece.Place.getOrigin());
    const btVector3 outwards = gap.Normal - face * gap.Normal.dot(face);
    if (outwards.length() < FromFace) return false;
    const btVector3 from = gap.OnSecond + outwards.normalized() * Beyond + face * Above;
    const Cast ray{{ExactFromBullet(from + Origin)}, FromBullet(-face), static_cast<float>(Above + Beyond)};
    const auto stands = [&](const Fixture& other) { return StandsBefore(moving, other); };
    return moving.space_->CastNearest(ray, {moving.settings_.Filter, /*Triggers=*/false, stands}).has_value();
}

void SpaceInside::CollidePieces(Pair& pair, std::pair<int, int> indexes, const Piece& a, const Piece& b,
                                const btVector3& travel, double reach) const {
    thread_local std::vector<Gap> gaps;
    thread_local std::vector<btManifoldPoint> points;
    gaps.clear();
    const auto collect = [&](const Gap& gap) { gaps.push_back(gap); };
    FindContacts(a, b, reach, collect);
    const btVector3 way = gaps.empty() ? FindContactsAhead(a, b, travel, collect) : AllAxes(0);
    if (b.What == Piece::Kind::Triangle && !gaps.empty() && IsSeam(*pair.Sides[0], a, b, gaps.front()))
        gaps = {OnFace(a, b, gaps.front())};

    const Body *first = pair.Sides[0]->body_, *second = pair.Sides[1]->body_;
    auto patch = std::ranges::find(pair.Patches, indexes, &Patch::Pieces);
    if (patch == pair.Patches.end()) {
        if (gaps.empty()) return;
        auto fresh = std::make_unique<btPersistentManifold>(&RigidOf(first), &RigidOf(second), 0, Skin, BT_LARGE_FLOAT);
        patch = pair.Patches.insert(patch, {.Pieces = indexes, .Radii = {a.Radius, b.Radius}, .Points = std::move(fresh)});
    }
    patch->Seen = StepNumber;
    btPersistentManifold& manifold = *patch->Points;
    points.clear();
    for (const Gap& gap : gaps) points.push_back(PointOf(gap, way, manifold));

    // Three points carry a body. Fewer are joined by those of earlier steps that still hold.
    if (points.size() >= 3) manifold.clearManifold();
    else manifold.refreshContactPoints(RigidOf(first).getWorldTransform(), RigidOf(second).getWorldTransform());
    const bool isLinked = !first->links_.empty() || (second && !second->links_.empty());
    for (btManifoldPoint& point : points) {
        point.m_combinedFriction =
            std::sqrt(std::max(0.0f, pair.Sides[0]->settings_.Friction * pair.Sides[1]->settings_.Friction));
        point.m_combinedRollingFriction = isLinked ? LinkedRollingFriction : 0;
        if (const int same = manifold.getCacheEntry(point); same >= 0) manifold.getContactPoint(same) = point;
        else manifold.addManifoldPoint(point, /*isPredictive=*/true);
    }
}

// After the solver. What went right through a trigger within the step counts as having been inside for this one.
void SpaceInside::NoticeCrossing(Pair& pair) const {
    if (pair.Overlaps || !pair.IsTrigger()) return;
    const auto wayBack = [&](const Body* body) {
        const bool flew = body && body->IsDynamic() && body->solved_ == StepNumber;
        return flew ? StartOf(*body).getOrigin() - body->rigid_->getCenterOfMassPosition() : AllAxes(0);
    };
    const Fixture &first = *pair.Sides[0], &second = *pair.Sides[1];
    const btVector3 back = wayBack(first.body_) - wayBack(second.body_);
    const double length = back.length();
    if (length < Skin) return;

    bool isInside = false, met = false;
    const ShapeAt b = ShapeOf(second);
    ShapeOf(first).ForPiecesWithin(Swept(ToBullet(second.bounds_), -back, 0), [&](int, const Piece& pieceA) {
        b.ForPiecesWithin(Swept(pieceA.Bounds(), back, 0), [&](int, const Piece& pieceB) {
            if (const std::optional<Approach> hit = Sweep(pieceA, pieceB, back / length, length))
                (hit->Went == 0 ? isInside : met) = true;
        });
    });
    pair.Overlaps = met && !isInside;  // the next step finds what is inside
}

void SpaceInside::ReportTouches() {
    std::vector<Pair*> pairs;
    const auto isHeard = [](const Pair* pair) {
        return pair->IsTrigger() || std::max(pair->Sides[0]->Reports, pair->Sides[1]->Reports) != Reporting::Never;
    };
    std::ranges::copy_if(Near, std::back_inserter(pairs), isHeard);
    std::ranges::copy_if(Parted, std::back_inserter(pairs), isHeard);
    std::ranges::copy_if(Reported, std::back_inserter(pairs), [&](const Pair* pair) { return pair->Sought != StepNumber; });
    std::ranges::sort(pairs, {}, &Pair::Key);
    for (Pair* pair : pairs) Report(*pair);
    for (Pair* pair : Parted) RemovePair(*pair);
}

void SpaceInside::Report(Pair& pair) {
    const auto firstPoint = static_cast<uint32_t>(TouchPoints.size());
    const double within = pair.WasTouching || pair.Impulse > 0 ? Skin : ContactBegins;
    for (const Patch& patch : pair.Patches) {
        for (int i = 0; i < patch.Points->getNumContacts(); ++i) {
            const btManifoldPoint& point = patch.Points->getContactPoint(i);
            if (Counts(point, within))
                TouchPoints.push_back({FromBullet(point.m_positionWorldOnB + Origin), FromBullet(point.m_normalWorldOnB)});
        }
    }
    const auto count = static_cast<uint32_t>(TouchPoints.size()) - firstPoint;
    const bool touches = pair.Overlaps || count > 0, touched = std::exchange(pair.WasTouching, touches);
    const bool alsoAtRest = pair.IsTrigger() || std::max(pair.Sides[0]->Reports, pair.Sides[1]->Reports) == Reporting::Always;
    if (touches && alsoAtRest) Reported.Add(pair);
    else Reported.Remove(pair);
    if (!touches && !touched) return;
    const TouchPhase phase = !touches ? TouchPhase::Exit : touched ? TouchPhase::Stay : TouchPhase::Enter;
    Touches.push_back({pair.Sides[0], pair.Sides[1], phase, pair.IsTrigger(), static_cast<float>(pair.Impulse),
                       pair.RelativeVelocity, firstPoint, count});
}

}  // namespace engine::physics
