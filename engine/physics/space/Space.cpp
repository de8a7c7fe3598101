// Fixtures, and the trees in which they are found.
#include "engine/physics/space/SpaceInside.h"

namespace engine::physics {

namespace {

using Tree = SpaceInside::Tree;

// Adds a tree when none matches, so the index is valid either way. Fixtures keep it in `tree_`, so
// erasing or reordering trees would point them at the wrong one.
int FindTree(std::vector<std::unique_ptr<Tree>>& trees, Tree::Kind kind, uint32_t categories) {
    for (size_t i = 0; i < trees.size(); ++i)
        if (trees[i]->What == kind && trees[i]->Categories == categories) return static_cast<int>(i);
    trees.emplace_back(new Tree{kind, categories});
    return static_cast<int>(trees.size()) - 1;
}

}  // namespace

Space::Space(const Vec3& origin) : inside_(std::make_unique<SpaceInside>(origin)) {}
// Defaulted here, where SpaceInside is complete, since the unique_ptr must be able to delete it.
Space::~Space() = default;

void Space::SetGravity(const Vec3& gravity) {
    if (ToBullet(gravity) == inside_->Gravity || !std::isfinite(LengthSquared(gravity))) return;
    inside_->Gravity = ToBullet(gravity);
    // A step gives gravity only to bodies that are awake, so sleepers would go on resting as under
    // the old one.
    for (Body* body : inside_->Bodies) body->Wake();
}

void Space::Step(float seconds) { inside_->Step(seconds); }
std::span<Body* const> Space::Moved() const { return inside_->IslandBodies; }
std::span<const Touching> Space::Touches() const { return inside_->Touches; }

std::span<const TouchPoint> Space::PointsOf(const Touching& touch) const {
    // `FirstPoint` counts into the list of the last step, which Step clears, so a Touching kept
    // from an earlier step no longer fits.
    return std::span(inside_->TouchPoints).subspan(touch.FirstPoint, touch.PointCount);
}

void Space::ForFixtures(const SolidBounds& within, Callback<void(const Fixture&)> visit) const {
    const Volume bounds = Volume::FromMM(ToBullet(within.Min) - inside_->Origin, ToBullet(within.Max) - inside_->Origin);
    // Leaves of movers are roomier than their bounds, so a fixture a little outside `within` may
    // be visited too.
    for (const auto& tree : inside_->Trees)
        WalkWithin(tree->Leaves, bounds, [&](const btDbvtNode& leaf) { visit(FixtureIn(leaf)); });
}

void Space::ForContactPoints(Callback<void(const TouchPoint&)> visit) const {
    for (const Pair& pair : inside_->Pairs) {
        for (const Patch& patch : pair.Patches) {
            for (int i = 0; i < patch.Points->getNumContacts(); ++i) {
                const btManifoldPoint& point = patch.Points->getContactPoint(i);
                if (point.getDistance() < Skin)
                    visit({FromBullet(point.m_positionWorldOnB + inside_->Origin), FromBullet(point.m_normalWorldOnB)});
            }
        }
    }
}

SpaceInside::SpaceInside(const Vec3& origin) : Origin(ToBullet(origin)), Ground(0, nullptr, nullptr) {}

btTransform SpaceInside::ToInside(const RigidTransform& place) const {
    return btTransform(ToBullet(place.Rotation), ToBullet(place.Position) - Origin);
}

RigidTransform SpaceInside::ToWorld(const btTransform& place) const {
    return {FromBullet(place.getOrigin() + Origin), FromBullet(place.getRotation())};
}

ShapeAt SpaceInside::ShapeOf(const Fixture& fixture) const {
    const FixtureSettings& settings = fixture.settings_;
    const Body* body = fixture.body_;
    if (!body) return {settings.Shape, ToInside(settings.Place), settings.Scale};
    // The rigid body's transform is that of the mass frame, so the fixture's place is first made
    // relative to it. Without rotations, a mass frame at y = 1 and a fixture at y = 3 give 2; with
    // the centre of mass at y = 11, the fixture is at y = 13.
    const btTransform fromCenter = ToBullet(body->settings_.Mass.Frame).inverseTimes(ToBullet(settings.Place));
    return {settings.Shape, body->rigid_->getWorldTransform() * fromCenter, settings.Scale, body->IsDynamic()};
}

void SpaceInside::File(Fixture& fixture) {
    fixture.bounds_ = FromBullet(Swept(ShapeOf(fixture).Bounds(), AllAxes(0), Skin));
    if (!fixture.bounds_.IsFinite()) return fixture.Leave();  // one lost object must not hide all others
    Disturb(fixture);

    // Moving is asked first, so a plane that has a body counts as a mover. Other planes stay
    // apart, since their huge bounds would swell the nodes above them.
    const Tree::Kind kind = Moves(fixture)                                                ? Tree::Kind::Moving
                            : fixture.settings_.Shape.What() == PhysicsShape::Kind::Plane ? Tree::Kind::Endless
                                                                                          : Tree::Kind::Standing;
    const int index = FindTree(Trees, kind, fixture.settings_.Filter.BelongsTo);
    if (index == fixture.tree_) return FitLeaf(fixture);
    Unfile(fixture);
    Tree& tree = *Trees[index];
    fixture.tree_ = index;
    fixture.leaf_ = tree.Leaves.insert(Moves(fixture) ? RoomFor(fixture) : ToBullet(fixture.bounds_), &fixture);
    // Bullet does not balance while it inserts, and a city comes in rows.
    if (++tree.Inserted < 64 + tree.Leaves.m_leaves / 2) return;
    // Due when the insertions reach 64 plus half the leaves. A tree filled from empty gets here at
    // 127 leaves (64 + 63), then at 381, so it happens ever more rarely as the tree grows.
    Rebalance(tree.Leaves);
    tree.Inserted = 0;
}

void SpaceInside::Unfile(Fixture& fixture) {
    if (fixture.leaf_) Trees[fixture.tree_]->Leaves.remove(fixture.leaf_);
    fixture.leaf_ = nullptr;
    fixture.tree_ = -1;
}

// What moved once will move again: its leaf leaves it some room, most of it ahead.
Volume SpaceInside::RoomFor(const Fixture& fixture) const {
    return Swept(ToBullet(fixture.bounds_), TravelOf(fixture.body_) * 8, 0.2);
}

void SpaceInside::FitLeaf(Fixture& fixture) {
    // Needs a leaf. Bounds that are no longer finite never reach the tree; the leaf stays where it
    // last was.
    if (fixture.leaf_->volume.Contain(ToBullet(fixture.bounds_)) || !fixture.bounds_.IsFinite()) return;
    Volume room = RoomFor(fixture);
    Trees[fixture.tree_]->Leaves.update(fixture.leaf_, room);
}

void SpaceInside::Disturb(Fixture& fixture) {
    // Where nothing moves, there is nobody to find. Whoever comes later looks for itself.
    const auto holdsMovers = [](const auto& tree) { return tree->What == Tree::Kind::Moving && !tree->Leaves.empty(); };
    if (Moves(fixture) || std::ranges::any_of(Trees, holdsMovers)) Disturbed.Add(fixture);
    if (!fixture.leaf_) return;
    // A suspension's hold on its ground is no Pair, so DropContacts does not wake its body.
    for (Suspension* suspension : Suspensions)
        if (suspension->StandsOn(fixture)) suspension->body_->Wake();
}

void Fixture::Set(Space& space, Body* body, const FixtureSettings& settings) {
    if (&space != space_ || body != body_ || settings.IsTrigger != settings_.IsTrigger) Leave();
    else if (settings == settings_) return;
    settings_ = settings;
    // Written so that a NaN scale also leaves. The settings are stored by then.
    if (settings.Shape.What() == PhysicsShape::Kind::None || !(settings.Scale > 0)) return Leave();

    // `space_` is null only when the fixture enters anew, so the body lists it once. This must
    // come before `space_` is set.
    if (!space_ && body) body->fixtures_.push_back(this);
    space_ = &space;
    body_ = body;
    DropContacts();
    if (body) body->Wake();
    space.Inside().File(*this);
}

void Fixture::WakeNeighbours() const {
    for (const Pair* pair : pairs_)
        if (Body* other = pair->Other(*this).body_; other && !pair->Patches.empty()) other->Wake();
}

void Fixture::DropContacts() {
    // Must come before the clearing, since only neighbours whose pair still has patches are woken.
    WakeNeighbours();
    for (Pair* pair : pairs_) pair->Patches.clear();
}

// Does nothing outside a space. The loop relies on RemovePair to take the pair out of `pairs_`,
// and the last lines clear what the steps before them still use.
void Fixture::Leave() {
    if (!space_) return;
    SpaceInside& space = space_->Inside();
    while (!pairs_.empty()) space.RemovePair(*pairs_.back());
    for (Suspension* suspension : space.Suspensions) suspension->Forget(*this);
    space.Disturbed.Remove(*this);
    space.Unfile(*this);
    if (body_) std::erase(body_->fixtures_, this);
    space_ = nullptr;
    body_ = nullptr;
}

RigidTransform Fixture::PlaceInWorld() const { return space_->Inside().ToWorld(space_->Inside().ShapeOf(*this).Place); }

void Fixture::Ignore(Fixture& other, bool ignores) {
    // The fixture with the higher order keeps the list for both: between 3 and 8, it is 8 that
    // stores 3. Orders are stored, not pointers, so none can dangle.
    if (Order < other.Order) return other.Ignore(*this, ignores);
    if (Ignores(other) == ignores) return;
    if (ignores) ignored_.push_back(other.Order);
    else std::erase(ignored_, other.Order);
    for (Fixture* fixture : {this, &other})
        if (fixture->space_) fixture->space_->Inside().Disturb(*fixture);
}

bool Fixture::Ignores(const Fixture& other) const {
    if (Order < other.Order) return other.Ignores(*this);
    return std::ranges::find(ignored_, other.Order) != ignored_.end();
}

}  // namespace engine::physics
