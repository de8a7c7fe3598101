#include "engine/base/Random.h"
#include "engine/input/Input.h"
#include "engine/net/Network.h"
#include "engine/render/Text.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Scenes.h"
#include "engine/scene/Stage.h"
#include "engine/scene/Tween.h"
#include "engine/storage/Preferences.h"
#include "engine/ui/Blocks.h"
#include "game/online/LoadingScreen.h"
#include "game/online/MSClient.h"
#include "game/screens/Dialogs.h"
#include "game/screens/FriendsNote.h"
#include "game/screens/PlayerText.h"
#include "game/screens/UICategory.h"
#include "game/world/CustomNetAuthenticator.h"
#include "game/world/CustomNetManager.h"
#include "game/world/Instance.h"
#include "game/world/WorldScreen.h"

#include <fmt/ranges.h>

#include <sstream>

namespace game {

// Asks for the name of a new world. One that no world can have leaves it open, with the reason. "Cancel" and Escape give it up.
class UICreateServer final : public UIBaseDialog {
public:
    static inline PerPeer<Ref<UICreateServer>> instance;
    Ref<ui::TextField> serverName;
    Ref<ui::Label> trouble;
    Ref<ui::Button> done;

    static void Ask(std::function<void(const std::string&)> onResult) {
        (*instance)->onResult_ = std::move(onResult);
        (*instance)->Show();
        (*instance)->serverName->Focus();
    }
    void Hide() override {
        UIBaseDialog::Hide();
        serverName->SetText({});
    }
    void OnCreate() override {
        UIBaseDialog::OnCreate();
        if (!*instance) *instance = this;
        serverName->mostLetters = 32;
        serverName->Changed.Add(this, [this](const std::string& text) {
            const std::string name = AsName(text);
            const bool isRefused = !name.empty() && !IsWorldName(name);
            trouble->text = isRefused ? "The name of a world can't contain < or >." : "";
            done->interactable = !isRefused;
        });
        serverName->Submitted.Add(this, [this](const std::string&) { done->interactable ? Finish() : serverName->Focus(); });
        done->Clicked.Add(this, [this] { Finish(); });
    }
    // The one field has the keyboard from the start, so there is nothing else that Escape could mean.
    void OnFrame() override {
        const bool hasLeftField = ui::Control::TookEscape() && !Input::Current().IsPadInHand();
        if (IsShown() && hasLeftField) Hide();
        else UIBaseDialog::OnFrame();
    }

private:
    void Finish() {
        const std::string name = AsName(serverName->Text());
        Hide();
        onResult_(IsWorldName(name) ? name : "");
    }

    std::function<void(const std::string&)> onResult_;
};
COMPONENT(UICreateServer) {}

SCREEN(UICreateServer) {
    const ui::Box dialog = screen.Dialog("New world");
    dialog.Note("Friends find it by its name. It opens when you join it.");
    self.serverName = dialog.FormRow("Name").Field("Up to 32 letters");
    self.trouble = dialog.Error();
    self.cancelButton = dialog.BackButton("Cancel");
    self.done = dialog.MainButton("Done");
    self.panel = dialog.Panel();
}

// The worlds that are open. It shows while the player is signed in and in none of them.
struct UIServerList : Component {
    static constexpr const char* OthersWorlds =
        "Another game on this machine was here first: these are its worlds. Yours are back once it has ended.";
    static constexpr const char* WhenNoneIsChosen = "Quick join finds a world for you, or opens one.";
#ifdef NDEBUG
    static constexpr const char* NoteForDevelopers = "";
#else
    static constexpr const char* NoteForDevelopers = " <color=#aaa>(Debug UI)</color>";
#endif

    Ref<ui::Panel> content;
    Ref<UICategory> category;
    Ref<ui::Button> refresh, createServer, quickJoin, connect, logOut, menu;
    Ref<ui::Label> serverNameText, warning;
    Ref<ui::Toast> news;

