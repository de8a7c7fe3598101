#include "city/core/BakerExtension.h"
#include "city/core/HashMapHelper.h"
#include "city/graph/BakingRecords.h"
#include "city/graph/Components.h"
#include "city/graph/Configs.h"
#include "engine/baking/Baking.h"
#include "engine/entities/System.h"
#include "engine/entities/Transforms.h"

#include <unordered_map>

namespace city {
namespace {

// Cuts the roads of a scene into sections. The ground is divided into square cells; a cell that holds a segment becomes a
// section, and what belongs to the segment follows it there. Section 0 is always loaded, and keeps whatever belongs to none.
class RoadSections {
public:
    RoadSections(EntityManager& entities, const RoadStreamingConfig& config) : entities_(entities), config_(config) {}

    void AddCrossroads() {
        Query<const CrossroadBakingData, On<SegmentComponent>, Absent<CrossroadSubSegmentTag>> crossroads(entities_);
        for (const Entity crossroad : crossroads.Snapshot()) {
            entities_.Edit<CrossroadBakingData>(crossroad).PositionHash =
                KeyAt(entities_.Get<CrossroadBakingData>(crossroad).Position);
            if (config_.StreamingIsEnabled) AddCrossroad(crossroad);
        }
    }

    void AddPedestrianNodes() {
        Query<const PedestrianNodeBakingData> nodes(entities_);
        for (const Entity node : nodes.Snapshot()) {
            const PedestrianNodeBakingData data = entities_.Get<PedestrianNodeBakingData>(node);
            const SegmentComponent* segment = SegmentOf(data);
            const Section& section =
                segment ? sections_.at(segment->SegmentHash) : SectionNear(data.Position, config_.SectionCellSize * 0.5f);
            entities_.Edit<PedestrianNodeBakingData>(node).CrossroadEntity = section.Segments.front().Self;
            entities_.Add(node, SceneSection{.Section = section.Index});
        }
    }

    void AddObjects() {
        Query<const SectionObjectBakingData> objects(entities_);
        for (const Entity object : objects.Snapshot()) {
            const SectionObjectBakingData data = entities_.Get<SectionObjectBakingData>(object);
            const SceneSection section{.Section = SectionOf(data)};
            for (const Entity child : data.ChildEntities) {
                entities_.Add(child, section);
                entities_.Add(BakerExtension::GetEntity(entities_, child), section);
            }
        }
    }

private:
    struct Segment {
        Entity Self;
        Vec3 Position;
    };
    struct Section {
        int Index = 0;
        std::vector<Segment> Segments;  // at least one
    };

    int KeyAt(const Vec3& position) const {
        return HashMapHelper::GetHashMapPosition({position.x, 0, position.z}, config_.SectionCellSize);
    }

    Entity CreateSegment() {
        const Entity segment = entities_.Create(SegmentComponent(), SegmentInitTag());
        entities_.AddBuffer<SegmentTrafficNodeData>(segment);
        entities_.AddBuffer<SegmentPedestrianNodeData>(segment);
        return segment;
    }

    Section& AddSegment(int key, const Segment& segment) {
        Section& section = sections_[key];
        if (section.Segments.empty()) {
            section.Index = static_cast<int>(sections_.size());
            entities_.Create(SectionCarrier{.Section = section.Index},
                             RoadSectionData{.SegmentHash = key, .SectionIndex = section.Index, .Position = segment.Position});
        }
        section.Segments.push_back(segment);
        entities_.Set(segment.Self, SegmentComponent{.SectionIndex = section.Index, .SegmentHash = key});
        entities_.Add(segment.Self, SceneSection{.Section = section.Index});
        return section;
    }

    // --- crossroads ---

    // The part of a crossroad that lies in one cell.
    struct Part {
        Entity Self;
        CrossroadBakingData Data;
    };

    void AddCrossroad(Entity crossroad) {
        const CrossroadBakingData whole = entities_.Get<CrossroadBakingData>(crossroad);
        // Inner sub nodes are a sign of its size: its traffic nodes go to the cells that they lie in.
        const bool isSplit = whole.HasSubNodes && whole.HasInnerSubNodes;
        std::vector<Part> parts;
        if (!isSplit) parts.push_back({crossroad, whole});
        const auto partAt = [&](const Vec3& position) -> Part& {
            const int key = KeyAt(position);
            const auto found = std::ranges::find(parts, key, [](const Part& part) { return part.Data.PositionHash; });
            if (found != parts.end()) return *found;
            const Entity segment = CreateSegment();
            entities_.Add<CrossroadSubSegmentTag>(segment);
            return parts.emplace_back(segment, CrossroadBakingData{.InstanceId = whole.InstanceId,
                                                                   .Position = position,
                                                                   .PositionHash = key,
                                                                   .HasInnerSubNodes = isSplit,
                                                                   .HasSubNodes = isSplit});
        };

        for (const Entity node : whole.TrafficNodeScopes) {
            const auto* scope = entities_.TryGet<TrafficNodeScopeBakingData>(node);
            if (!scope) continue;
            if (isSplit) {
                Part& part = partAt(scope->Position);
                part.Data.TrafficNodeScopes.push_back(node);
                entities_.Edit<TrafficNodeCrossroadRef>(node).RelatedSubCrossroadEntity = part.Self;
            }
        }
        for (const Entity subNode : SubNodesOf(whole)) {
            const Vec3 position = entities_.Get<LocalToWorld>(subNode).Position;
            Part& part = partAt(position);
            part.Data.SubNodes.push_back(subNode);
            part.Data.Position = (part.Data.Position + position) * 0.5f;
            entities_.Add(subNode,
                          TrafficNodeCrossroadRef{.RelatedCrossroadEntity = part.Self, .RelatedSubCrossroadEntity = part.Self});
        }

        for (Part& part : parts) {
            part.Data.SectionIndex = AddSegment(part.Data.PositionHash, {part.Self, part.Data.Position}).Index;
            entities_.Add(part.Self, part.Data);
        }
        if (!isSplit) return;
        // Its parts are the segments now. Its posts go to the nearest of them; its lights stay in section 0, because lanes
        // of several sections refer to them.
        entities_.Add(crossroad, SceneSection{.Section = SectionNear(whole.Position, config_.SectionCellSize).Index});
        entities_.Remove<SegmentComponent>(crossroad);
        entities_.Remove<SegmentInitTag>(crossroad);
        entities_.Remove<SegmentTrafficNodeData>(crossroad);
        entities_.Remove<SegmentPedestrianNodeData>(crossroad);
    }

