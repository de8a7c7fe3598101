#pragma once

#include "city/road/IBakeRoad.h"
#include "city/road/RoadTypes.h"
#include "engine/base/Dictionary.h"
#include "engine/scene/Component.h"
#include "engine/scene/Event.h"

#include <vector>

namespace city {

struct PointerRay;

struct CustomConnectionData {
    int SubNodeCount = 0;
    bool Oneway = false;  // only from the node that holds this record
    friend bool operator==(const CustomConnectionData&, const CustomConnectionData&) = default;
};

// Where the node looks for others to connect to; zero: not there.
struct ConnectionDirectionSettings {
    Vec3 LeftHorizontal{0};
    Vec3 RightHorizontal{0};
    Vec3 LeftVertical{0};
    Vec3 RightVertical{0};
};

// Of a talk area.
struct PedestrianNodeAreaSettings {
    PedestrianAreaShapeType areaShapeType = PedestrianAreaShapeType::Square;
    float areaSize = 5;
    int minSpawnCount = 2;
    int maxSpawnCount = 5;
    bool unlimitedTalkTime = true;
    float minTalkTime = 20;  // seconds
    float maxTalkTime = 50;
};

// A place that pedestrians walk to. Nodes that list each other are joined by a walkway; a connection that only one
// side lists is good when that side marks it one-way.
class PedestrianNode : public Component, public IBakeRoad {
public:
    static constexpr float CONNECTION_RAY_LENGTH = 500;

    Ref<TrafficNode> connectedTrafficNode;
    Ref<TrafficLightHandler> relatedTrafficLightHandler;               // the light it obeys
    std::vector<Ref<PedestrianNode>> autoConnectedPedestrianNodes;     // found by ConnectButton
    std::vector<Ref<PedestrianNode>> defaultConnectedPedestrianNodes;  // made by hand and by tools
    Dictionary<int, CustomConnectionData> connectionDataContainer;     // by the other node's id
    bool leftHorizontal = false;
    bool rightHorizontal = false;
    bool leftVertical = false;
    bool rightVertical = false;
    PedestrianNodeType pedestrianNodeType = PedestrianNodeType::Default;
    PedestrianNodeType previousPedestrianNodeType = PedestrianNodeType::Default;  // whose settings component it has
    NodeShapeType pedestrianNodeShapeType = NodeShapeType::Circle;
    bool canSpawnInView = false;
    int capacity = -1;  // -1: unlimited
    float priorityWeight = 1;
    float customAchieveDistance = 0;
    float chanceToSpawn = 1;
    float maxPathWidth = 1;
    float height = 1;  // depth of a rectangle
    bool hasMovementRandomOffset = true;
    int uniqueId = 0;  // 0 until baked
    PedestrianNodeAreaSettings CurrentPedestrianNodeAreaSettings;
    bool LockConnection = false;  // HandleConnection changes nothing, and only says what it found
    Event<PedestrianNode&> OnHandleConnection;

    int Capacity() const;
    void SetCapacity(int value);  // kept only where the type has a capacity of its own
    bool CustomCapacity() const;
    bool PredefinedCapacity() const { return pedestrianNodeType == PedestrianNodeType::CarParking; }
    float Height() const;
    TrafficNodeCrosswalk* GetCrosswalk() const;

    // Whether it is in order that this node lists the other; a log line says so when not.
    bool CheckConnection(const PedestrianNode& other) const;
    // Whether one can walk there now.
    bool HasConnection(const PedestrianNode* other) const;
    bool ConnectedTo(const PedestrianNode& other) const;  // listed here
    bool HasDoubleConnection(const PedestrianNode& other) const;
    bool CanConnectBeOneway(const PedestrianNode& other) const;
    bool IsOneWayConnection(const PedestrianNode& other) const;
    // Point index + 1 of the count + 1 equal parts of the way.
    Vec3 GetSubNodePosition(const Vec3& connectedPosition, int index, int count) const;

    // False when there was nothing to do, on either side for those that work on both.
    bool AddNode(PedestrianNode* other);
    bool AddAutoNode(PedestrianNode* other);
    bool AddConnection(PedestrianNode* other);  // both ways, like the next two
    bool AddAutoConnection(PedestrianNode* other);
    bool RemoveConnection(PedestrianNode* other);
    bool TryToRemoveNode(PedestrianNode* other);
    void Disconnect();  // from all that it lists
    void ConnectOrDisconnect(PedestrianNode& other);
    PedestrianNode* TryToGetConnectedNode(int index, bool defaultConnection) const;
    template <typename Action>
    void IterateConnectedNodes(Action&& action) const {
        for (const auto* list : {&autoConnectedPedestrianNodes, &defaultConnectedPedestrianNodes}) {
            for (size_t i = 0; i < list->size(); ++i) {
                if (PedestrianNode* node = (*list)[i].Get()) action(*node);
            }
        }
    }

    // Null when there is no record; AddConnectionData also when there is one already.
    CustomConnectionData* TryToGetConnectionData(const PedestrianNode* other);
    const CustomConnectionData* TryToGetConnectionData(const PedestrianNode* other) const;
    CustomConnectionData* AddConnectionData(PedestrianNode* other);
    bool TryToRemoveConnectionData(const PedestrianNode* other);
    void ClearCustomConnectionData() { connectionDataContainer.Clear(); }

    // What a tool does when someone clicks: joins the node with the one under the pointer, or parts them. With
    // `autoRejoinLine` a new walkway leads over the nodes that lie on its line.
    PedestrianNode* HandleConnection(const PointerRay& pointer, bool allowConnectTrafficNode, bool autoRejoinLine = false);

    // Looks for neighbours around and in the chosen directions.
    void ConnectButton();
    ConnectionDirectionSettings GetConnectionDirectionSettings() const;
    void AttachToTrafficNode();
    // Divides long connections; 0 takes the divisions away.
    void BakeConnections(float subNodeDistance);
    bool CalcSubNodes(float subNodeDistance, PedestrianNode& other);

    // Gives the object the settings component of its type, and takes that of the type before.
    void ChangeNodeType(PedestrianNodeType newType);
    void UpdateSettingsComponent();  // after the type was changed directly

    void Bake() override;
    void GenerateId();  // when it has none

private:
    void Connect(const Vec3& direction);
};

}  // namespace city
