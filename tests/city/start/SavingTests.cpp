/*
 * Tests how a DataSaver carries a PersistData asset to its file and back. One fixture joins the
 * two; the tests change fields, save or load, and compare values and raw bytes. Expected files are
 * put together by hand from Head, a length, JSON and an end byte, so a changed format shows even
 * if reading and writing still agree.
 */
#include "city/start/DataSaver.h"
#include "city/start/PersistData.h"
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/scene/Stage.h"
#include "engine/storage/DataFiles.h"

#include <gmock/gmock.h>

namespace city {
namespace {

using namespace std::string_literals;

// The suffix s keeps the zero bytes; a plain literal would end at its first byte and leave Head
// empty.
const std::string Head = "\x00\x01\0\0\0\xFF\xFF\xFF\xFF\x01\0\0\0\0\0\0\0\x06\x01\0\0\0"s;

// The length takes one byte here, so the JSON must stay under 128 characters.
std::string ShortFile(const std::string& json) { return Head + static_cast<char>(json.size()) + json + "\x0B"; }

struct SavedSettings : testing::Test {
    SavedSettings() {
        Saver.persisterName = "Menu";
        Saver.objectsToPersist = {Progress};
    }

    Peer Player{"Player"};
    Peer::Scope As{Player};
    engine::Stage Stage;
    PersistData& Progress = Assets::Create<PersistData>("Progress");
    DataSaver& Saver = Stage.Create("Saver").Add<DataSaver>();
};

TEST_F(SavedSettings, AreWrittenToTheByteAndReadBack) {
    Progress.moneyValue = 3;
    Saver.SetEnabled(false);
    // The JSON has 129 characters, so its length takes two bytes: 0x81 0x01 is 1 + 1 * 128. The
    // whole file is 22 + 2 + 129 + 1 = 154 bytes.
    EXPECT_EQ(DataFiles::Read("Menu_0.pso"), Head + "\x81\x01" +
                                                 R"({"availableCharacters":[],"availableWeapons":[],"selectedCharacters":[],)"
                                                 R"("selectedWeapons":[],"moneyValue":3,"isInitialzed":false})" +
                                                 "\x0B");
    EXPECT_EQ(DataFiles::Read("Menu_0.pso")->size(), 154u);
    Progress.moneyValue = 5;
    Saver.SetEnabled(true);
    EXPECT_EQ(Progress.moneyValue, 3);

    Progress.moneyValue = 5;
    // Fields that the file leaves out keep their values, so moneyValue stays 5.
    DataFiles::Write("Menu_0.pso", ShortFile(R"({"availableWeapons":[2,1]})"));
    Saver.Load();
    EXPECT_THAT(Progress.availableWeapons, testing::ElementsAre(WeaponType::TommyGun, WeaponType::Revolver));
    EXPECT_EQ(Progress.moneyValue, 5);
}

TEST_F(SavedSettings, AreWrittenOnlyWhenTheyHaveChanged) {
    Saver.Load();
    Saver.Save();
    EXPECT_FALSE(DataFiles::Exists("Menu_0.pso"));
    Progress.moneyValue = 5;
    Saver.Save();
    const std::string other = ShortFile(R"({"moneyValue":7})");  // of another game
    DataFiles::Write("Menu_0.pso", other);
    // Nothing has changed since the last save, so even a foreign file must be left alone.
    Saver.Save();
    EXPECT_EQ(DataFiles::Read("Menu_0.pso"), other);
}

TEST_F(SavedSettings, ARefusedFileChangesNothingAndIsKept) {
    const LogCapture log;
    const std::string good = ShortFile(R"({"moneyValue":7})");
    int kept = 0;
    // The last one holds a good moneyValue beside a bad field: a file is taken whole or not at
    // all.
    for (const std::string& bytes :
         {""s, Head, Head + "\x0B", good.substr(0, good.size() - 1), good + "\x0B", "\x01" + good.substr(1),
          Head + "\xFF\xFF\xFF\xFF\xFF\x0B", ShortFile("[7]"), ShortFile(R"({"moneyValue":7,"isInitialzed":"yes"})")}) {
        DataFiles::Write("Menu_0.pso", bytes);
        Saver.Load();
        Saver.Save();
        EXPECT_EQ(Progress.moneyValue, 0);
        EXPECT_EQ(DataFiles::Read(fmt::format("Menu_0.pso.unreadable-{}", ++kept)), bytes);
    }
}

TEST_F(SavedSettings, TheFirstMoneyIsGivenOnce) {
    GameConfig config;
    config.startMoneyValue = 100;
    config.defaultAvailableWeapons = {WeaponType::Revolver};
    Progress.CheckForInitilization(config);
    Progress.ChangeMoney(-30);
    config.defaultAvailableWeapons = {WeaponType::TommyGun, WeaponType::Revolver};
    // Adds only the missing TommyGun, behind the Revolver, and no money: 100 - 30 stays 70.
    Progress.CheckForInitilization(config);
    EXPECT_EQ(Progress.moneyValue, 70);
    EXPECT_THAT(Progress.availableWeapons, testing::ElementsAre(WeaponType::Revolver, WeaponType::TommyGun));
}

}  // namespace
}  // namespace city
