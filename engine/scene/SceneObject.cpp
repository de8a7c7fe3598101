/*
 * Keeps a tree of objects whose places are stored relative to their parents; world values are
 * worked out on request by walking up, so moving a parent rewrites nothing in its children.
 * Setters write local values and then report through PlaceChanged, which descends only where
 * something is watched. A change of parent runs Unlink, LinkTo and SetSceneBelow in that order,
 * because the list to leave is found through the old parent and scene. Activity and hooks are left
 * to the stage's Settle.
 */
#include "engine/scene/SceneObject.h"

#include "engine/base/Log.h"
#include "engine/scene/ObjectNames.h"
#include "engine/scene/StageInside.h"

#include <algorithm>
#include <unordered_set>

namespace engine {

namespace {

constexpr Vec3 One{1, 1, 1};

// Many small turns add up to a rotation that also stretches.
Quat Tidy(const Quat& rotation) { return std::abs(Dot(rotation, rotation) - 1) > 1e-6f ? Normalized(rotation) : rotation; }

// A zero divisor gives 0, so an axis that is scaled flat yields a finite coordinate: {4, 6, 5}
// over {2, 3, 0} is {2, 2, 0}.
constexpr float Over(float value, float divisor) { return divisor == 0 ? 0 : value / divisor; }
constexpr Vec3 Over(const Vec3& value, const Vec3& divisor) {
    return {Over(value.x, divisor.x), Over(value.y, divisor.y), Over(value.z, divisor.z)};
}

}  // namespace

// The set keeps its elements in place when it grows, and none are erased, so the pointers stay
// valid.
const std::string* SceneObject::Shared(std::string text) {
    static auto& texts = *new std::unordered_set<std::string>;  // outlives every static object
    return &*texts.insert(std::move(text)).first;
}

SceneObject::SceneObject(const std::string* name) : name_(name) {
    static const std::string* noTag = Shared("");
    tag_ = noTag;
}

// Does not leave its siblings' list, so the loop over children_ stays intact while they are
// deleted. The name goes back last, so that destructors of children and components can still read
// it.
SceneObject::~SceneObject() {
    for (SceneObject* child : children_) delete child;
    for (Component* component : components_) delete component;
    ObjectNames::GiveBack(name_);
}

// The new name is taken before the old one is given back, so name_ never points at a returned
// text.
void SceneObject::SetName(std::string name) { ObjectNames::GiveBack(std::exchange(name_, ObjectNames::Take(std::move(name)))); }

void SceneObject::SetTag(const std::string& tag) { tag_ = Shared(tag); }

void SceneObject::SetLayer(int layer) {
    layer_ = std::max(layer, 0);  // -1 stands for a name that content does not know
    PlaceChanged();
}

// No object stores its stage; this is whichever one is current.
Stage& SceneObject::GetStage() const {
    CheckPeer();
    return Stage::Current();
}

// Changes only the object's own flag; Settle has to bring activeInHierarchy_ up to date, here and
// below.
void SceneObject::SetActive(bool active) {
    if (active_ == active) return;
    active_ = active;
    SceneObject* self = this;
    GetStage().inside_->Settle({&self, 1});
}

// Place

Vec3 SceneObject::Position() const { return parent_ ? parent_->ToWorld(localPosition_) : localPosition_; }

void SceneObject::SetPosition(const Vec3& position) { SetLocalPosition(parent_ ? parent_->ToLocal(position) : position); }

Quat SceneObject::Rotation() const {
    Quat rotation = localRotation_;
    for (const SceneObject* above = parent_; above; above = above->parent_) rotation = above->localRotation_ * rotation;
    return rotation;
}

// The conjugate undoes the parent's rotation only at unit length, which Tidy maintains for local
// rotations.
void SceneObject::SetRotation(const Quat& rotation) {
    SetLocalRotation(parent_ ? Conjugate(parent_->Rotation()) * rotation : rotation);
}

// Watching components hear of this twice, the first time with the old rotation still in place.
void SceneObject::SetPositionAndRotation(const Vec3& position, const Quat& rotation) {
    SetPosition(position);
    SetRotation(rotation);
}

void SceneObject::SetLocalPosition(const Vec3& position) {
    localPosition_ = position;
    PlaceChanged();
}

void SceneObject::SetLocalRotation(const Quat& rotation) {
    localRotation_ = Tidy(rotation);
    PlaceChanged();
}

void SceneObject::SetLocalScale(const Vec3& scale) {
    localScale_ = scale;
    PlaceChanged();
}

// Below evenly scaled parents the factors just multiply: {1, 2, 1} under 2 and 3 gives {6, 12, 6}.
// One uneven parent makes the result depend on rotation, so the transformed axes are measured
// along the object's own: turned 90 degrees about up, below a parent scaled {2, 1, 1}, it gets {1,
// 1, 2}.
Vec3 SceneObject::Scale() const {
    float above = 1;
    for (const SceneObject* parent = parent_; parent; parent = parent->parent_) {
        const Vec3& scale = parent->localScale_;
        if (scale.x != scale.y || scale.y != scale.z) {
            const Mat4 place = LocalToWorld();
            return {Dot(Right(), Vec3(place[0])), Dot(Up(), Vec3(place[1])), Dot(Forward(), Vec3(place[2]))};
        }
        above *= scale.x;
    }
    return localScale_ * above;
}

Mat4 SceneObject::LocalToWorld() const {
    // Taking the origin away from each transformed axis leaves only its rotation and scale.
    const Vec3 origin = ToWorld(Zero);
    return {Vec4(ToWorld(engine::Right) - origin, 0), Vec4(ToWorld(engine::Up) - origin, 0),
            Vec4(ToWorld(engine::Forward) - origin, 0), Vec4(origin, 1)};
}

Vec3 SceneObject::ToWorld(const Vec3& localPoint) const {
    Vec3 point = localPoint;
    for (const SceneObject* object = this; object; object = object->parent_) {
        point = object->localPosition_ + object->localRotation_ * (object->localScale_ * point);
    }
    return point;
}

// Undoes ToWorld from the root downwards. With position 10, scale 2 and no rotation, 1 becomes 12
// there, and here (12 - 10) / 2 is 1 again.
Vec3 SceneObject::ToLocal(const Vec3& worldPoint) const {
    const Vec3 point = parent_ ? parent_->ToLocal(worldPoint) : worldPoint;
    return Over(Conjugate(localRotation_) * (point - localPosition_), localScale_);
}

void SceneObject::WatchPlace() {
    // Whatever is above a watched object is watched too, so the walk can stop at the first one
    // marked.
    for (SceneObject* object = this; object && !object->placeWatched_; object = object->parent_) object->placeWatched_ = true;
}

void SceneObject::ReportPlace() {
    for (Component* component : components_) component->OnPlaceChanged();
    for (SceneObject* child : children_) child->PlaceChanged();
}

// The tree

PointerList<SceneObject>& SceneObject::Siblings() const {
    if (parent_) return parent_->children_;
    return scene_ ? scene_->roots_ : GetStage().inside_->Templates;
}

void SceneObject::LinkTo(SceneObject* parent, Scene* scene) {
    parent_ = parent;
    scene_ = scene;
    PointerList<SceneObject>& siblings = Siblings();
    siblingHint_ = static_cast<uint32_t>(siblings.size());
    siblings.Add(this);
    // Without this, moves of the new parents would not reach the watched object.
    if (placeWatched_ && parent) parent->WatchPlace();
}

void SceneObject::Unlink() {
    PointerList<SceneObject>& siblings = Siblings();
    const int index = SiblingIndex();
    siblings.RemoveAt(index);
    if (index < static_cast<int>(siblings.size())) siblings[index]->siblingHint_ = index;  // likely the next to leave
}

void SceneObject::SetSceneBelow(Scene* scene) {
    scene_ = scene;
    for (SceneObject* child : children_) child->SetSceneBelow(scene);
}

void SceneObject::SetParent(SceneObject* parent, bool keepWorldPlace) {
    CheckPeer();
    if (parent) parent->CheckPeer();
    if (parent == parent_) return;
    if (parent && (parent == this || parent->IsBelow(*this))) {
        Log::Error("{}: cannot be put below itself", Name());
        return;
    }
    if (dying_ || (parent && parent->IsForgotten())) {
        Log::Error("{}: cannot be put below {}: one of them is destroyed", Name(), parent ? parent->Name() : "the root");
        return;
    }
    // Read before Unlink, since these are computed through the old parents.
    const Vec3 position = Position(), scale = Scale();
    const Quat rotation = Rotation();
    Scene* scene = parent ? parent->scene_ : scene_;
    const bool crosses = !scene != !scene_;  // becomes part of a template, or comes to life
    Unlink();
    LinkTo(parent, scene);
    SetSceneBelow(scene);
    if (keepWorldPlace) {
        SetPositionAndRotation(position, rotation);
        localScale_ = scale;
        // Tries the old world scale as the local one, then corrects by what came out. For 2 below
        // a parent of scale 4, now is 8, and 2 * (2 / 8) = 0.5 shows as 2 again.
        if (const Vec3 now = Scale(); now != scale) localScale_ = scale * Over(scale, now);
    }
    PlaceChanged();
    SceneObject* self = this;
    GetStage().inside_->Settle({&self, 1}, crosses);
}

SceneObject& SceneObject::Root() const { return parent_ ? parent_->Root() : const_cast<SceneObject&>(*this); }

SceneObject* SceneObject::Child(int index) const { return index >= 0 && index < ChildCount() ? children_[index] : nullptr; }

// Several children may share a name: when the first "a" has no "b", the next "a" is tried.
SceneObject* SceneObject::FindChild(std::string_view path) const {
    const auto slash = path.find('/');
    const std::string_view name = path.substr(0, slash);
    for (SceneObject* child : children_) {
        if (child->Name() != name) continue;
        if (slash == std::string_view::npos) return child;
        if (SceneObject* found = child->FindChild(path.substr(slash + 1))) return found;
    }
    return nullptr;
}

// Depth first after the direct children, so a deep find below the first child wins over a
// shallower one below the second.
SceneObject* SceneObject::FindBelow(std::string_view path) const {
    if (SceneObject* found = FindChild(path)) return found;
    for (const SceneObject* child : children_) {
        if (SceneObject* found = child->FindBelow(path)) return found;
    }
    return nullptr;
}

int SceneObject::SiblingIndex() const {
    if (IsForgotten() && !parent_) return 0;  // the top of what was destroyed
    const PointerList<SceneObject>& siblings = Siblings();
    // It was there, or moved up a little since, because others left.
    const size_t hint = std::min<size_t>(siblingHint_, siblings.size() - 1);
    // Searches down from the hint, with index one past the candidate so that 0 can mean not found.
    // With hint 5 and two earlier siblings gone, it tries 5, 4 and 3, stops at index 4 and returns
    // 3.
    size_t index = hint + 1;
    while (index > 0 && siblings[index - 1] != this) --index;
    if (index > 0) --index;
    else index = std::find(siblings.begin() + hint, siblings.end(), this) - siblings.begin();
    siblingHint_ = static_cast<uint32_t>(index);
    return static_cast<int>(index);
}

void SceneObject::SetSiblingIndex(int index) {
    if (IsForgotten()) return;
    PointerList<SceneObject>& siblings = Siblings();
    const auto from = siblings.begin() + SiblingIndex();
    const auto to = siblings.begin() + std::clamp(index, 0, static_cast<int>(siblings.size()) - 1);
    // Those in between shift by one and keep their order: moving A to 2 in A B C D gives B C A D.
    // Hints go stale here, which SiblingIndex makes up for by also searching upwards.
    if (from < to) std::rotate(from, from + 1, to + 1);
    else std::rotate(to, from, from + 1);
}

bool SceneObject::IsLeaving() const {
    const SceneObject* object = this;
    while (object && !object->dying_) object = object->parent_;
    return object != nullptr;
}

bool SceneObject::IsBelow(const SceneObject& ancestor) const {
    for (const SceneObject* object = parent_; object; object = object->parent_) {
        if (object == &ancestor) return true;
    }
    return false;
}

// Components

Component& SceneObject::Attach(const TypeInfo& type) {
    auto* component = static_cast<Component*>(type.Create());
    component->owner_ = this;
    component->type_ = &type;
    GetStage().inside_->Enlist(*component);
    components_.Add(component);
    return *component;
}

Component& SceneObject::AddComponent(const TypeInfo& type) {
    Stage::Inside& stage = *GetStage().inside_;
    Component& component = Attach(type);
    // Called directly, so the new component hears its place once even if nobody watches the
    // object.
    component.OnPlaceChanged();
    SceneObject* self = this;
    if (stage.MakeParts(component)) stage.Settle({&self, 1}, /*everything=*/true);
    stage.Inject(component);
    if (stage.Lives(*this)) stage.Settle(component);
    // The steps above may have led to the object's destruction, and the component must then go as
    // well.
    if (IsForgotten()) stage.Remove(component);
    return component;
}

}  // namespace engine
