#include "game/screens/FriendsNote.h"

#include "engine/net/Friends.h"
#include "engine/scene/Describe.h"

#include <fmt/format.h>

namespace game {

// A server that has crashed may be followed by one at another port, and so by another line.
struct InvitationLine final : Component {
    std::string Server;
    void OnFrame() override { Ref(Owner().Get<ui::Label>())->text = Friends::LineOf(Server); }
};
COMPONENT(InvitationLine) {}

void AddInvitation(const ui::Box& page, std::string_view server) {
    const std::string line = Friends::LineOf(server);
    if (line.empty()) return;
    const ui::Box column = page.Column();
    column.Note("Friends choose \"Join a friend\" in their start menu, and type this line:");
    column.Copyable(line).Owner().Add<InvitationLine>().Server = server;
}

void AddFriendsNote(const ui::Box& page, std::string_view server, bool isOwnServer) {
    const std::string host = Friends::HostOf(server);
    if (!host.empty()) page.Note(fmt::format("You play on your friend's machine, {}.", host));
    else if (isOwnServer && Friends::LineOf(server).empty())
        page.Note("You meet players of this machine. For those of others, choose \"Invite friends\" in the start menu.");
    else AddInvitation(page, server);
}

bool SharesServer(std::string_view server) { return !Friends::LineOf(server).empty() || !Friends::HostOf(server).empty(); }

}  // namespace game