    void OnCreate() override {
        refresh->Clicked.Add(this, [this] {
            Client().SendPacket(GetInstancesPacket());
            constexpr float ToRead = 8;  // s
            news->Say(
                "The list of servers has been updated, keep in mind that server information may update more than 10 seconds "
                "after the change to increase the bandwidth of the master server",
                ui::Tone::Text, ToRead);
        });
        createServer->Clicked.Add(this, [this] {
            UICreateServer::Ask([this](const std::string& name) {
                Choose(name);
                ShowInstances();
            });
        });
        quickJoin->Clicked.Add(this, [this] { QuickJoin(); });
        connect->Clicked.Add(this, [this] { Chosen().empty() ? QuickJoin() : Connect(); });
        logOut->Clicked.Add(this, [this] { Client().SignOut(); });
        menu->Clicked.Add(this, [this] { LeaveToMenu(); });
        category->onOptionSelect.Add(this, [this](const std::string& name) { ShowChosen(name); });
        content->Owner().SetActive(false);

        MSClient::OnStateChanged->Add(this, [this] { Follow(); });
        CustomNetManager::OnClientStopped->Add(this, [this] { ExplainEnd(); });
        MSClient::OnInstancesAction->Add(this, [this] {
            ShowInstances();
            if (std::exchange(awaitsList_, false)) Chosen().empty() ? ChooseHome() : ShowChosen(Chosen());
            if (std::exchange(hasList_, true) || !PlaysAlone()) return;
            Chosen().empty() ? QuickJoin() : Connect();  // there is nothing to choose
        });
        MSClient::OnQuickJoinAction->Add(this, [this](const std::string& world) { Choose(world); });
        MSClient::OnConnectionInfoAction->Add(this, [this] { Join(Client().lastConnectionInfoPacket.Address); });
    }

    void OnStart() override {
        if (const WorldScreen* world = GetStage().FindFirst<WorldScreen>())
            AddInvitation(ui::Box(*world->question), "worldmaster");
    }

    void OnFrame() override {
        if (attention_.WasPressed(Key::Escape)) return LeaveToMenu();
        if (attention_) KeepUpToDate();
    }

    std::string LastWorldsKey() const { return "lastWorld" + Client().MarkOfServer(); }
    void ReadLastWorlds() {
        lastWorlds_.clear();
        std::istringstream names(Preferences::GetText(LastWorldsKey()));
        for (std::string name; std::getline(names, name, '<');) lastWorlds_.push_back(name);
    }
    std::string LastWorld() const { return lastWorlds_.empty() ? "" : lastWorlds_.front(); }
    void KeepLastWorld(const std::string& name) {
        constexpr size_t Most = 5;
        std::erase(lastWorlds_, name);
        lastWorlds_.insert(lastWorlds_.begin(), name);
        lastWorlds_.resize(std::min(lastWorlds_.size(), Most));
        Preferences::SetText(LastWorldsKey(), fmt::format("{}", fmt::join(lastWorlds_, "<")));  // no name has that mark
    }
    MSClient& Client() const { return *Ref(GetStage().FindFirst<MSClient>()); }
    bool PlaysAlone() const {
        return MSClient::ServesOnlyThisMachine() && !Client().IsGuestOfAnotherGame() &&
               std::ranges::all_of(Client().last_instances, [](const InstanceInfo& each) { return each.numberOfPlayers == 0; });
    }
    void LeaveToMenu() const {
        Client().Disconnect();
        Scenes::Load(Scenes::StartMenu);
    }

    // A way out of the world leads here, whatever it was.
    void Follow() {
        const bool isInLobby = MSClient::State() == MSClient::NetworkState::Lobby;
        content->SetShown(isInLobby);
        attention_ = isInLobby ? Attention::Take() : Attention();
        if (!isInLobby) return;
        ReadLastWorlds();  // of this server
        Choose({});        // the world that he has left may be empty by now, and his friends in another one
        warning->Owner().SetActive(Client().IsGuestOfAnotherGame());
        awaitsList_ = true;
        serverNameText->text = "Looking for worlds";  // for seconds, when this machine's servers start
        ShowInstances();
        Client().SendPacket(GetInstancesPacket());
    }

    void Leave() {
        isInside_ = false;
        (*CustomNetManager::Instance)->StopClient();
    }
    void ExplainEnd() {
        const std::optional<std::string>& end = (*CustomNetManager::Instance)->EndOfClient();
        if (std::exchange(isInside_, false) && end) UIPopup::Say(fmt::format("The connection has ended: {}.", *end));
    }