    std::vector<Entity> SubNodesOf(const CrossroadBakingData& crossroad) const {
        std::vector<Entity> subNodes;
        for (const Entity node : crossroad.TrafficNodeScopes)
            if (const auto* scope = entities_.TryGet<TrafficNodeScopeBakingData>(node))
                for (const auto* side : {&scope->RightLaneEntities, &scope->LeftLaneEntities})
                    for (const TrafficNodeTempData& lane : *side)
                        for (const PathTempSettingsData& path : lane.Paths)
                            for (const TempSubTrafficNodeData& subNode : path.SubNodes) subNodes.push_back(subNode.Entity);
        return subNodes;
    }

    // --- what follows them ---

    // The section of the position's cell, or the nearest one whose middle is less than `reach` metres away; else a new one.
    const Section& SectionNear(const Vec3& position, float reach) {
        const int own = KeyAt(position);
        if (const auto found = sections_.find(own); found != sections_.end()) return found->second;
        const Section* nearest = nullptr;
        for (const int key :
             HashMapHelper::GetHashMapPosition9Cells({position.x, 0, position.z}, config_.SectionCellSize, 10)) {
            const auto found = sections_.find(key);
            if (found == sections_.end()) continue;
            for (const Segment& segment : found->second.Segments) {
                const float distance =
                    glm::distance(Vec2(position.x, position.z), Vec2(segment.Position.x, segment.Position.z));
                if (distance >= reach) continue;
                reach = distance;
                nearest = &found->second;
            }
        }
        return nearest ? *nearest
                       : AddSegment(own, {CreateSegment(), HashMapHelper::GetCellPosition(position, config_.SectionCellSize)});
    }

    // Of a pedestrian node: that of its traffic node, its light or its own crossroad. Null: it has none.
    const SegmentComponent* SegmentOf(const PedestrianNodeBakingData& node) const {
        const auto* scope = entities_.TryGet<TrafficNodeCrossroadRef>(node.TrafficNodeScopeEntity);
        const auto* light =
            entities_.TryGet<TrafficLightHandlerBakingData>(BakerExtension::GetEntity(entities_, node.LightEntity));
        for (const Entity crossroad : {scope ? scope->CurrentRelatedCrossroad() : Entity(),
                                       light ? light->CrossroadEntity : Entity(), node.CrossroadEntity})
            if (const auto* segment = entities_.TryGet<SegmentComponent>(BakerExtension::GetEntity(entities_, crossroad)))
                return segment;
        return nullptr;
    }

    int SectionOf(const SectionObjectBakingData& object) {
        switch (object.SectionObjectType) {
            case SectionObjectType::AttachToClosest:
                return SectionNear(object.Position, config_.SectionCellSize).Index;
            case SectionObjectType::CreateNewIfNessesary:
                return SectionNear(object.Position, 0).Index;
            case SectionObjectType::ProviderObject:
            case SectionObjectType::CustomObject:
                break;
        }
        const auto* related = entities_.TryGet<SceneSection>(BakerExtension::GetEntity(entities_, object.RelatedObject));
        return related ? related->Section : 0;
    }

    EntityManager& entities_;
    const RoadStreamingConfig& config_;
    std::unordered_map<int, Section> sections_;  // by the key of the cell
};

}  // namespace

// The first step: where things are loaded decides how they can refer to each other.
struct TrafficSectionConversionSystem : System {
    void OnCreate() override {
        RequireSingleton<RoadSceneData>();
        RequireSingleton<RoadStreamingConfigReference>();
    }
    void OnUpdate() override {
        const RoadStreamingConfigReference config = Entities().Single<RoadStreamingConfigReference>();
        RoadSections sections(Entities(), *config.Config);
        sections.AddCrossroads();
        if (!config.Config->StreamingIsEnabled) return;
        sections.AddPedestrianNodes();
        sections.AddObjects();
    }
};
SYSTEM(TrafficSectionConversionSystem).In<BakingGroup>().First().WithWorld();

}  // namespace city
