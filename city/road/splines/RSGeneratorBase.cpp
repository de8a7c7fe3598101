/*
 * Converts a road layout into connected segments. Generate makes sure of a config and a road
 * parent, then hands the work to a Conversion that lives for one run. That run first sorts out
 * which old segments stay, then plans the streets as plain data, shortens the plans where they
 * meet, and only then creates segments from them. Custom pieces are copied from templates, and at
 * last all nodes are connected and baked. Objects that are left out end up in the generator's
 * lists of findings, which each run starts afresh.
 */
#include "city/road/splines/RSGeneratorBase.h"

#include "city/road/Bus.h"
#include "city/road/CityEditorBookmarks.h"
#include "city/road/RoadSegment.h"
#include "city/road/faults/Faults.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/EditAction.h"
#include "engine/scene/Stage.h"

#include <deque>

namespace city {

RECORD(RSGeneratorBase::ErrorMessage) {
    field("Source", &RSGeneratorBase::ErrorMessage::Source);
    field("Message", &RSGeneratorBase::ErrorMessage::Message);
}

COMPONENT(RSGeneratorBase) {
    using T = RSGeneratorBase;
    field("roadParent", &T::roadParent);
    field("config", &T::config);
    field("sourceRoadParent", &T::sourceRoadParent);
    field("customPrefabs", &T::customPrefabs);
    field("minRoadLength", &T::minRoadLength).Range(5, 1000).Unit("m");
    field("segmentOffset", &T::segmentOffset).Range(2, 100).Unit("m");
    field("autoLaneCount", &T::autoLaneCount);
    field("laneWidth", &T::laneWidth).Range(0.5, 20).Unit("m").ShowIf("autoLaneCount");
    field("laneThreshold", &T::laneThreshold).Range(0, 20).Unit("m").ShowIf("autoLaneCount");
    field("minLaneWidth", &T::minLaneWidth).Range(0.01, 20).Unit("m");
    field("autoRecalculateRoads", &T::autoRecalculateRoads);
    field("ignoreRoadNames", &T::ignoreRoadNames);
    // Each conversion reads from this list which segments it has to destroy or keep. A segment
    // missing here would stay in the scene beside its successor.
    field("generatedSegments", &T::generatedSegments).Hidden();
    field("lockedSegments", &T::lockedSegments);
    field("duplicateHashSegments", &T::duplicateHashSegments);
    field("failedSegments", &T::failedSegments);
    field("notFoundObjects", &T::notFoundObjects);
    field("ignoredObjects", &T::ignoredObjects);
    field("deadEndNodes", &T::deadEndNodes);
}
// A failed reading stops here, so that the segments of the last good layout are not replaced.
EDIT_ACTION(RSGeneratorBase, "Read the layout", [](RSGeneratorBase& generator) {
    if (generator.ReadLayout() && generator.autoRecalculateRoads) generator.Generate();
});
EDIT_ACTION(RSGeneratorBase, "Convert", [](RSGeneratorBase& generator) { generator.Generate(); });

class RSGeneratorBase::Conversion {
public:
    explicit Conversion(RSGeneratorBase& generator)
        : generator_(generator), config_(*generator.config), objects_(generator.SourceRoot().GetAllInChildren<IRoadObject>()) {}

    // The whole layout is planned again even for a single segment, because its ends depend on the
    // streets and crossings around it. Segments that stay are protected by kept_, so their sources
    // are planned but not built twice.
    void Run(const RSSceneBinding* only) {
        ForgetFindings();
        for (IRoadObject* object : objects_) {
            // Objects in the same cell share a hash: (3.2, 0, 7.9) and (3.8, 0, 7.1) both lie in
            // cell (3, 0, 7). The first stays in the map, and the hash is marked as one that can't
            // tell them apart.
            if (!byHash_.emplace(HashOf(*object), object).second) sharedHashes_.insert(HashOf(*object));
        }
        // Needs the hashes from above, and has to fill kept_ before the first AddSegment.
        RemoveOldSegments(only);
        for (const ISplineRoad* road : All<ISplineRoad>()) PlanStreet(*road);
        // Crossings take their street ends before streets are joined directly, so that no end is
        // laid twice. Streets are built after both steps, when their plans no longer change.
        for (const ICrossingRoad* crossing : All<ICrossingRoad>()) AddCrossing(*crossing);
        for (Street& street : streets_) JoinToOtherStreets(street);
        for (const Street& street : streets_) AddStreet(street);
        for (const ICustomPrefabRoad* piece : All<ICustomPrefabRoad>()) AddPiece(*piece);
        Connect();
    }

private:
    struct Street {
        const ISplineRoad* Road;
        StreetPlan Plan;
        std::array<const SceneObject*, 2> Meets;  // at its start and its end; null once that end is laid
    };

