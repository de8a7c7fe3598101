/*
 * Describes the master server's settings as an asset, and loads them for each peer when they are
 * first asked for.
 */
#include "game/online/MasterServer.h"

#include "engine/base/Peer.h"
#include "engine/scene/Describe.h"

namespace game {

ASSET(MasterServerSettings) {
    field("connectionKey", &MasterServerSettings::connectionKey).Help("Without it the master server doesn't listen");
    field("passwordSalt", &MasterServerSettings::passwordSalt).Help("Another one makes all passwords wrong");
    field("mailProviders", &MasterServerSettings::mailProviders)
        .Help("How the domains begin whose mail addresses may sign up. None: all");
}

const MasterServerSettings& MasterServerSettings::Current() {
    static PerPeer<Ref<MasterServerSettings>> settings;
    if (!*settings) *settings = Assets::Load<MasterServerSettings>("World/MasterServer");
    // This one is kept like a loaded one, so the peer doesn't try the file again, and the
    // reference below has something to point to.
    if (!*settings) *settings = Assets::Create<MasterServerSettings>("Master server");  // the log has said why
    return **settings;
}

}  // namespace game
