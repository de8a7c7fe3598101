// ./run online, and the options that name a master server.
#include "engine/base/Commands.h"
#include "engine/base/RunPart.h"
#include "engine/hosting/Secrets.h"
#include "engine/play/Play.h"
#include "engine/scene/Stage.h"
#include "engine/storage/DataFiles.h"
#include "game/online/MSClient.h"
#include "game/online/link/MasterLink.h"

#include <fstream>

namespace game {

namespace {

// A file that can't be opened reads as empty text here, so ReadTextKey judges that case too, and
// the one error names the path for both.
std::string ReadKey(const std::string& path) {
    std::ifstream file(path);
    const std::string text(std::istreambuf_iterator<char>(file), {});
    if (const std::optional<std::string> key = Secrets::ReadTextKey(text)) return *key;
    throw std::runtime_error(fmt::format(
        "{} holds no whole key. Copy game-servers.key from the master server's data folder, and name it with --server-key",
        path));
}

class MasterServerOptions : public RunPart {
public:
    void ReadOptions(Options& options, RunPlan&) override {
        const std::string usualKey = DataFiles::FolderOfUser() + "/servers/worldmaster/game-servers.key";
        // A key without a master server has nothing to apply to, so the option is refused here and
        // nothing further is read.
        if (!options.Has("--master")) return options.Refuse({"--server-key"}, "without --master");
        const std::string typed = options.Text("--master", "");
        const std::optional<ServerAddress> master = ServerAddress::Parse(typed, MasterServerSettings::UsualPort);
        if (!master)
            throw UsageError("--master takes what ./run worldmaster says when it starts. " + ServerAddress::WhatIsWrong(typed));
        // The address is set for whoever gives --master, but the key file is read only when this
        // process will serve. So a player who merely joins needs no copy of the key.
        MSClient::Master->emplace(*master);
        if (*CustomNetManager::WillServe) MasterLink::Wanted->emplace(*master, ReadKey(options.Text("--server-key", usualKey)));
    }
    void Finish() override {
        // Stage may hold no MasterLink, as when this process doesn't serve, and then there is
        // nothing to settle.
        if (MasterLink* link = Stage::Current().FindFirst<MasterLink>()) link->Settle();
    }
};

int Online(std::span<const std::string> typed) {
    // This command chooses the scene itself, so a typed --scene is refused before the fixed
    // arguments are put in front. With "--master X" typed, Play gets "--scene OpenWorld
    // --real-time --master X".
    Options(typed).Refuse({"--scene"}, "to online");
    std::vector<std::string> arguments{"--scene", "OpenWorld", "--real-time"};
    arguments.insert(arguments.end(), typed.begin(), typed.end());
    return Play(arguments);
}

RUN_PART(MasterServerOptions, 71,  // it finishes after the world's server
         "  --master ADDRESS    who keeps the accounts and the list of worlds, as ./run worldmaster says when it starts\n");

}  // namespace

COMMAND("online", "[--master ADDRESS]",
        "Signs in to the open world. Unless --master names a master server, this machine runs one, and a game server", Online);

}  // namespace game
