/*
 * Checks the drug catalogue read from XML and the player's goods as the screen shows them. The
 * catalogue tests write a small file, load it through DrugFactory and ask for one kind. The
 * inventory test changes cash and stock and reads the texts of the screen, so it covers the path
 * from the data to the display.
 */
#include "engine/scene/Describe.h"
#include "engine/ui/Controls.h"
#include "game/hero/GoodsScreen.h"
#include "game/hero/PlayerInventory.h"
#include "tests/engine/scene/TestContent.h"

namespace game {

namespace {

struct DrugCatalogue : TestContent {
    static std::string Drug(const std::string& name, const std::string& price = "1") {
        // The id has blanks and a plus sign on purpose: it must still be read as 7.
        return fmt::format(R"(<a id=" +7 " prefab_path="Row" name="{}" sellPrice="{}" buyPrice="-2"/>)", name, price);
    }
    static DrugFactory Load(const std::string& drugs) {
        Write("Drugs.xml", "<?xml version=\"1.0\"?>\n<Root>\n  " + drugs + "\n</Root>\n");
        return DrugFactory(File("Drugs.xml"));
    }
};

}  // namespace

TEST_F(DrugCatalogue, ListsKindsByName) {
    const DrugFactory drugs = Load(Drug("Coke", "30"));
    const std::optional<DrugInfo> coke = drugs.create_drugInfo(DrugType::Coke);
    ASSERT_TRUE(coke);
    EXPECT_EQ(
        std::tie(coke->drugType, coke->id, coke->prefab_path, coke->drugName, coke->count, coke->sellPrice, coke->buyPrice),
        std::tuple(DrugType::Coke, 7, "Row", "Coke", 0, 30, -2));
    EXPECT_FALSE(drugs.create_drugInfo(DrugType::Weed));
    // A name that is unknown or empty is listed as Weed.
    for (const char* other : {"Grass", ""}) EXPECT_TRUE(Load(Drug(other)).create_drugInfo(DrugType::Weed)) << other;
}

TEST_F(DrugCatalogue, KnowsNothingAfterAMistake) {
    // In most of these a valid Weed stands first or the name is right, yet a single mistake
    // empties the whole catalogue and is logged once. The prices fail as whole numbers: a
    // fraction, nothing, and one beyond 32 bits.
    for (const std::string& mistake : {Drug("Weed") + Drug("weed"), Drug("Weed") + "<!-- cheap -->", Drug("Weed", "2.5"),
                                       Drug("Weed", ""), Drug("Weed", "99999999999"), std::string("<a")}) {
        const LogCapture log;
        EXPECT_FALSE(Load(mistake).create_drugInfo(DrugType::Weed)) << mistake;
        EXPECT_EQ(log.Count(LogLevel::Error), 1) << mistake;
    }
    const LogCapture log;
    EXPECT_FALSE(DrugFactory(File("Missing.xml")).create_drugInfo(DrugType::Weed));
    EXPECT_TRUE(log.Contains("Missing.xml"));
}

TEST(RigInventory, ShowsCashAndARowForEachDrug) {
    Stage stage;
    PlayerInventory& inventory = stage.Create("Player").Add<PlayerInventory>();
    inventory.screenPrefab = *Assets::LoadTemplate("World/Goods");
    inventory.Initialize();
    const GoodsScreen& screen = *stage.FindFirst<GoodsScreen>();
    const auto rows = [&] {
        std::string text;
        for (const Drug* row : screen.UI_DrugInventoryContent->GetAllInChildren<Drug>())
            text += fmt::format("{} {}, ", row->DrugNameUI->text, row->DrugCountUI->text);
        return text;
    };

    EXPECT_EQ(screen.UI_Money->text, "$0");
    inventory.UpdateCash(30, /*Add=*/true);
    EXPECT_EQ(screen.UI_Money->text, "$30");
    // 30 less 50 stops at 0 and does not go negative.
    inventory.UpdateCash(50, /*Add=*/false);
    EXPECT_EQ(screen.UI_Money->text, "$0");

    EXPECT_FALSE(inventory.CheckDrugsStock());
    // Stock, unlike cash, may fall below zero. A count of -2 is shown as a row but is no stock to
    // sell.
    inventory.UpdateDrug(DrugType::Coke, 2, /*Add=*/false);
    EXPECT_FALSE(inventory.CheckDrugsStock());
    inventory.UpdateDrug(DrugType::Weed, 5, /*Add=*/true);
    inventory.UpdateDrug(DrugType::Weed, 1, /*Add=*/false);
    EXPECT_EQ(rows(), "Coke -2, Weed 4, ");
    EXPECT_TRUE(inventory.CheckDrugsStock());
}

}  // namespace game