    template <typename T>
    std::vector<T*> All() const {
        return generator_.SourceRoot().GetAllInChildren<T>();
    }
    static int HashOf(const IRoadObject& object) { return RSGeneratorExtension::GetHash(object.Position()); }

    // Only records and logs. The caller has to return by itself, and the conversion goes on with
    // the next object.
    void Fail(const IRoadObject& object, std::string message) {
        Log::Warning("{}: '{}' is left out: {}", generator_.Name(), object.RoadName(), message);
        generator_.failedSegments.push_back({object.RoadObject(), std::move(message)});
    }

    // A dead end may lead on this time.
    void ForgetFindings() {
        // The list is emptied while its nodes are set back. Without the reset, Connect would pass
        // over these nodes in segments that stay, since it looks for dead ends only among nodes of
        // the default type.
        for (const Ref<TrafficNode>& node : std::exchange(generator_.deadEndNodes, {})) {
            if (!node) continue;
            node->trafficNodeType = TrafficNodeType::Default;
            node->hasLostStreet = false;
        }
        generator_.lockedSegments.clear();
        generator_.duplicateHashSegments.clear();
        generator_.failedSegments.clear();
        generator_.notFoundObjects.clear();
        generator_.ignoredObjects.clear();
    }

    void RemoveOldSegments(const RSSceneBinding* only) {
        // The list is taken out and refilled with the survivors, while references to segments
        // deleted meanwhile drop out.
        for (const Ref<RSSceneBinding>& binding : std::exchange(generator_.generatedSegments, {})) {
            if (!binding) continue;
            // A single segment is replaced even when it is locked, and the others then stay,
            // locked or not. A full conversion replaces whatever is not locked.
            if (only ? binding == only : !binding->lockAutoRecreation) {
                DestroyNow(&binding->Owner());
                continue;
            }
            // A shared hash could lead to the wrong neighbour, so the name decides there.
            // Elsewhere the name is just the fallback, for an object that was moved.
            const bool isFound = sharedHashes_.contains(binding->bindingHash)
                                     ? binding->RestoreSceneObjectByName()
                                     : binding->RestoreSceneObject(byHash_, /*allowByName=*/true);
            // A segment whose source is gone is kept all the same, but reported.
            if (isFound) kept_.insert(binding->SelectedSceneObject.Get());
            else generator_.notFoundObjects.push_back(binding->Owner());
            if (binding->lockAutoRecreation) generator_.lockedSegments.push_back(binding);
            generator_.generatedSegments.push_back(binding);
        }
    }

    // Null when the object has a segment that stays.
    RoadSegmentCreator* AddSegment(const IRoadObject& source, const RoadSegmentCreator& prefab) {
        if (kept_.contains(&source.RoadObject())) return nullptr;
        RoadSegmentCreator& creator = generator_.GetStage().Copy(prefab, &generator_.roadParent->Owner());
        creator.Owner().SetName(source.RoadName());
        creator.Owner().SetPositionAndRotation(source.Position(), source.Rotation());
        RSSceneBinding& binding = creator.Owner().Add<RSSceneBinding>();
        binding.rsGenType = source.GenType();
        binding.SetBinding(source.RoadObject(), HashOf(source));
        // A new segment has no ends locked by earlier versions, so OpenDeadEnds must not unlock
        // what a designer locks in it later.
        binding.hasOpenDeadEnds = true;
        generator_.generatedSegments.push_back(binding);
        if (sharedHashes_.contains(binding.bindingHash)) generator_.duplicateHashSegments.push_back(binding);
        return &creator;
    }

