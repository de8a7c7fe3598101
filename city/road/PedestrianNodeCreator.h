#pragma once

#include "city/road/PedestrianNode.h"
#include "city/road/PointerRay.h"
#include "engine/input/Buttons.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Layers.h"

#include <vector>

namespace engine {
class DrawList;
}

namespace city {

class PedestrianNodeCreatorConfig : public SettingsAsset {
public:
    bool autoSelectFromNode = true;  // a node that is picked in the view becomes the selected one
};

class PedestrianNodeHotkeyConfig : public SettingsAsset {
public:
    Key ConnectButton = Key::Tab;  // while a node is selected and another lies under the pointer
    Key CreateButton = Key::Tab;
    Key UnselectButton = Key::Escape;
    Key SpawnOrConnectButton = Key::E;
    Key SelectNodeButton = Key::W;
};

// Lays out footpaths by hand: makes, selects, moves and joins the pedestrian nodes of a scene. A new node is a temporary one
// first, which follows the pointer until it is spawned.
class PedestrianNodeCreator : public Component {
public:
    enum class SelectionMode : int { Single, Multiple };
    enum class ShowHandleType : int { OnlyCreated, OnlySelected, All };
    enum class MultipleHandleType : int { Single, All };  // a drag moves the whole selection, or each node by itself
    enum class ShowPathType : int { All, OnlyCreated };
    enum class NodeButtonType : int { Delete, Unselect };
    enum class AutoSplitConnectionType : int { Disabled, CustomAngle };
    enum class AttachType : int { Collider, Mesh };
    enum class ShowPathWidthType : int { Current, Selected };

    Ref<SceneObject> createRoot;
    Ref<PedestrianNode> pedestrianNodePrefab;
    Ref<PedestrianNodeCreatorConfig> pedestrianNodeCreatorConfig;
    Ref<PedestrianNodeHotkeyConfig> pedestrianNodeHotkeyConfig;

    SelectionMode selectionMode = SelectionMode::Single;
    MultipleHandleType multipleHandleType = MultipleHandleType::Single;
    NodeButtonType nodeButtonType = NodeButtonType::Delete;
    bool unselectSelected = true;  // of a multiple selection, when it is pointed at again
    float maxPathWidth = 1;        // see SaveGlobalRoutesWidth
    bool connectWithPreviousNode = false;
    bool autoSelectConnectedNode = false;
    bool allowConnectTrafficNode = false;
    AutoSplitConnectionType autoSplitConnection = AutoSplitConnectionType::CustomAngle;
    float customSplitAngle = 5;  // a new node joins a walkway that bends less than this by it
    bool autoRejoinLine = true;
    bool autoAttachToSurface = false;  // otherwise the pointer lies on the ground plane
    uint32_t surfaceMask = Layers::All;
    AttachType attachType = AttachType::Collider;
    bool autoSnapPosition = true;
    float snapValue = 0.5f;

    bool showHandlers = true;
    ShowHandleType showHandleType = ShowHandleType::OnlyCreated;
    bool showPath = true;
    ShowPathType showPathType = ShowPathType::All;
    bool showUniqueInfo = false;
    bool showBorderRoutes = false;
    ShowPathWidthType showPathWidthType = ShowPathWidthType::Current;
    Color defaultRouteColor{0, 0, 1, 1};
    Color customRouteColor{1, 0, 1, 1};
    bool showTrafficNodeConnection = false;
    Color trafficNodeConnectionColor{1, 0, 1, 1};

    Ref<PedestrianNode> selectedNode;
    std::vector<Ref<PedestrianNode>> selectedPedestrianNodes;
    std::vector<Ref<PedestrianNode>> createdPedestrianNodes;
    std::vector<Ref<PedestrianNode>> allPedestrianNodes;
    std::vector<Ref<PedestrianNode>> customPathPedestrianNodes;  // their width is not the template's
    Ref<PedestrianNode> tempPedestrianNode;
    Ref<PedestrianNode> previousCreatedPedestrianNode;
    Event<PedestrianNode&> OnSelected;
    Event<> OnSelectionModeChangedEvent;

    SceneObject& Root() const { return createRoot ? *createRoot : Owner(); }
    bool AutoSelectFromNode() const { return pedestrianNodeCreatorConfig && pedestrianNodeCreatorConfig->autoSelectFromNode; }
    float SplitAngle() const { return autoSplitConnection == AutoSplitConnectionType::CustomAngle ? customSplitAngle : 0; }
    void OnInspectorEnabled();  // when a view begins to use it; says what is wrong with the layers
    void OnInspectorDisabled() { Unselect(); }

    // Lists
    void Add(PedestrianNode* node);
    void Remove(PedestrianNode* node);
    void Delete(PedestrianNode& node);  // with its object and its walkways
    void ClearCreatedNodes() { createdPedestrianNodes.clear(); }
    void UpdateAllScenePedestrianNodesData();

    // Selection
    void Select(PedestrianNode& node);
    bool IsSelected(const PedestrianNode& node) const;
    bool TryToSelectNode(const PointerRay& pointer);
    void HandleSelectedNodeButton(PedestrianNode* node);
    void Unselect();  // the temporary node goes, too
    void ClearSelection() { selectedPedestrianNodes.clear(); }
    void OnSelectionModeChanged();

    // Creating and joining
    void Create(const Vec3& position);
    void HandleCursor(const PointerRay& pointer);
    std::optional<Vec3> GetCursorPosition(const PointerRay& pointer) const;
    void Spawn(const PointerRay& pointer);  // without a temporary node: ConnectWithSelected
    void ClearTempNode();
    // Joins the selected node with the one under the pointer, or parts them. False when one of them is missing.
    bool ConnectWithSelected(const PointerRay& pointer);
    bool SplitWalkwayAt(PedestrianNode& node);  // one that passes by becomes two, which meet there. False: there is none
    static bool TryToSplitConnection(PedestrianNode* first, PedestrianNode* second, PedestrianNode& newNode);
    void ClearPartialConnection();

    // Moving
    void SetPosition(PedestrianNode& node, const Vec3& oldPosition, const Vec3& offset) const;
    void MoveMultipleSelectedNodesPosition(const Vec3& offset);
    void SnapToClosestGridPoint(PedestrianNode& node) const;
    void SnapSelectedToClosestGridPoint();

    // Widths
    bool HasCustomPathWidth(const PedestrianNode& node) const;
    void SaveGlobalRoutesWidth();  // into the template
    void UpdateCustomPedestrianNodesData();
    void ResetCustomPathNode(PedestrianNode& node);  // to the template's width
    void ResetAllCustomPath();

    // Drawing
    bool ShowPath(const PedestrianNode& node) const;
    bool ShowHandle(const PedestrianNode& node) const;
    void DrawRoutes(DrawList& list) const;

private:
    float Snapped(float value) const;
    void DrawWalkway(DrawList& list, const PedestrianNode& from, const PedestrianNode& to) const;
};

}  // namespace city
