#include "city/road/PedestrianNodeSettings.h"

#include "engine/scene/Describe.h"

namespace city {

COMPONENT(PedestrianNodeSeatSettings) {
    field("baseOffset", &PedestrianNodeSeatSettings::baseOffset).Unit("m");
    field("seatOffset", &PedestrianNodeSeatSettings::seatOffset).Range(0, 10).Unit("m");
    field("enterSeatOffset", &PedestrianNodeSeatSettings::enterSeatOffset).Range(0, 10).Unit("m");
    field("seatHeight", &PedestrianNodeSeatSettings::seatHeight)
        .Range(0, 10)
        .Unit("m")
        .Help("Of the person's feet, above the node");
}
COMPONENT(PedestrianNodeIdleSettings) { field("idleDuration", &PedestrianNodeIdleSettings::idleDuration).Unit("s"); }
COMPONENT(PedestrianNodeStopStationSettings) {
    field("idleDuration", &PedestrianNodeStopStationSettings::idleDuration).Unit("s");
}

Vec3 PedestrianBenchPositionHelper::GetSeatPosition(int seatNumber, int seatsCount, float seatOffset,
                                                    const Vec3& initialPosition, const Vec3& baseOffset,
                                                    const Quat& initialRotation) {
    const float fromMiddle = seatNumber - (seatsCount - 1) * 0.5f;
    return initialPosition + initialRotation * (baseOffset + Vec3{fromMiddle * seatOffset, 0, 0});
}

}  // namespace city