    // Of both directions together.
    int CountLanes(const ISplineRoad& road, const CustomRoadData& custom) const {
        if (custom.CustomLaneCount) return custom.LaneCount;
        if (road.LaneCount() > 0) return road.LaneCount();
        const float room = road.Width() - custom.DividerWidth + generator_.laneThreshold;
        return generator_.autoLaneCount ? static_cast<int>(room / generator_.laneWidth) : 2;
    }

    void PlanStreet(const ISplineRoad& road) {
        constexpr int MostLanes = 10;
        if (!road.IsAvailable() || RSGeneratorExtension::HasAnyWord(road.RoadName(), generator_.ignoreRoadNames))
            return generator_.ignoredObjects.push_back(road.RoadObject());
        const CustomRoadData* found = config_.GetData(road.RoadName());
        const CustomRoadData custom = found ? *found : CustomRoadData();
        // A count of 0, from a very narrow road or a custom entry, becomes one lane. One lane
        // can't serve two directions, so such a road turns one-way below.
        const int lanes = std::max(1, CountLanes(road, custom));

        StreetPlan plan{.Points = road.Points(), .IsOneWay = custom.ForceOneway || lanes == 1};
        const auto isSame = [](const Vec3& a, const Vec3& b) { return Distance(a, b) < MinRecalcNodeDistance; };
        // Points that nearly coincide would give stretches with no usable direction. The first of
        // them stays.
        plan.Points.erase(std::ranges::unique(plan.Points, isSame).begin(), plan.Points.end());
        // Lanes are counted per direction from here on, and an odd one is dropped. Five lanes on
        // 18 m with a 2 m divider become two each way, and the width is shared anew: (18 - 2) / 4
        // = 4 m. A two-way road has at least two lanes here, so the division below never meets
        // zero.
        plan.Lanes = std::min(plan.IsOneWay ? lanes : lanes / 2, MostLanes);
        plan.DividerWidth = plan.IsOneWay ? 0 : custom.DividerWidth;
        plan.LaneWidth = (road.Width() - plan.DividerWidth) / static_cast<float>(plan.Lanes * (plan.IsOneWay ? 1 : 2));
        plan.SpeedLimit = custom.SpeedLimit > 0 ? custom.SpeedLimit : config_.straightSpeedLimit;
        plan.HasFootpaths = config_.ShouldAddPedestrianNodes(road.RoadName());
        if (plan.Length() < generator_.minRoadLength)
            return Fail(road, fmt::format("it is shorter than {} m", generator_.minRoadLength));
        if (plan.LaneWidth < generator_.minLaneWidth) return Fail(road, "it is too narrow for its lanes");
        // Only a warning: the street is still built, as long as its lanes reach minLaneWidth.
        if (plan.LaneWidth < BusWidth) {
            Log::Warning("{}: '{}' is {} m wide, which leaves each of its {} lanes {:.1f} m. Cars need {}", generator_.Name(),
                         road.RoadName(), road.Width(), plan.Lanes * (plan.IsOneWay ? 1 : 2), plan.LaneWidth, BusWidth);
        }
        if (!plan.CanBeDriven()) return Fail(road, "it doubles back, or is steeper than 45 degrees");

        const auto objectOf = [](const Component* met) { return met ? &met->Owner() : nullptr; };
        Street& street = streets_.emplace_back(
            Street{&road, std::move(plan), {objectOf(road.StartConnectionObject()), objectOf(road.EndConnectionObject())}});
        if (!street.Plan.IsOneWay || !custom.ReverseDirection) return;
        // Points and Meets are turned together, so that index 0 still belongs to the start of the
        // plan.
        std::ranges::reverse(street.Plan.Points);
        std::ranges::reverse(street.Meets);
    }

    // Collects the street ends that meet this object and clears them, so that JoinToOtherStreets
    // passes them by. A street that leaves and returns to the same object gives two arms.
    std::vector<Arm> TakeArmsAt(const SceneObject& met) {
        std::vector<Arm> arms;
        for (Street& street : streets_) {
            for (const bool byEnd : {false, true}) {
                if (street.Meets[byEnd] != &met) continue;
                street.Meets[byEnd] = nullptr;
                arms.push_back({&street.Plan, byEnd});
            }
        }
        return arms;
    }

