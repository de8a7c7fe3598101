#pragma once

// Where the city's building material lies, below the content folder.
namespace city::CityEditorBookmarks {

inline constexpr char PREFAB_ROOT_PATH[] = "Prefabs/CityEditor/";
inline constexpr char CITY_EDITOR_CONFIGS_PATH[] = "Prefabs/CityEditor/Configs/";
inline constexpr char CITY_EDITOR_COMPONENTS_PATH[] = "Prefabs/CityEditor/RoadComponents/";
inline constexpr char ROADS_PATH[] = "Prefabs/CityEditor/Roads/";  // whole segments, ready to be placed
inline constexpr char PARKING_PRESETS_PATH[] = "Prefabs/ParkingPresets/";
inline constexpr char PATH_PREFAB_PATH[] = "Prefabs/CityEditor/RoadComponents/Path";
inline constexpr char TRAFFIC_NODE_PREFAB_PATH[] = "Prefabs/CityEditor/RoadComponents/TrafficNode";
inline constexpr char ROAD_SEGMENT_PREFAB_PATH[] = "Prefabs/CityEditor/RoadComponents/RoadSegment";
inline constexpr char PEDESTRIAN_NODE_PREFAB_PATH[] = "Prefabs/CityEditor/RoadComponents/PedestrianNode";

}  // namespace city::CityEditorBookmarks
