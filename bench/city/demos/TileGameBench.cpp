/*
 * Times the tile game's frames, and the placing of a tile, on a map that is already full. FullMap
 * loads the scene, runs one frame and then drives the placer as a player would: select a tile,
 * move, place. The benchmarks go on with the same placer.
 */
#include "city/demos/tiles/RuntimeRoadTilePlacer.h"
#include "engine/base/Log.h"
#include "engine/entities/World.h"
#include "engine/frame/FrameLoop.h"

#include <benchmark/benchmark.h>

namespace city::tiles {
namespace {

// The game's own scene, with a crossing on every cell.
struct FullMap {
    FullMap() {
        // Captures the log while the constructor runs, and no longer.
        const LogCapture quiet;
        World::CreateDefault();
        Stage.LoadScene("Scenes/TileGame");
        Loop.Frame();
        Placer = Stage.FindFirst<RuntimeRoadTilePlacer>();
        RuntimeRoadTile& crossing = *Placer->tileFactory->Container().GetPrefab(PrefabType::Cross);
        Placer->SetPlacingType(PlacingType::Add);
        Placer->SelectTile(crossing);
        // 101 by 101 cells, 24 units apart, from -1200 to 1200: 10,201 placings, whose results add
        // up in Tiles.
        for (int x = -50; x <= 50; ++x) {
            for (int y = -50; y <= 50; ++y) {
                Placer->UpdatePos({24 * x, 0, 24 * y});
                Tiles += Placer->PlaceSegment();
            }
        }
        // Without this, the crossing would still be selected in the runs where nothing moves.
        Placer->UnselectTile();
    }
    ~FullMap() { World::DisposeDefault(); }

    engine::Stage Stage;
    FrameLoop Loop{Stage};
    Ref<RuntimeRoadTilePlacer> Placer;
    int Tiles = 0;
};

// With 1, the ghost enters another cell in every frame.
void Frame(benchmark::State& state) {
    FullMap map;
    const bool moves = state.range(0);
    if (moves) map.Placer->SelectTile(*map.Placer->tileFactory->Container().GetPrefab(PrefabType::Straight));
    int x = 0;
    for (auto _ : state) {
        // The x runs through 24, 48, 72, 96, 0 and round again, so two frames in a row never share
        // a cell.
        if (moves) map.Placer->UpdatePos({24 * (++x % 5), 0, -240});
        map.Loop.Frame();
    }
    state.counters["tiles"] = map.Tiles;
}
BENCHMARK(Frame)->Arg(0)->Arg(1)->Iterations(300)->Unit(benchmark::kMillisecond);

// The five cells visited lie within the area that FullMap went over, so the placing meets cells
// that were filled before.
void PlaceOnAFullMap(benchmark::State& state) {
    FullMap map;
    map.Placer->SelectTile(*map.Placer->tileFactory->Container().GetPrefab(PrefabType::Straight));
    int x = 0;
    for (auto _ : state) {
        map.Placer->UpdatePos({24 * (++x % 5), 0, -240});
        map.Placer->PlaceSegment();
    }
}
BENCHMARK(PlaceOnAFullMap)->Iterations(300)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace city::tiles
