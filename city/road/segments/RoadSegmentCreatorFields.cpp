/*
 * Describes the data of a turn record and of the segment creator to the engine, pairing a name
 * with a pointer to the member. Settings that live in the nested crosswalk, light and drawn street
 * parts are listed flat among the creator's own. Conditions on the creator's current state decide
 * which settings show, while the references and flags that the builders leave behind are listed
 * too, but hidden.
 */
#include "city/road/RoadSegmentCreator.h"
#include "engine/scene/Describe.h"

// What a segment stores, its builders' settings among it, in one list and in this order.
namespace city {

RECORD(CustomTurnData) {
    field("LeftTurnCount", &CustomTurnData::LeftTurnCount).Range(0, 10);
    field("RightTurnCount", &CustomTurnData::RightTurnCount).Range(0, 10);
    field("LaneLeftTurnConnectionCount", &CustomTurnData::LaneLeftTurnConnectionCount).Range(0, 10);
    field("LaneRightTurnConnectionCount", &CustomTurnData::LaneRightTurnConnectionCount).Range(0, 10);
}

COMPONENT(RoadSegmentCreator) {
    using T = RoadSegmentCreator;
    // Tests the type alone, unlike CustomPath, so the settings of a drawn street show even before
    // it has a line.
    const auto isDrawn = [](const T& creator) { return creator.roadSegmentType == RoadSegmentType::CustomStraightRoad; };
    // The drawn type counts as custom here, so it does not show the offsets and heights of
    // generated nodes.
    const auto isGenerated = [](const T& creator) { return !creator.IsCustom(/*includeStraight=*/true); };
    // Otherwise each of its nodes has lanes of its own.
    const auto givesLanes = [](const T& creator) {
        // Hides the lane settings in a single case, a CustomSegment with customTrafficNodeSettings
        // switched on.
        return creator.roadSegmentType != RoadSegmentType::CustomSegment || !creator.customTrafficNodeSettings;
    };
    field.Base<RoadSegmentSettings>();
    field("trafficNodeParent", &T::trafficNodeParent);
    // The first pointer leads to the part, the second to the member inside it.
    field("cornerNodes", &T::crosswalks, &SegmentCrosswalks::cornerNodes);
    field("trafficLights", &T::lights, &SegmentLights::trafficLights);
    field("pedestrianLights", &T::lights, &SegmentLights::pedestrianLights);
    field("trafficLightCrossroad", &T::trafficLightCrossroad);
    field("roadSegmentCreatorConfig", &T::roadSegmentCreatorConfig);
    field("roadSegmentType", &T::roadSegmentType);
    // On a drawn street this is the count for one direction: 2 gives four lanes, or two if the
    // street is one-way.
    field("laneCount", &T::laneCount).Range(1, 20).ShowIf(givesLanes);
    field("subLaneCount", &T::subLaneCount).Range(1, 20).ShowIf(givesLanes);
    field("dividerWidth", &T::dividerWidth).Range(0, 100).Unit("m").ShowIf(givesLanes);
    // Traffic lights also depend on this: their posts stand half a lane beside the road, so 3.5 m
    // puts them 1.75 m out before offsets.
    field("customLaneWidth", &T::customLaneWidth)
        .Range(0.5, 20)
        .Unit("m")
        .ShowIf(givesLanes)
        .Help("Cars can touch below 3.5 m, and from 6 m on where lanes merge");
    // The remaining direction is chosen by shouldRevertDirection further down.
    field("oneWay", &T::drawnStreet, &DrawnStreet::oneWay).ShowIf(isDrawn);
    field("addAlongLine", &T::drawnStreet, &DrawnStreet::addAlongLine).Label("Footpaths").ShowIf(isDrawn);
    field("lineNodeOffset", &T::drawnStreet, &DrawnStreet::lineNodeOffset).Range(-10, 100).Unit("m").ShowIf(isDrawn);
    field("nodeSpacing", &T::drawnStreet, &DrawnStreet::nodeSpacing).Range(0, 1000).Unit("m").ShowIf(isDrawn);
    field("generateSpawnNodes", &T::drawnStreet, &DrawnStreet::generateSpawnNodes).ShowIf(isDrawn);
    // The setting counts ends from 1, while traffic nodes count from 0, so 2 means node 1. Inner
    // control nodes are snapped whatever it says.
    field("straightRoadSelectedNodeIndex", &T::drawnStreet, &DrawnStreet::straightRoadSelectedNodeIndex)
        .Range(0, 2)
        .ShowIf(isDrawn)
        .Help("The ends that snap to a surface: 0 both, 1 the first, 2 the second");
    field("directionCount", &T::directionCount).Range(3, 4).ShowIf(&T::IsCrossRoad);
    field("trafficNodeOffset1", &T::trafficNodeOffset1).ShowIf(isGenerated);
    field("trafficNodeOffset2", &T::trafficNodeOffset2).ShowIf(isGenerated);
    field("trafficNodeHeight1", &T::trafficNodeHeight1).ShowIf(isGenerated);
    field("trafficNodeHeight2", &T::trafficNodeHeight2).ShowIf(isGenerated);
    field("additionalLocalAngle1", &T::additionalLocalAngle1).ShowIf(&T::IsTurnRoad);
    field("additionalLocalAngle2", &T::additionalLocalAngle2).ShowIf(&T::IsTurnRoad);
    field("customCrossWalkOffset", &T::crosswalks, &SegmentCrosswalks::customCrossWalkOffset);
    field("customTrafficNodeSettings", &T::customTrafficNodeSettings);
    field("newNodeSettingsType", &T::newNodeSettingsType);
    field("copySelectedIndex", &T::copySelectedIndex);
    field("addPedestrianNodes", &T::crosswalks, &SegmentCrosswalks::addPedestrianNodes);
    field("customCrossWalk", &T::crosswalks, &SegmentCrosswalks::customCrossWalk);
    field("customPedestrianNodesData", &T::crosswalks, &SegmentCrosswalks::customPedestrianNodesData);
    field("customCrossWalksData", &T::crosswalks, &SegmentCrosswalks::customCrossWalksData);
    field("connectCrosswalks", &T::crosswalks, &SegmentCrosswalks::connectCrosswalks);
    field("loopPedestrianConnection", &T::crosswalks, &SegmentCrosswalks::loopPedestrianConnection);
    field("isEnterOfOneWay", &T::isEnterOfOneWay);
    field("shouldRevertDirection", &T::shouldRevertDirection);
    field("customTurnDatas", &T::customTurnDatas);
    field("customNodeTurnSettings", &T::customNodeTurnSettings);
    field("straightRoadPriority", &T::straightRoadPriority);
    field("turnRoadPriority", &T::turnRoadPriority);
    // Compared with the number of arms: at 3, a segment with two arms loses its lights and gets no
    // new ones.
    field("minTrafficNodesCountForAddLight", &T::lights, &SegmentLights::minTrafficNodesCountForAddLight).Range(0, 100);
    field("commonLightObjectData", &T::lights, &SegmentLights::commonLightObjectData);
    // One entry per created traffic node, in the same order. The offsets of commonLightObjectData
    // are added to those of the entry.
    field("lightObjectDatas", &T::lights, &SegmentLights::lightObjectDatas);
    field("autoSnapPosition", &T::autoSnapPosition);
    field("autoSnapCustomSize", &T::autoSnapCustomSize).Range(0.01, 100).Unit("m").ShowIf("autoSnapPosition");
    field("roundAngle", &T::roundAngle).Range(1, 180).Unit("degrees");
    field("createdTrafficNodes", &T::createdTrafficNodes).Hidden();
    field("createdSubLaneTrafficNodes", &T::createdSubLaneTrafficNodes).Hidden();
    field("cornerPedestrianNodes", &T::crosswalks, &SegmentCrosswalks::cornerPedestrianNodes).Hidden();
    // Shorter than the list before it, as both sides of the street share its entries: 4 of them
    // serve 8 nodes.
    field("cornerPedestrianNodesBinding", &T::crosswalks, &SegmentCrosswalks::cornerPedestrianNodesBinding).Hidden();
    field("customRoadSegmentCreated", &T::drawnStreet, &DrawnStreet::customRoadSegmentCreated).Hidden();
    field("isOnRoundabout", &T::isOnRoundabout).Hidden();
    field("bendBefore", &T::bendBefore).Hidden();
    field("joinsLanes", &T::drawnStreet, &DrawnStreet::joinsLanes).Hidden();
    // Runs parallel to lightBinding: entry i of one describes entry i of the other, so the two
    // have to be stored and changed together.
    field("createdLights", &T::lights, &SegmentLights::createdLights).Hidden();
    field("lightBinding", &T::lights, &SegmentLights::lightBinding).Hidden();
    field("tempCustomPaths", &T::tempCustomPaths).Hidden();
}

}  // namespace city
