#pragma once

#include "city/road/TrafficGroupMask.h"
#include "engine/base/Flags.h"
#include "engine/scene/Assets.h"

namespace city {

enum class HandleType : int { None, Position, Rotation };
enum class LineHandleObjectType : int { ParkingLine, ParkingPlace };
enum class ParkingPositionSnapType : int { Disabled, Custom };
enum class ParkingRotationSnapType : int { Disabled, RightCorner, Custom };
enum class ParkingPathRailType : int { None, EnterOnly, ExitOnly, EnterAndExit };
FLAGS(ParkingPathRailType);

// How a row of parking places is laid out beside a road. Directions and points lie in the segment's space.
struct ParkingLineSettings {
    TrafficNodeType placeTrafficNodeType = TrafficNodeType::Parking;
    TrafficGroupMask trafficGroupMask;  // who may drive in
    float parkingTrafficNodeWeight = 1;
    float nodeCustomAchieveDistance = 0;
    int placeCount = 1;
    Vec3 placeSize{2.5f, 1, 5};
    float parkingPlaceStartOffset = 0;
    float parkingPlaceSpacingOffset = 0;  // added to the step between places
    HandleType parkingLineHandleType = HandleType::Position;
    LineHandleObjectType lineHandleObjectType = LineHandleObjectType::ParkingLine;
    ParkingPositionSnapType positionSnapType = ParkingPositionSnapType::Disabled;
    ParkingRotationSnapType rotationSnapType = ParkingRotationSnapType::RightCorner;
    ParkingPathRailType railType = ParkingPathRailType::None;
    Vec3 snapOffset{0, 0, 0};
    float positionSnap = 1;
    int rotationSnapAngle = 10;
    Vec3 lineStartPointLocal{0, 0, 0};
    Vec3 lineDirection{0, 0, 1};
    Vec3 nodeDirection{0, 0, 1};  // where the places look
    bool addParkingPedestrianNodes = true;
    PedestrianNodeType parkingPedestrianNodeType = PedestrianNodeType::CarParking;
    bool autoConnectNodes = true;
    float parkingPedestrianNodeWeight = 0.05f;
    Vec3 parkingNodeOffset{0, 0, 0};
    Vec3 parkingEnterNodeOffset{0, 0, 0};
    float initialPathSpeedLimit = 15;  // km/h
    int nodeCloneCount = 1;            // leading control nodes of an enter path that all places share
    int nodeSkipLastCount = 0;         // trailing control nodes of an exit path that all places share

    bool IsRail(bool exitPath) const {
        return HasAny(railType, exitPath ? ParkingPathRailType::ExitOnly : ParkingPathRailType::EnterOnly);
    }
    // Metres that a place takes along the line (x) and across it (y).
    Vec2 PlaceExtent() const {
        const float along = std::min(1.0f, std::abs(Dot(Normalized(lineDirection), Normalized(NodeDirection()))));
        return {std::lerp(placeSize.x, placeSize.z, along), std::lerp(placeSize.z, placeSize.x, along)};
    }
    // Metres from the middle of one place to that of the next.
    float Step() const { return PlaceExtent().x + parkingPlaceSpacingOffset; }
    // Forward when none was chosen.
    Vec3 NodeDirection() const { return LengthSquared(nodeDirection) < 9.9999994e-11f ? Forward : nodeDirection; }
};

// A preset, named after its file.
class ParkingLineSettingsContainer : public SettingsAsset {
public:
    ParkingLineSettings parkingLineSettings;
};

}  // namespace city
