/*
 * Turns a tree of scene objects into a BakedScene of entities, in one pass. Bakers run over the
 * roots and then over each template that they asked for, and entities are made as bakers request
 * them. Once all requests are in, moving entities are linked to their carriers, and the two baking
 * groups run over the whole world. Keep then sorts the result into sections and copies it out. The
 * later steps rely on this order, because a baker may still raise the Place of an object that was
 * baked long before.
 */
#include "engine/baking/Baking.h"

#include "engine/baking/SubScene.h"
#include "engine/base/Log.h"
#include "engine/entities/Query.h"
#include "engine/entities/Transforms.h"
#include "engine/entities/World.h"

#include <map>
#include <unordered_map>

namespace engine {

GROUP(BakingGroup);
GROUP(PostBakingGroup);

namespace {

using BakeFunction = void (*)(Baker&, Component&);

// The map is built on first use, since the static entries that BAKER makes in other .cpp files may
// register before the statics of this one exist. Its keys are views, so the names must outlive it.
std::unordered_map<std::string_view, BakeFunction>& Bakers() {
    static std::unordered_map<std::string_view, BakeFunction> bakers;
    return bakers;
}

// Null for most: they are there for tools, or for other bakers to read.
BakeFunction BakerOf(const Component& authoring) {
    // The search climbs from the component's own type, so a baker for a derived type replaces that
    // of its base; the two do not both run.
    for (const TypeInfo* type = &authoring.Type(); type; type = type->Base)
        if (const auto found = Bakers().find(type->FullName); found != Bakers().end()) return found->second;
    // A registered baker goes before the virtual Bake, even one that was registered for a base.
    if (!dynamic_cast<const BakesItself*>(&authoring)) return nullptr;
    return [](Baker& baker, Component& component) { dynamic_cast<BakesItself&>(component).Bake(baker); };
}

}  // namespace

detail::BakerEntry::BakerEntry(std::string_view authoring, void (*bake)(Baker&, Component&)) {
    // Which of two comes first depends on the order in which static objects of different .cpp
    // files are built, so nothing should rely on it.
    if (!Bakers().emplace(authoring, bake).second) Log::Error("Two bakers for {}; the first one counts", authoring);
}

// One pass over a scene.
class Baking {
public:
    // The purpose is stored on an entity so that systems of both groups can query it. Keep leaves
    // that entity out.
    explicit Baking(BakingFor purpose) : world_({IdOf<BakingGroup>(), IdOf<PostBakingGroup>()}) {
        Entities().Create(BakingPurpose{.Value = purpose});
    }

    std::shared_ptr<const BakedScene> Run(std::span<SceneObject* const> roots) {
        for (SceneObject* root : roots) BakeTree(*root);
        // Bakers of templates may ask for further ones.
        for (size_t i = 0; i < templates_.size(); ++i) {
            // Baking a template can append to templates_, which may move its storage. That is why
            // the loop goes by index and reads the size anew each time.
            BakeTree(const_cast<SceneObject&>(*templates_[i]));
            MarkTemplate(*templates_[i]);
        }
        // This needs the final Place of every object, so no baker may run after it.
        LinkMoving();
        made_ = {};  // nobody asks for the entity of an object any more
        order_ = {};
        world_.Update<BakingGroup>();
        world_.Update<PostBakingGroup>();
        // The objects go before the entities are copied. A large city takes the most memory here.
        if (Entities().Single<BakingPurpose>().Value == BakingFor::Game) DestroyBaked(roots);
        return Keep();
    }

    EntityManager& Entities() const { return world_.Entities(); }

