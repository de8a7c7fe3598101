/*
 * Plays one script of input through the gallery's screens at four window sizes. Walk puts a
 * Gallery on the stage it is given and lets the script drive it, with BetweenFrames before each
 * frame, and it clears up after itself. The plain test takes a new stage for each size, while the
 * picture test keeps one running city for all of them and passes a callback that stores the
 * pictures.
 */
#include "city/core/CullConfig.h"
#include "city/ground/CityLayout.h"
#include "city/play/Sightseer.h"
#include "city/run/CityRun.h"
#include "engine/base/Screen.h"
#include "engine/input/Input.h"
#include "engine/play/Viewer.h"
#include "engine/render/SceneCamera.h"
#include "engine/script/Script.h"
#include "tests/house/gallery/Gallery.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace gallery {
namespace {

const Int2 Sizes[] = {{1280, 720}, {1920, 1080}, {2400, 1080}, {800, 600}};

// Plays the script on a gallery of its own.
bool Walk(Stage& stage, Int2 size, const std::function<bool(const std::string&)>& savePicture = {}) {
    Screen::SetSize(size);
    Gallery& gallery = stage.Create("Gallery").Add<Gallery>();
    std::ifstream file("tests/house/gallery/Gallery.script");
    Script script(fmt::format("Gallery.script at {} x {}", size.x, size.y), std::string(std::istreambuf_iterator(file), {}));
    script.SavePicture = savePicture;
    // Reading through istreambuf_iterator leaves the stream's own state alone, so this still tells
    // whether the file was opened. A missing script makes the walk fail, not pass with nothing
    // played.
    const bool isDone = file && script.Run([&] {
        gallery.BetweenFrames();
        stage.Frame();
    });
    // The stage may outlive this walk, as in the picture test, so the gallery has to go now. Keys
    // that the script left held would otherwise reach the next walk.
    DestroyNow(&gallery.Owner());
    Input::Current().ReleaseAll();
    return isDone;
}

struct GalleryWalk : testing::Test {
    Peer peer{"gallery"};
    Peer::Scope asPlayer{peer};
};

TEST_F(GalleryWalk, OneScriptOperatesAllScreensAtEverySize) {
    for (const Int2 size : Sizes) {
        Stage stage;
        EXPECT_TRUE(Walk(stage, size));
    }
}

// The first picture of the README.
struct Crossing : city::CityRun {
    Crossing() : CityRun({.Roads = {.Lanes = 2}, .Cars = 300}) {
        city::Sightseer& sightseer = Camera().Owner().Add<city::Sightseer>();
        sightseer.LookFrom({}, Builder()->Sights());
        sightseer.SetEnabled(false);  // the keys are the gallery's
        SetCullPoint(Camera().Owner().Position());
        Culling().ignoreY = true;
        EXPECT_TRUE(Start());
        Run(50);
    }
};

// tools/pictures runs this. The pictures go to build/gallery/<width>x<height>/.
TEST_F(GalleryWalk, DISABLED_LeavesPictures) {
    Crossing city;
    Viewer viewer;
    for (const Int2 size : Sizes) {
        const std::filesystem::path folder = fmt::format("build/gallery/{}x{}", size.x, size.y);
        std::filesystem::create_directories(folder);
        EXPECT_TRUE(Walk(city.Stage(), size, [&](const std::string& file) { return viewer.SavePicture(folder / file); }));
    }
}

}  // namespace
}  // namespace gallery
