#include "engine/base/Random.h"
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

namespace game {

// Asks for the name of a new world. One that no world can have leaves it open, with the reason; Escape gives it up.
class UICreateServer final : public UIBaseDialog {
public:
    static inline PerPeer<Ref<UICreateServer>> instance;
    Ref<ui::TextField> serverName;
    Ref<ui::Label> trouble;

    static void Ask(std::function<void(const std::string&)> onResult) {
        (*instance)->onResult_ = std::move(onResult);
        (*instance)->Show();
        (*instance)->serverName->Focus();
    }
    void Hide() override {
        if (!IsShown()) return;
        UIBaseDialog::Hide();
        const std::string name = AsName(serverName->Text());
        serverName->SetText({});
        onResult_(IsWorldName(name) ? name : "");
    }
    void OnCreate() override {
        UIBaseDialog::OnCreate();
        if (!*instance) *instance = this;
        serverName->mostLetters = 32;
        serverName->Changed.Add(this, [this](const std::string& text) {
            const std::string name = AsName(text);
            const bool isRefused = !name.empty() && !IsWorldName(name);
            trouble->text = isRefused ? "The name of a world can't contain < or >." : "";
            cancelButton->interactable = !isRefused;
        });
        serverName->Submitted.Add(this,
                                  [this](const std::string&) { cancelButton->interactable ? Hide() : serverName->Focus(); });
    }

private:
    std::function<void(const std::string&)> onResult_;
};
COMPONENT(UICreateServer) {}

SCREEN(UICreateServer) {
    const ui::Box dialog = screen.Dialog("New world");
    dialog.Note("Friends find it by its name. It opens when you join it.");
    self.serverName = dialog.FormRow("Name").Field("Up to 32 letters");
    self.trouble = dialog.Error();
    self.cancelButton = dialog.MainButton("Done");
    self.panel = dialog.Panel();
}

// The worlds that are open. It shows while the player is signed in and in none of them.
struct UIServerList : Component {
    static constexpr const char* LastWorld = "lastWorld";  // a preference
    static constexpr const char* WhenNoneIsChosen = "Quick join finds a world for you, or opens one.";
#ifdef NDEBUG
    static constexpr const char* NoteForDevelopers = "";
#else
    static constexpr const char* NoteForDevelopers = " <color=#aaa>(Debug UI)</color>";
#endif

    Ref<ui::Panel> content;
    Ref<UICategory> category;
    Ref<ui::Button> refresh, createServer, quickJoin, connect, logOut, menu;
    Ref<ui::Label> serverNameText;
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
            if (!std::exchange(hasList_, true) && PlaysAlone()) QuickJoin();  // there is nothing to choose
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

    MSClient& Client() const { return *Ref(GetStage().FindFirst<MSClient>()); }
    bool PlaysAlone() const {
        return MSClient::ServesOnlyThisMachine() &&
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
        Choose({});  // the world that he has left may be empty by now, and his friends in another one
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
        const auto letters = static_cast<int>(DecodeUtf8(instance.uniqueName).size());
        const std::string count = std::to_string(instance.numberOfPlayers);
        return fmt::format("{}{}Players: {}/{}{}Ping: {}", instance.uniqueName, UICategory::EmptySpace(NameColumn - letters),
                           count, Instance::MaxNumOfPlayersPerInstance,
                           UICategory::EmptySpace(CountColumn - static_cast<int>(count.size())), instance.ping);
    }

    // Two worlds stand there even if they are not open: the chosen one, and the last one, where his house is.
    void ShowInstances() {
        const std::vector<InstanceInfo>& instances = Client().last_instances;
        std::vector<Row> rows;
        for (const InstanceInfo& each : instances) rows.emplace_back(each.uniqueName, RowOf(each));
        const auto isListed = [&](const std::string& name) { return std::ranges::count(rows, name, &Row::first) > 0; };
        if (!Chosen().empty() && !isListed(Chosen())) newWorld_ = Chosen();
        if (isListed(newWorld_) || !IsWorldName(newWorld_)) newWorld_.clear();
        for (const std::string& closed : {newWorld_, Preferences::GetText(LastWorld)})
            if (IsWorldName(closed) && !isListed(closed)) rows.emplace_back(closed, closed + ": opens when you join it");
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

    // At best the chosen world, which else opens, or the last one, where his house is. The master server leads him to others if
    // they have just opened another one.
    std::string NameForQuickJoin() const {
        std::vector<InstanceInfo> open = Client().last_instances;
        std::erase_if(open,
                      [](const InstanceInfo& each) { return each.numberOfPlayers >= Instance::MaxNumOfPlayersPerInstance; });
        if (open.empty() && Chosen() == newWorld_ && !newWorld_.empty()) return newWorld_;
        const std::string last = Preferences::GetText(LastWorld);  // whoever plays alone comes back to the same city
        if (open.empty()) return IsWorldName(last) ? last : fmt::format("Server{}", SharedRandom().NextInt(1, 100));
        for (const std::string& wanted : {Chosen(), last})
            if (std::ranges::find(open, wanted, &InstanceInfo::uniqueName) != open.end()) return wanted;
        return open.front().uniqueName;
    }
    void QuickJoin() {
        Client().SendPacket(QuickJoinPacket{NameForQuickJoin()});
        serverNameText->text = "Looking for others";
    }

    void Join(const std::string& where) {
        if (NetworkClient::IsActive()) return;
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
        Preferences::SetText(LastWorld, Chosen());
        WorldScreen::OnLeave->RemoveOwner(this);
        WorldScreen::OnLeave->Add(this, [this] { Leave(); });
        LoadingScreen::Open();
    }

private:
    Attention attention_;
    float sinceRequest_ = 0;  // s
    std::vector<Row> rows_;   // that the list shows
    std::string newWorld_;    // that was chosen here, and is not open
    bool hasList_ = false;    // since the page opened
    bool isInside_ = false;   // a world, or on the way there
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