    Entity Of(const SceneObject* object, Place place) {
        if (!object) return {};
        if (object->IsTemplate()) {
            const SceneObject& root = object->Root();
            // Asking for any object of a template queues its root, and only the first request does
            // so.
            if (isTemplate_.emplace(&root, templates_.size()).second) templates_.push_back(&root);
            // The root itself is not checked: a template may be switched off at its root and still
            // be baked, as in BakeTree.
            for (const SceneObject* up = object; up != &root; up = up->Parent())
                if (!up->IsActive()) return {};
        } else if (!object->IsActiveInHierarchy()) {
            return {};
        }
        const auto number = static_cast<size_t>(object->InstanceId());
        if (number >= made_.size()) made_.resize(number + 1);
        Made& made = made_[number];
        if (!made.Self) {
            made.Self = MakeAt(*object, place);
            order_.push_back(object);
        } else {
            // A later request only adds what is missing. None followed by Moving adds both
            // transforms, Fixed followed by Moving adds LocalTransform, and Moving followed by
            // None changes nothing.
            SetPlace(made.Self, *object, place);
        }
        made.Wish = std::max(made.Wish, place);
        return made.Self;
    }

    Entity Extra(const SceneObject& object, Place place) {
        const Entity extra = MakeAt(object, place);
        // An extra entity is not in made_, so MarkTemplate could not find it through its object.
        if (object.IsTemplate()) extras_[&object.Root()].push_back(extra);
        return extra;
    }

    std::vector<std::shared_ptr<const void>>& Records(std::string_view type) { return records_[type]; }

private:
    struct Made {
        Entity Self;
        Place Wish = Place::None;
    };

    // Destroying an outer SubScene can take inner ones with it. Their Refs then turn null and are
    // passed over.
    static void DestroyBaked(std::span<SceneObject* const> roots) {
        std::vector<Ref<SubScene>> all;  // one may lie in another
        for (const SceneObject* root : roots)
            for (SubScene* sub : root->GetAllInChildren<SubScene>()) all.emplace_back(sub);
        for (const Ref<SubScene>& sub : all)
            if (sub) sub->DestroyBaked();
    }

    void BakeTree(SceneObject& object) {
        // An inactive child is left out with all that lies below it. An inactive root is left out
        // too, unless it is a template.
        if (!object.IsActive() && object.Parent()) return;
        if (!object.IsActive() && !object.IsTemplate()) return;
        for (Component* component : object.Components()) {
            Baker baker(*this, &object);
            try {
                const auto [found, isNew] = bakers_.try_emplace(&component->Type());
                // Null is remembered as well, so a type without a baker is looked up once in a
                // pass.
                if (isNew) found->second = BakerOf(*component);
                if (found->second) found->second(baker, *component);
            } catch (const std::runtime_error& error) {  // content; mistakes in our code (std::logic_error) do get out
                // The remaining components and children are still baked, and what the failed baker
                // had already added stays.
                Log::Error("{}: {} cannot be baked: {}", object.Name(), component->Type().Name, error.what());
            }
        }
        for (SceneObject* child : object.Children()) BakeTree(*child);
    }

    Entity MakeAt(const SceneObject& object, Place place) {
        if (place == Place::None) return Entities().Create();
        const LocalToWorld at = PlaceOf(object);
        // Local and world transform start out equal, which is right without a Parent. LinkMoving
        // makes the local one relative where there is a carrier.
        return place == Place::Fixed ? Entities().Create(at) : Entities().Create(at, AsLocal(at));
    }

    void SetPlace(Entity entity, const SceneObject& object, Place place) {
        // A transform that a baker has added itself is kept and not overwritten.
        const bool needsWorld = place != Place::None && !Entities().Has<LocalToWorld>(entity);
        const bool needsLocal = place == Place::Moving && !Entities().Has<LocalTransform>(entity);
        if (!needsWorld && !needsLocal) return;
        const LocalToWorld at = PlaceOf(object);
        if (needsWorld) Entities().Add(entity, at);
        if (needsLocal) Entities().Add(entity, AsLocal(at));
    }