    // The list

    // Friends open worlds meanwhile, and the one that was just left may need a moment to close.
    void KeepUpToDate() {
        constexpr float Rest = 2;  // s
        if ((sinceRequest_ += GetStage().Time.Now().Delta) < Rest) return;
        sinceRequest_ = 0;
        Client().SendPacket(GetInstancesPacket());
    }

    using Row = std::pair<std::string, std::string>;  // a world, and what the list says of it

    // Blanks make the columns.
    static std::string RowOf(const InstanceInfo& instance) {
        constexpr int NameColumn = 36, CountColumn = 8;
        const bool hasHouse = instance.houseSeenAt != 0;
        if (instance.numberOfPlayers == 0) {
            return instance.uniqueName +
                   (hasHouse ? ": your house is there. It opens when you join it" : ": opens when you join it");
        }
        const auto letters = static_cast<int>(DecodeUtf8(instance.uniqueName).size());
        const std::string count = std::to_string(instance.numberOfPlayers);
        return fmt::format("{}{}Players: {}/{}{}Ping: {}{}", instance.uniqueName, UICategory::EmptySpace(NameColumn - letters),
                           count, Instance::MaxNumOfPlayersPerInstance,
                           UICategory::EmptySpace(CountColumn - static_cast<int>(count.size())), instance.ping,
                           hasHouse ? "   Your house" : "");
    }

    // The master server also lists the worlds in which he has built. More stand there even if they are closed: the chosen one,
    // and those where he has played lately.
    void ShowInstances() {
        std::vector<Row> rows;
        for (const InstanceInfo& each : Client().last_instances) rows.emplace_back(each.uniqueName, RowOf(each));
        const auto isListed = [&](const std::string& name) { return std::ranges::count(rows, name, &Row::first) > 0; };
        if (!Chosen().empty() && !isListed(Chosen())) newWorld_ = Chosen();
        if (isListed(newWorld_) || !IsWorldName(newWorld_)) newWorld_.clear();
        const auto addClosed = [&](const std::string& name) {
            if (IsWorldName(name) && !isListed(name)) rows.emplace_back(name, RowOf({.uniqueName = name}));
        };
        addClosed(newWorld_);
        std::ranges::for_each(lastWorlds_, addClosed);
        category->headerText->text = fmt::format("Global Server List{}{}<color=#aaa>Server Count:</color> {}",
                                                 NoteForDevelopers, UICategory::EmptySpace(32), rows.size());
        if (std::exchange(rows_, rows) == rows) return;  // whoever is at a row with the keyboard stays there
        category->ClearOptions();
        for (const auto& [name, text] : rows) category->AddOption(name, text);
        if (isListed(Chosen())) category->SelectOption(Chosen());
    }

    static std::string& Chosen() { return *CustomNetAuthenticator::local_instanceName; }

    void ShowChosen(const std::string& name) {
        Chosen() = name;
        serverNameText->text = name.empty() ? WhenNoneIsChosen : "<color=#aaa>Server:</color> " + ui::Harmless(name);
        connect->label->text = name.empty() ? "Quick join" : "Join";
        quickJoin->Owner().SetActive(!name.empty());
    }
    void Choose(const std::string& name) {
        category->SelectOption({});
        ShowChosen(name);
    }

    // Into a world

    void Connect() { Client().SendPacket(GetConnectionInfoPacket{Chosen()}); }

    // Where his house is. With several, it is the one in the last world, or else the one where he was last.
    std::string Home() const {
        const std::string last = LastWorld();
        const InstanceInfo* home = nullptr;
        for (const InstanceInfo& each : Client().last_instances) {
            if (each.houseSeenAt == 0) continue;
            if (each.uniqueName == last) return last;
            if (!home || each.houseSeenAt > home->houseSeenAt) home = &each;
        }
        return home ? home->uniqueName : "";
    }
    // Whoever plays with friends wants to meet them first.
    void ChooseHome() {
        const std::string home = Home();
        const auto isPlayed = [](const InstanceInfo& each) { return each.numberOfPlayers > 0; };
        const auto isPlayedHome = [&](const InstanceInfo& each) { return isPlayed(each) && each.uniqueName == home; };
        const std::vector<InstanceInfo>& worlds = Client().last_instances;
        const bool areFriendsElsewhere =
            SharesServer("worldmaster") && std::ranges::any_of(worlds, isPlayed) && std::ranges::none_of(worlds, isPlayedHome);
        areFriendsElsewhere || home.empty() ? ShowChosen({}) : category->SelectOption(home);
    }

