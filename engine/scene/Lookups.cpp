// Finding components and objects.
#include "engine/scene/StageInside.h"

namespace engine {

static uint32_t castCount = 0;  // all are asked for before main

uint32_t NextCastId() { return castCount++; }

// Several threads may look for components, as long as nothing is added or moved meanwhile.
void* As(Component& component, const ComponentCast& kind) {
    static constexpr int32_t Unknown = INT32_MIN, IsNot = INT32_MIN + 1;
    [[maybe_unused]] static const bool hasRoom = [] {
        for (const TypeInfo* type : TypeInfo::All())
            if (type->What == TypeInfo::Category::Component) type->Casts.assign(castCount, Unknown);
        return true;
    }();
    // The distance to a base is the same for all components of one type.
    const std::atomic_ref known(component.Type().Casts[kind.Id]);
    int32_t distance = known.load(std::memory_order_relaxed);
    if (distance == Unknown) {
        void* cast = kind.Cast(&component);
        distance = cast ? static_cast<int32_t>(static_cast<char*>(cast) - reinterpret_cast<char*>(&component)) : IsNot;
        known.store(distance, std::memory_order_relaxed);
    }
    return distance == IsNot ? nullptr : reinterpret_cast<char*>(&component) + distance;
}

// On one object and around it

void* SceneObject::FindComponent(const ComponentCast& kind) const {
    for (Component* component : components_) {
        if (void* found = As(*component, kind)) return found;
    }
    return nullptr;
}

void* SceneObject::FindInChildren(const ComponentCast& kind, bool includeInactive) const {
    if (!includeInactive && !activeInHierarchy_) return nullptr;
    if (void* found = FindComponent(kind)) return found;
    for (const SceneObject* child : children_) {
        if (void* found = child->FindInChildren(kind, includeInactive)) return found;
    }
    return nullptr;
}

void* SceneObject::FindInParents(const ComponentCast& kind, bool includeInactive) const {
    for (const SceneObject* object = this; object; object = object->parent_) {
        if (!includeInactive && !object->activeInHierarchy_) continue;
        if (void* found = object->FindComponent(kind)) return found;
    }
    return nullptr;
}

namespace {

void CollectOn(const SceneObject& object, const ComponentCast& kind, std::vector<void*>& found) {
    for (Component* component : object.Components()) {
        if (void* cast = As(*component, kind)) found.push_back(cast);
    }
}

// False when it has not visited all, because there are more objects than `rest`.
bool CollectBelow(const SceneObject& top, const ComponentCast& kind, bool includeInactive, int& rest,
                  std::vector<void*>& found) {
    if (!includeInactive && !top.IsActiveInHierarchy()) return true;
    if (--rest < 0) return false;
    CollectOn(top, kind, found);
    return std::ranges::all_of(
        top.Children(), [&](const SceneObject* child) { return CollectBelow(*child, kind, includeInactive, rest, found); });
}

}  // namespace

void SceneObject::CollectComponents(const ComponentCast& kind, Where where, bool includeInactive,
                                    std::vector<void*>& found) const {
    constexpr int Many = 5000;
    if (where == Where::Self) return CollectOn(*this, kind, found);
    const size_t before = found.size();
    int rest = Many;
    if (CollectBelow(*this, kind, includeInactive, rest, found)) return;
    // In a whole city, the ways up from the finds are mostly shorter than the way through all objects.
    found.resize(before);
    if (scene_ && GetStage().inside_->CollectFinds(*this, kind, includeInactive, found)) return;
    rest = std::numeric_limits<int>::max();
    CollectBelow(*this, kind, includeInactive, rest, found);
}

// In all scenes

namespace {

// Calls `visit` for each active object, depth first, until it answers true.
template <typename Visit>
bool Walk(std::span<SceneObject* const> objects, const Visit& visit) {
    for (SceneObject* object : objects) {
        if (object->IsActiveInHierarchy() && (visit(*object) || Walk(object->Children(), visit))) return true;
    }
    return false;
}

}  // namespace

SceneObject* Stage::Find(std::string_view name) const {
    SceneObject* found = nullptr;
    for (const auto& scene : inside_->Scenes) {
        if (Walk(scene->roots_, [&](SceneObject& object) { return object.Name() == name && (found = &object); })) break;
    }
    return found;
}

SceneObject* Stage::FindWithTag(std::string_view tag) const {
    SceneObject* found = nullptr;
    for (const auto& scene : inside_->Scenes) {
        if (Walk(scene->roots_, [&](SceneObject& object) { return *object.tag_ == tag && (found = &object); })) break;
    }
    return found;
}

std::vector<SceneObject*> Stage::FindAllWithTag(std::string_view tag) const {
    std::vector<SceneObject*> found;
    for (const auto& scene : inside_->Scenes) {
        Walk(scene->roots_, [&](SceneObject& object) {
            if (*object.tag_ == tag) found.push_back(&object);
            return false;
        });
    }
    return found;
}

// Marks the way to all finds, when they are few among many. Only marked objects need to be looked at then.
bool Stage::Inside::MarkFinds(const ComponentCast& kind, bool includeInactive) {
    std::vector<const TypeInfo*> types;
    size_t finds = 0;
    for (const TypeInfo* type : LivingTypes) {
        if (!As(*type->Living->front(), kind)) continue;
        finds += type->Living->size();
        types.push_back(type);
    }
    if (finds * 4 > LivingComponents) return false;
    for (const TypeInfo* type : types) {
        for (const Component* component : *type->Living) {
            SceneObject* object = component->owner_;
            if (!object->scene_ || (!includeInactive && !object->activeInHierarchy_)) continue;
            for (; object && !object->marked_; object = object->parent_) object->marked_ = true;
        }
    }
    return true;
}

// Those at and below one object. False when they are too many for that way.
bool Stage::Inside::CollectFinds(const SceneObject& top, const ComponentCast& kind, bool includeInactive,
                                 std::vector<void*>& found) {
    if (!MarkFinds(kind, includeInactive)) return false;
    SceneObject* const object = const_cast<SceneObject*>(&top);
    CollectMarked({&object, 1}, kind, found);
    std::vector<void*> others;  // their marks have to go, too
    for (const auto& scene : Scenes) CollectMarked(scene->roots_, kind, others);
    return true;
}

void* Stage::FindComponent(const ComponentCast& kind, bool includeInactive) const {
    std::vector<void*> found;
    if (inside_->MarkFinds(kind, includeInactive)) {
        for (const auto& scene : inside_->Scenes) Inside::CollectMarked(scene->roots_, kind, found);
        return found.empty() ? nullptr : found.front();
    }
    for (const auto& scene : inside_->Scenes) {
        for (const SceneObject* root : scene->roots_) {
            if (void* first = root->FindInChildren(kind, includeInactive)) return first;
        }
    }
    return nullptr;
}

void Stage::CollectComponents(const ComponentCast& kind, bool includeInactive, std::vector<void*>& found) const {
    const bool marked = inside_->MarkFinds(kind, includeInactive);
    for (const auto& scene : inside_->Scenes) {
        if (marked) {
            Inside::CollectMarked(scene->roots_, kind, found);
            continue;
        }
        for (const SceneObject* root : scene->roots_) {
            root->CollectComponents(kind, SceneObject::Where::Below, includeInactive, found);
        }
    }
}

void Stage::Inside::CollectMarked(std::span<SceneObject* const> objects, const ComponentCast& kind, std::vector<void*>& found) {
    for (SceneObject* object : objects) {
        if (!object->marked_) continue;
        object->marked_ = false;
        CollectOn(*object, kind, found);
        CollectMarked(object->children_, kind, found);
    }
}

}  // namespace engine