    static LocalToWorld PlaceOf(const SceneObject& object) {
        // Entities have a single scale factor, so y and z of the object's scale are not read.
        return {.Position = object.Position(), .Rotation = object.Rotation(), .Scale = object.LocalScale().x};
    }
    static LocalTransform AsLocal(const LocalToWorld& at) {
        return {.Position = at.Position, .Rotation = at.Rotation, .Scale = at.Scale};
    }

    // Without an entity if nobody has asked for one.
    Made MadeOf(const SceneObject& object) const {
        const auto number = static_cast<size_t>(object.InstanceId());
        return number < made_.size() ? made_[number] : Made();
    }

    // The nearest moving entity that the object lies in.
    Entity Carrier(const SceneObject& object) const {
        // Ancestors that are fixed or have no entity are skipped. For a moving object below a
        // fixed one below a moving one, the carrier is the outermost.
        for (const SceneObject* up = object.Parent(); up; up = up->Parent()) {
            if (const Made made = MadeOf(*up); made.Wish == Place::Moving) return made.Self;
        }
        return {};
    }

    void LinkMoving() {
        EntityManager& entities = Entities();
        std::map<int, std::vector<Entity>> groups;  // by the index of the head
        for (const SceneObject* object : order_) {
            const Made made = MadeOf(*object);
            if (made.Wish != Place::Moving) continue;
            const Entity carrier = Carrier(*object);
            if (!carrier || !entities.Has<LocalTransform>(made.Self)) continue;
            // Both places are in world space and this loop leaves them alone, so it does not
            // matter whether a parent or its child comes first.
            const LocalToWorld outer = entities.Get<LocalToWorld>(carrier);
            const LocalToWorld inner = entities.Get<LocalToWorld>(made.Self);
            entities.Add(made.Self, Parent{.Value = carrier});
            // For a carrier of scale 2 and an object of scale 6, the local scale becomes 3.
            entities.Set(made.Self, LocalTransform{.Position = outer.ToLocal(inner.Position),
                                                   .Rotation = Conjugate(outer.Rotation) * inner.Rotation,
                                                   .Scale = inner.Scale / outer.Scale});
        }
        // Who moves along also goes along. Templates have their groups already.
        for (const SceneObject* object : order_) {
            const Entity self = MadeOf(*object).Self;
            if (object->IsTemplate() || !entities.Has<Parent>(self)) continue;
            // The climb ends at the topmost entity, so there is one flat group for each head. If A
            // carries B and B carries C, A lists itself, B and C, and B has no group.
            Entity head = self;
            while (const Parent* parent = entities.TryGet<Parent>(head)) head = parent->Value;
            if (groups[head.Index].empty()) groups[head.Index].push_back(head);
            groups[head.Index].push_back(self);
        }
        for (const auto& [index, members] : groups) AddGroup(members);
    }

    void AddGroup(const std::vector<Entity>& members) {
        // The first member holds the list and is also its first entry, so callers must put the
        // head in front.
        Entities().Add<LinkedEntityGroup>(members.front());
        for (const Entity member : members) Entities().Buffer<LinkedEntityGroup>(members.front()).Add({.Value = member});
    }

    void MarkTemplate(const SceneObject& root) {
        // Copies are made from the root's entity, so it is created here if no baker asked for it.
        // None leaves the transforms of an existing one as they are.
        std::vector<Entity> members{Of(&root, Place::None)};
        const auto collect = [&](const auto& self, const SceneObject& object) -> void {
            for (const SceneObject* child : object.Children()) {
                if (const Entity member = MadeOf(*child).Self) members.push_back(member);
                // The descent goes on below children without an entity, since deeper ones may have
                // one.
                self(self, *child);
            }
        };
        collect(collect, root);
        const std::vector<Entity>& extras = extras_[&root];
        members.insert(members.end(), extras.begin(), extras.end());
        for (const Entity member : members) Entities().Add<TemplateTag>(member);
        if (members.size() > 1) AddGroup(members);
    }