    // At best the chosen world, which else opens, or the one of his house, or the last one. The master server leads him to
    // others if they have just opened another one.
    std::string NameForQuickJoin() const {
        const std::string last = LastWorld();  // whoever plays alone comes back to the same city
        std::vector<InstanceInfo> open = Client().last_instances;
        std::erase_if(open, [](const InstanceInfo& each) {
            return each.numberOfPlayers == 0 || each.numberOfPlayers >= Instance::MaxNumOfPlayersPerInstance;
        });
        for (const std::string& wanted : {Chosen(), Home(), last}) {
            const bool isOpen = std::ranges::find(open, wanted, &InstanceInfo::uniqueName) != open.end();
            if (isOpen || (open.empty() && IsWorldName(wanted))) return wanted;
        }
        return open.empty() ? fmt::format("Server{}", SharedRandom().NextInt(1, 100)) : open.front().uniqueName;
    }
    void QuickJoin() {
        Client().SendPacket(QuickJoinPacket{NameForQuickJoin()});
        serverNameText->text = "Looking for others";
    }

    void Join(const std::string& where) {
        if (NetworkClient::IsActive()) return;
        if (where == ConnectionInfoPacket::Away) {
            return UIPopup::Say(
                "The server that keeps the houses of this world is away.\n(Try again in a minute, or choose another world.)");
        }
        const std::optional<ServerAddress> address = ServerAddress::Parse(where);
        if (!address) {
            return UIPopup::Say(
                "No servers available.\n(All are full, or none was started. The master server says how to do that.)");
        }
        CustomNetManager& manager = **CustomNetManager::Instance;
        manager.networkAddress = address->Host;
        manager.port = address->Port;
        manager.serverKey = address->Key;
        isInside_ = manager.StartClient();
        if (!isInside_) return;
        KeepLastWorld(Chosen());
        WorldScreen::OnLeave->RemoveOwner(this);
        WorldScreen::OnLeave->Add(this, [this] { Leave(); });
        LoadingScreen::Open();
    }

private:
    Attention attention_;
    float sinceRequest_ = 0;               // s
    std::vector<Row> rows_;                // that the list shows
    std::vector<std::string> lastWorlds_;  // where he has played, the latest first
    std::string newWorld_;                 // that was chosen here, and is not open
    bool hasList_ = false;                 // since the page opened
    bool awaitsList_ = false;              // since he is here
    bool isInside_ = false;                // a world, or on the way there
};
COMPONENT(UIServerList) {}

// Worlds come and go. On a page as large as its content, the buttons would move away from the pointer.
SCREEN(UIServerList) {
    const ui::Box page = screen.Page("Choose a world", {.IsFull = true});
    self.refresh = page.Header().IconButton("refresh", "Refresh");
    self.category = page.Column().Wide().Tall().Object().Add<UICategory>();
    self.category->emptyText->text = "Nobody plays right now. Press \"Quick join\" to open a world.";
    self.serverNameText = page.Text(UIServerList::WhenNoneIsChosen);
    self.serverNameText->hasColorMarks = true;
    self.warning = page.Text(UIServerList::OthersWorlds, ui::Tone::Accent);
    AddFriendsNote(page, "worldmaster", /*isOwnServer=*/!*MSClient::Master);
    self.menu = page.BackButton("Menu");
    self.logOut = page.FooterButton("Log out");
    self.quickJoin = page.FooterButton("Quick join");
    self.createServer = page.FooterButton("New world");
    self.connect = page.MainButton("Join");
    self.content = page.Panel();
    self.news = screen.Toast();
    self.news->Owner().Get<ui::Rect>()->Anchor({0.5f, 1});  // away from the buttons
}

}  // namespace game