    void AddCrossing(const ICrossingRoad& crossing) {
        std::vector<Arm> arms = TakeArmsAt(crossing.RoadObject());
        // Two roads just run on into each other with a gap between them, and no crossing segment
        // is made.
        if (arms.size() == 2) return LayJoint(arms[0], arms[1], generator_.segmentOffset);
        if (arms.size() < 2) {
            Log::Warning("{}: no two roads meet at '{}'", generator_.Name(), crossing.RoadName());
            return generator_.ignoredObjects.push_back(crossing.RoadObject());
        }
        if (std::ssize(arms) > RoadSegmentCreator::MaxCrossRoadDirectionCount)
            return Fail(crossing, "more than four roads meet there");
        if (!ArmsLeaveApart(arms)) return Fail(crossing, "two of its roads leave it less than 15 degrees apart");
        // The arms are laid before AddSegment can return null: streets have to stop short of a
        // crossing that is kept, just as of a new one.
        LayArms(arms, generator_.segmentOffset);
        RoadSegmentCreator* creator = AddSegment(crossing, *config_.RoadSegmentCreatorPrefab);
        if (!creator) return;
        creator->straightRoadPathSpeedLimit = config_.straightSpeedLimit;
        creator->turnRoadPathSpeedLimit = config_.turnSpeedLimit;
        BuildCrossing(*creator, arms);
    }

    // Handles ends that name another road's object instead of a crossing. The nearer end of that
    // road is taken, or the opposite end when a street names itself as a ring does.
    void JoinToOtherStreets(Street& street) {
        for (const bool byEnd : {false, true}) {
            for (Street& other : streets_) {
                if (street.Meets[byEnd] != &other.Road->RoadObject()) continue;
                const Vec3 end = street.Plan.End(byEnd);
                const bool otherEnd =
                    &other == &street ? !byEnd : Distance(other.Plan.End(true), end) < Distance(other.Plan.End(false), end);
                // Both ends are cleared, since the other road often names this one too and the
                // same joint would be laid a second time.
                street.Meets[byEnd] = other.Meets[otherEnd] = nullptr;
                LayJoint({&street.Plan, byEnd}, {&other.Plan, otherEnd}, generator_.segmentOffset);
            }
        }
    }

    void AddStreet(const Street& street) {
        const StreetPlan& plan = street.Plan;
        // Checked again, because laying the ends has changed the plan since PlanStreet. With a
        // minimum of 12 m, a street of two points 9 m apart is dropped, while one of three points
        // over the same 9 m is still built.
        if (plan.Points.size() < 3 && plan.Length() < generator_.minRoadLength)
            return Fail(*street.Road, "its crossings leave no room for it");
        RoadSegmentCreator* creator = AddSegment(*street.Road, *config_.RoadSegmentCreatorPrefab);
        if (!creator) return;
        creator->laneCount = plan.Lanes;
        creator->customLaneWidth = plan.LaneWidth;
        creator->dividerWidth = plan.DividerWidth;
        creator->drawnStreet.oneWay = plan.IsOneWay;
        creator->straightRoadPathSpeedLimit = plan.SpeedLimit;
        creator->crosswalks.addPedestrianNodes = creator->drawnStreet.addAlongLine = plan.HasFootpaths;
        creator->drawnStreet.lineNodeOffset = config_.lineNodeOffset;
        creator->drawnStreet.nodeSpacing = config_.nodeSpacing;
        creator->crosswalks.customCrossWalksData.assign(4, false);
        creator->drawnStreet.SetCustomPath(plan.Points);
        // Stripping follows the path whose nodes it thins out, and spawn nodes come last so that
        // they go by the nodes that are left.
        if (config_.stripOutNodes) creator->drawnStreet.StripNodes(config_.minStripAngle, config_.minStripDistance);
        creator->drawnStreet.generateSpawnNodes = config_.generateInnerPathSpawnNodes;
        if (creator->drawnStreet.generateSpawnNodes) creator->GeneratePathSpawnNodes(config_.minNodeOffsetDistance);
    }