    std::shared_ptr<const BakedScene> Keep() {
        EntityManager& from = Entities();
        std::map<int, BakedScene::Part> parts;
        // Section 0 exists even if nothing lies in it.
        parts[0];

        const std::vector<Entity> carriers = Query<const SectionCarrier>(from).Snapshot();
        Query<Absent<SectionCarrier>, Absent<BakingPurpose>, IncludeTemplates> all(from);
        // The snapshot is taken before the loop below adds components to the entities it lists.
        std::vector<Entity> kept = all.Snapshot();
        const auto sectionOf = [&](Entity entity) { return from.Get<SceneSection>(entity).Section; };
        for (const Entity entity : kept)
            if (!from.Has<SceneSection>(entity)) from.Add<SceneSection>(entity);
        // Section by section, and there in the order in which they were made, whatever components they got.
        std::vector<std::pair<int, Entity>> order;
        for (const Entity entity : kept) order.emplace_back(sectionOf(entity), entity);
        // Pairs compare by section first and by entity second.
        std::ranges::sort(order);
        std::ranges::transform(order, kept.begin(), [](const auto& one) { return one.second; });

        const auto baked = std::make_shared<BakedScene>();
        const std::vector<Entity> made = baked->entities_.CopyFrom(from, kept);
        for (size_t i = 0; i < made.size(); ++i) {
            // The copies come in the order of kept, so index i names the same entity in both
            // lists.
            BakedScene::Part& part = parts[sectionOf(kept[i])];
            part.Entities.push_back(made[i]);
            // A template does not stand in the scene itself, so its position must not widen the
            // box.
            if (!from.Has<TemplateTag>(kept[i]))
                if (const LocalToWorld* place = from.TryGet<LocalToWorld>(kept[i])) part.Box.Include(place->Position);
        }
        const std::vector<Entity> carrierCopies = baked->entities_.CopyFrom(from, carriers);
        for (size_t i = 0; i < carriers.size(); ++i) {
            const SectionCarrier& carrier = from.Get<SectionCarrier>(carriers[i]);
            BakedScene::Part& part = parts[carrier.Section];
            part.Carrier = carrierCopies[i];
            // Without a defined extent the box rests on the positions of the entities alone.
            if (!carrier.Extent.IsDefined()) continue;
            part.Box.Include(carrier.Extent.Min);
            part.Box.Include(carrier.Extent.Max);
        }
        for (auto& [section, part] : parts) {
            part.Section = section;
            // A section without a carrier of its own gets an empty entity, so each part has one.
            // The map hands the parts over in ascending order of section.
            if (!part.Carrier) part.Carrier = baked->entities_.Create();
            baked->parts_.push_back(std::move(part));
        }
        return baked;
    }

    World world_;
    std::unordered_map<const TypeInfo*, BakeFunction> bakers_;  // as BakerOf finds them
    std::vector<Made> made_;                                    // by the object's number
    std::vector<const SceneObject*> order_;                     // in which they were made
    std::vector<const SceneObject*> templates_;
    std::unordered_map<const SceneObject*, size_t> isTemplate_;
    std::unordered_map<const SceneObject*, std::vector<Entity>> extras_;  // of templates
    // The lists last for the whole pass, so equal records are shared between different bakers and
    // objects.
    std::unordered_map<std::string_view, std::vector<std::shared_ptr<const void>>> records_;
};

EntityManager& Baker::Entities() const { return run_.Entities(); }
Entity Baker::Of(const SceneObject* object, Place place) { return run_.Of(object, place); }
Entity Baker::Extra(Place place) { return run_.Extra(*object_, place); }
std::vector<std::shared_ptr<const void>>& Baker::Records(std::string_view type) { return run_.Records(type); }

std::shared_ptr<const BakedScene> Bake(std::span<SceneObject* const> roots, BakingFor purpose) {
    return Baking(purpose).Run(roots);
}

}  // namespace engine
