#include "city/road/PedestrianNodeCreator.h"

#include "city/road/SnapUtils.h"
#include "city/road/TrafficNode.h"
#include "city/road/footpaths/PedestrianNodeUtils.h"
#include "city/utility/CollectionExtension.h"
#include "engine/base/Log.h"
#include "engine/render/DrawList.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/PathInScene.h"
#include "engine/scene/Stage.h"

namespace city {

ASSET(PedestrianNodeCreatorConfig) { field("autoSelectFromNode", &PedestrianNodeCreatorConfig::autoSelectFromNode); }

ASSET(PedestrianNodeHotkeyConfig) {
    field("ConnectButton", &PedestrianNodeHotkeyConfig::ConnectButton);
    field("CreateButton", &PedestrianNodeHotkeyConfig::CreateButton);
    field("UnselectButton", &PedestrianNodeHotkeyConfig::UnselectButton);
    field("SpawnOrConnectButton", &PedestrianNodeHotkeyConfig::SpawnOrConnectButton);
    field("SelectNodeButton", &PedestrianNodeHotkeyConfig::SelectNodeButton);
}

COMPONENT(PedestrianNodeCreator) {
    using T = PedestrianNodeCreator;
    const auto selectsSeveral = [](const T& creator) { return creator.selectionMode == T::SelectionMode::Multiple; };
    field("selectionMode", &T::selectionMode).OnChange<&T::OnSelectionModeChanged>();
    field("multipleHandleType", &T::multipleHandleType).ShowIf(selectsSeveral);
    field("unselectSelected", &T::unselectSelected).ShowIf(selectsSeveral);
    field("nodeButtonType", &T::nodeButtonType).ShowIf(selectsSeveral).Help("What Delete does to a selected node");
    field("maxPathWidth", &T::maxPathWidth).Range(0, 1000).Unit("m");
    field("connectWithPreviousNode", &T::connectWithPreviousNode);
    field("autoSelectConnectedNode", &T::autoSelectConnectedNode);
    field("allowConnectTrafficNode", &T::allowConnectTrafficNode);
    field("autoSplitConnection", &T::autoSplitConnection);
    field("customSplitAngle", &T::customSplitAngle).Range(0, 90).Unit("degrees");
    field("autoRejoinLine", &T::autoRejoinLine);
    field("autoAttachToSurface", &T::autoAttachToSurface);
    field("surfaceMask", Named<Layers::Names>(&T::surfaceMask)).ShowIf("autoAttachToSurface");
    field("attachType", &T::attachType).ShowIf("autoAttachToSurface");
    field("autoSnapPosition", &T::autoSnapPosition);
    field("snapValue", &T::snapValue).Range(0, 100).Unit("m");
    field("showHandlers", &T::showHandlers);
    field("showHandleType", &T::showHandleType).ShowIf("showHandlers");
    field("showPath", &T::showPath);
    field("showPathType", &T::showPathType).ShowIf("showPath");
    field("showUniqueInfo", &T::showUniqueInfo);
    field("showBorderRoutes", &T::showBorderRoutes);
    field("showPathWidthType", &T::showPathWidthType).ShowIf("showBorderRoutes");
    field("defaultRouteColor", &T::defaultRouteColor);
    field("customRouteColor", &T::customRouteColor);
    field("showTrafficNodeConnection", &T::showTrafficNodeConnection);
    field("trafficNodeConnectionColor", &T::trafficNodeConnectionColor).ShowIf("showTrafficNodeConnection");
    field("createRoot", &T::createRoot);
    field("pedestrianNodePrefab", &T::pedestrianNodePrefab);
    field("pedestrianNodeCreatorConfig", &T::pedestrianNodeCreatorConfig);
    field("pedestrianNodeHotkeyConfig", &T::pedestrianNodeHotkeyConfig);
    field("createdPedestrianNodes", &T::createdPedestrianNodes).Hidden();
}

namespace {

Vec3 PlaceOf(const PedestrianNode& node) { return node.Owner().Position(); }

bool Lists(const std::vector<Ref<PedestrianNode>>& nodes, const PedestrianNode& node) {
    return std::ranges::find(nodes, &node, &Ref<PedestrianNode>::Get) != nodes.end();
}

}  // namespace

void PedestrianNodeCreator::OnInspectorEnabled() {
    UpdateAllScenePedestrianNodesData();
    const int layer = Layers::IndexOf("PedestrianNode");
    if (layer < 0) {
        Log::Error(
            "PedestrianNodeCreator. Paths cannot find their nodes: name a layer 'PedestrianNode' in "
            "Settings/PhysicsLayers.asset");
    } else if (pedestrianNodePrefab && pedestrianNodePrefab->Owner().Layer() != layer) {
        const std::string_view name = Layers::NameOf(pedestrianNodePrefab->Owner().Layer());
        Log::Information("PedestrianNodeCreator. PedestrianNode prefab has '{}' layer, but should have 'PedestrianNode' layer",
                         name.empty() ? "NaN" : name);
    }
}

// Lists.

void PedestrianNodeCreator::Add(PedestrianNode* node) {
    CollectionExtension::TryToAdd(allPedestrianNodes, node);
    CollectionExtension::TryToAdd(createdPedestrianNodes, node);
}

void PedestrianNodeCreator::Remove(PedestrianNode* node) {
    CollectionExtension::TryToRemove(allPedestrianNodes, node);
    CollectionExtension::TryToRemove(createdPedestrianNodes, node);
}

void PedestrianNodeCreator::Delete(PedestrianNode& node) {
    Remove(&node);
    CollectionExtension::TryToRemove(selectedPedestrianNodes, &node);
    // A one-way walkway is listed only where it begins.
    for (PedestrianNode* other : GetStage().FindAll<PedestrianNode>(/*includeInactive=*/true)) other->TryToRemoveNode(&node);
    DestroyNow(&node.Owner());
}

void PedestrianNodeCreator::UpdateAllScenePedestrianNodesData() {
    const std::vector<PedestrianNode*> nodes = GetStage().FindAll<PedestrianNode>();
    allPedestrianNodes.assign(nodes.begin(), nodes.end());
    CollectionExtension::ClearNullObjects(createdPedestrianNodes);
    UpdateCustomPedestrianNodesData();
}

// Selection.

void PedestrianNodeCreator::Select(PedestrianNode& node) {
    if (selectionMode == SelectionMode::Single) selectedNode = node;
    else CollectionExtension::TryToAdd(selectedPedestrianNodes, &node);
    OnSelected(node);
}

bool PedestrianNodeCreator::IsSelected(const PedestrianNode& node) const {
    return selectedNode == &node || Lists(selectedPedestrianNodes, node);
}

bool PedestrianNodeCreator::TryToSelectNode(const PointerRay& pointer) {
    ClearTempNode();
    Vec3 point;
    std::vector<PedestrianNode*> found;
    for (const Hit& hit : PedestrianNodeUtils::GetColliders(pointer, point, /*includeTrafficNode=*/false))
        CollectionExtension::TryToAdd(found, hit.Object->Get<PedestrianNode>());
    if (found.empty()) return false;

    if (selectionMode == SelectionMode::Single) {
        const auto beside = [&](const PedestrianNode* node) {
            return Length(Cross(PlaceOf(*node) - pointer.Origin, pointer.Direction));
        };
        Select(**std::ranges::min_element(found, {}, beside));
        return true;
    }
    bool hasAdded = false;
    for (PedestrianNode* node : found) {
        if (!IsSelected(*node)) {
            Select(*node);
            hasAdded = true;
        } else if (unselectSelected) {
            CollectionExtension::TryToRemove(selectedPedestrianNodes, node);
        }
    }
    return hasAdded;
}

void PedestrianNodeCreator::HandleSelectedNodeButton(PedestrianNode* node) {
    if (!node) return;
    if (nodeButtonType == NodeButtonType::Delete) Delete(*node);
    else CollectionExtension::TryToRemove(selectedPedestrianNodes, node);
}

void PedestrianNodeCreator::Unselect() {
    ClearTempNode();
    selectedNode = previousCreatedPedestrianNode = nullptr;
    ClearSelection();
}

void PedestrianNodeCreator::OnSelectionModeChanged() {
    selectedNode = nullptr;
    ClearSelection();
    OnSelectionModeChangedEvent();
}

// Creating and joining.

void PedestrianNodeCreator::Create(const Vec3& position) {
    const Ref<PedestrianNode> previous = previousCreatedPedestrianNode;
    Unselect();
    previousCreatedPedestrianNode = previous;
    if (!pedestrianNodePrefab) {
        return Log::Error("PedestrianNodeCreator. '{}' has no pedestrian node template", PathInScene(*this));
    }
    tempPedestrianNode = GetStage().Copy(*pedestrianNodePrefab, &Root());
    tempPedestrianNode->Owner().SetActive(false);  // or the pointer would always hit it
    tempPedestrianNode->Owner().SetPosition(position);
    if (autoSnapPosition) SnapToClosestGridPoint(*tempPedestrianNode);
}

void PedestrianNodeCreator::HandleCursor(const PointerRay& pointer) {
    if (!tempPedestrianNode) return;
    const Vec3 position = PlaceOf(*tempPedestrianNode);
    if (const auto cursor = GetCursorPosition(pointer)) SetPosition(*tempPedestrianNode, position, *cursor - position);
}

std::optional<Vec3> PedestrianNodeCreator::GetCursorPosition(const PointerRay& pointer) const {
    if (!autoAttachToSurface) return SnapUtils::GroundAt(pointer);
    const uint32_t layers = SnapUtils::OnlySurfaces(surfaceMask);
    if (attachType == AttachType::Mesh) {
        if (const auto hit = SnapUtils::CastAtMeshes(GetStage(), pointer, layers)) return hit->Point;
    } else if (const auto hit = CastRay(pointer.Origin, pointer.Direction, Endless, {.Layers = layers, .Triggers = false})) {
        return hit->Point;
    }
    return SnapUtils::GroundAt(pointer);
}

void PedestrianNodeCreator::Spawn(const PointerRay& pointer) {
    if (!tempPedestrianNode) return void(ConnectWithSelected(pointer));
    PedestrianNode& node = *std::exchange(tempPedestrianNode, nullptr);
    SplitWalkwayAt(node);
    node.Owner().SetActive(true);
    if (connectWithPreviousNode) node.AddConnection(previousCreatedPedestrianNode.Get());
    previousCreatedPedestrianNode = node;
    Add(&node);
    Select(node);
}

void PedestrianNodeCreator::ClearTempNode() {
    if (tempPedestrianNode) DestroyNow(&tempPedestrianNode->Owner());
}

bool PedestrianNodeCreator::ConnectWithSelected(const PointerRay& pointer) {
    PedestrianNode* other =
        selectedNode ? selectedNode->HandleConnection(pointer, allowConnectTrafficNode, autoRejoinLine) : nullptr;
    if (other && autoSelectConnectedNode) Select(*other);
    return other != nullptr;
}

// Of the walkways that pass by, the one that would bend least. A long one bends little even by a node far beside it.
bool PedestrianNodeCreator::SplitWalkwayAt(PedestrianNode& node) {
    constexpr float Reach = 2;  // metres
    float least = SplitAngle();
    PedestrianNode *first = nullptr, *second = nullptr;
    for (PedestrianNode* from : GetStage().FindAll<PedestrianNode>()) {
        from->IterateConnectedNodes([&](PedestrianNode& to) {
            const Vec3 in = PlaceOf(node) - PlaceOf(*from), out = PlaceOf(to) - PlaceOf(node);
            const float area = Length(Cross(in, out)), bend = std::atan2(area, Dot(in, out)) * RadiansToDegrees;
            if (in == Zero || out == Zero || bend >= least || area > Reach * Length(in + out)) return;
            if (from->HasConnection(&to) && from->HasDoubleConnection(to))
                std::tie(least, first, second) = std::tuple(bend, from, &to);
        });
    }
    return TryToSplitConnection(first, second, node);
}

bool PedestrianNodeCreator::TryToSplitConnection(PedestrianNode* first, PedestrianNode* second, PedestrianNode& newNode) {
    if (!first || !second || !first->HasDoubleConnection(*second)) return false;
    first->RemoveConnection(second);
    first->AddConnection(&newNode);
    second->AddConnection(&newNode);
    return true;
}

void PedestrianNodeCreator::ClearPartialConnection() {
    int count = 0;
    for (const Ref<PedestrianNode>& node : allPedestrianNodes) {
        if (!node) continue;
        std::vector<PedestrianNode*> oneSided;
        node->IterateConnectedNodes([&](PedestrianNode& other) {
            if (!node->HasDoubleConnection(other)) oneSided.push_back(&other);
        });
        for (PedestrianNode* other : oneSided) node->RemoveConnection(other);
        count += static_cast<int>(oneSided.size());
    }
    Log::Information("{0} partial connections have been cleaned.", count);
}

// Moving.

float PedestrianNodeCreator::Snapped(float value) const { return snapValue > 0 ? Round(value / snapValue) * snapValue : value; }

void PedestrianNodeCreator::SetPosition(PedestrianNode& node, const Vec3& oldPosition, const Vec3& offset) const {
    node.Owner().SetPosition(oldPosition + (autoSnapPosition ? Vec3(Snapped(offset.x), offset.y, Snapped(offset.z)) : offset));
}

void PedestrianNodeCreator::MoveMultipleSelectedNodesPosition(const Vec3& offset) {
    for (const Ref<PedestrianNode>& node : selectedPedestrianNodes) {
        if (node) SetPosition(*node, PlaceOf(*node), offset);
    }
}

void PedestrianNodeCreator::SnapToClosestGridPoint(PedestrianNode& node) const {
    const Vec3 position = PlaceOf(node);
    node.Owner().SetPosition({Snapped(position.x), Snapped(position.y), Snapped(position.z)});
}

void PedestrianNodeCreator::SnapSelectedToClosestGridPoint() {
    if (selectedNode) SnapToClosestGridPoint(*selectedNode);
    for (const Ref<PedestrianNode>& node : selectedPedestrianNodes) {
        if (node) SnapToClosestGridPoint(*node);
    }
}

// Widths.

bool PedestrianNodeCreator::HasCustomPathWidth(const PedestrianNode& node) const {
    return pedestrianNodePrefab && node.maxPathWidth != pedestrianNodePrefab->maxPathWidth;
}

void PedestrianNodeCreator::SaveGlobalRoutesWidth() {
    if (pedestrianNodePrefab) pedestrianNodePrefab->maxPathWidth = maxPathWidth;
}

void PedestrianNodeCreator::UpdateCustomPedestrianNodesData() {
    customPathPedestrianNodes = allPedestrianNodes;
    std::erase_if(customPathPedestrianNodes, [this](const auto& node) { return !node || !HasCustomPathWidth(*node); });
}

void PedestrianNodeCreator::ResetCustomPathNode(PedestrianNode& node) {
    if (pedestrianNodePrefab) node.maxPathWidth = pedestrianNodePrefab->maxPathWidth;
    CollectionExtension::TryToRemove(customPathPedestrianNodes, &node);
}

void PedestrianNodeCreator::ResetAllCustomPath() {
    UpdateCustomPedestrianNodesData();
    for (const Ref<PedestrianNode>& node : std::exchange(customPathPedestrianNodes, {})) ResetCustomPathNode(*node);
}

// Drawing.

bool PedestrianNodeCreator::ShowPath(const PedestrianNode& node) const {
    return showPath && (showPathType == ShowPathType::All || Lists(createdPedestrianNodes, node));
}

bool PedestrianNodeCreator::ShowHandle(const PedestrianNode& node) const {
    if (!showHandlers) return false;
    if (showHandleType == ShowHandleType::All || IsSelected(node)) return true;
    return showHandleType == ShowHandleType::OnlyCreated && Lists(createdPedestrianNodes, node);
}

void PedestrianNodeCreator::DrawRoutes(DrawList& list) const {
    for (const Ref<PedestrianNode>& node : allPedestrianNodes) {
        if (!node || !ShowPath(*node)) continue;
        node->IterateConnectedNodes([&](const PedestrianNode& other) {
            const bool drawsIt =
                !node->HasDoubleConnection(other) || !ShowPath(other) || node->InstanceId() < other.InstanceId();
            if (drawsIt && node->HasConnection(&other)) DrawWalkway(list, *node, other);
        });
        if (showTrafficNodeConnection && node->connectedTrafficNode)
            list.Line(PlaceOf(*node), node->connectedTrafficNode->Owner().Position(), trafficNodeConnectionColor);
        if (showUniqueInfo) list.Text(PlaceOf(*node) + Up * 2.0f, std::to_string(node->uniqueId), Rgb(0xFFFFFF));
    }
}

void PedestrianNodeCreator::DrawWalkway(DrawList& list, const PedestrianNode& from, const PedestrianNode& to) const {
    const Vec3 start = PlaceOf(from), end = PlaceOf(to);
    if (from.HasDoubleConnection(to)) list.Line(start, end, defaultRouteColor);
    else list.Arrow(start, end, defaultRouteColor);
    if (!showBorderRoutes) return;

    const PedestrianNode* model = showPathWidthType == ShowPathWidthType::Selected ? selectedNode.Get() : nullptr;
    const float startWidth = (model ? *model : from).maxPathWidth, endWidth = (model ? *model : to).maxPathWidth;
    const Color& color = HasCustomPathWidth(from) || HasCustomPathWidth(to) ? customRouteColor : defaultRouteColor;
    const Vec3 right = Normalized(Cross(Up, end - start));
    for (const Vec3& side : {right, -right}) list.Line(start + side * startWidth, end + side * endWidth, color);
}

}  // namespace city