    void AddPiece(const ICustomPrefabRoad& piece) {
        const auto fits = [&](const Ref<RSPrefabBinding>& one) {
            return one && one->Creator() && one->PieceName() == piece.RoadName();
        };
        // A binding from the scene goes before a stored template, and the first that fits is used.
        // The names have to be equal, including their case.
        const auto binding = std::ranges::find_if(generator_.customPrefabs, fits);
        const RoadSegmentCreator* prefab =
            binding != generator_.customPrefabs.end() ? (*binding)->Creator() : FindRoadTemplate(piece.RoadName());
        if (!prefab) {
            generator_.notFoundObjects.push_back(piece.RoadObject());
            return Fail(piece, "there is no template for it");
        }
        RoadSegmentCreator* creator = AddSegment(piece, *prefab);
        if (!creator) return;
        // The lock moves from the template's binding to that of the copy. The copied prefab
        // binding is then removed, as the copy stands for one placed piece and is no template
        // itself.
        if (auto* copied = creator->Owner().Get<RSPrefabBinding>()) {
            creator->Owner().Get<RSSceneBinding>()->lockAutoRecreation = copied->LockAutoRecreation;
            DestroyNow(copied);
        }
        // A template may be switched off in the scene, and its copy would be too.
        creator->Owner().SetActive(true);
        // The copy carries the ids of its template, which would otherwise occur once for each
        // piece.
        if (auto* segment = creator->Owner().Get<RoadSegment>()) segment->RegenerateIds();
    }

    static const RoadSegmentCreator* FindRoadTemplate(const std::string& name) {
        const std::string path = CityEditorBookmarks::ROADS_PATH + name;
        const SceneObject* found = Assets::Exists(path) ? Assets::LoadTemplate(path) : nullptr;
        return found ? found->Get<RoadSegmentCreator>() : nullptr;
    }

    // Only across the gaps that were left: a dead end must not find a neighbour on the other side of the town.
    void Connect() {
        constexpr float GapsOfReach = 4;
        RoadParent& roads = *generator_.roadParent;
        std::vector<TrafficNode*> nodes;
        // Segments that stayed are included, since their old neighbours may have been replaced.
        // With the default offset of 5 m, a connection may span up to 20 m.
        for (const Ref<RSSceneBinding>& binding : generator_.generatedSegments)
            std::ranges::copy(binding->Owner().GetAllInChildren<TrafficNode>(), std::back_inserter(nodes));
        for (TrafficNode* node : nodes) {
            node->ConnectSegments({.MultiAngleRaycast = true,
                                   .MaxConnectionLength = GapsOfReach * generator_.segmentOffset,
                                   .ConnectCrosswalks = true});
            if (node->trafficNodeType != TrafficNodeType::Default || !node->HasLeftLanes() ||
                node->GetAnyPath(/*external=*/true))
                continue;
            // Cars that reach an end without a connection are removed there. The node is listed so
            // that the next conversion can set it back before it looks again.
            node->trafficNodeType = TrafficNodeType::DestroyVehicle;
            node->hasLostStreet = true;
            generator_.deadEndNodes.push_back(node);
        }
        roads.AddCrossroads();
        // Baking comes after the connections and crossroads, so that the path data contains them.
        roads.BakePathData();
        WarnOfClosedLoops(roads);
    }

    RSGeneratorBase& generator_;
    const RSGeneratorConfig& config_;
    const std::vector<IRoadObject*> objects_;
    std::map<int, IRoadObject*> byHash_;
    std::set<int> sharedHashes_;
    std::set<const SceneObject*> kept_;  // sources whose segments stay
    // Arms point at the plans in here. A deque leaves its elements where they are when more are
    // added at its end.
    std::deque<Street> streets_;
};

void RSGeneratorBase::Generate(const RSSceneBinding* only) {
    if (!config || !config->RoadSegmentCreatorPrefab)
        return Log::Error("{}: nothing is converted. Give it a config that names a generator template", Name());
    // What is found or created is stored in the field, so later conversions use the same parent.
    if (!roadParent) roadParent = GetStage().FindFirst<RoadParent>();
    if (!roadParent) {
        roadParent = GetStage().Create("Roads").Add<RoadParent>();
        roadParent->connectCrosswalks = true;
    }
    Conversion(*this).Run(only);
}

}  // namespace city
