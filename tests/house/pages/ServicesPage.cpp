/*
 * Runs a small HTTP server that looks up a player's points in a database. The table is defined
 * before the listener starts, so the first question already finds it.
 */
#include "engine/base/Commands.h"
#include "engine/hosting/HttpListener.h"
#include "engine/hosting/Servers.h"
#include "engine/hosting/Store.h"

// What docs/services.md shows.
namespace engine::services_page {

static int RunScores(std::span<const std::string> arguments) {
    Options options(arguments);
    const ServerOptions server = ServerOptions::Read(options, "scores", 5300);  // --port, --listen, --data, --local
    options.ExpectNoMore();

    ServerEnd end;  // before any thread
    Store store(server.DataFolder.empty() ? "" : server.DataFolder + "/scores.db");
    store.Define("CREATE TABLE IF NOT EXISTS scores (name TEXT PRIMARY KEY, points INTEGER NOT NULL)");
    const auto points = [&](const HttpQuestion& asked) {
        // The name comes from the request's path and is bound to the placeholder, not pasted into
        // the SQL. An unknown name finds no row and is answered with 404.
        const auto row = store.Find("SELECT points FROM scores WHERE name = ?", {asked.Arguments[0]});
        return row ? HttpAnswer::Of(row->Integer(0)) : HttpAnswer{404};
    };
    const HttpListener listener({.Host = server.Host, .Port = server.Port}, {{"GET", "/scores/*", points}});
    AnnounceServer("scores", listener.Address());
    // Keeps the store and the listener in scope until the server is told to end.
    end.Wait();
    return 0;
}
COMMAND("scores", "", "Tells what a player has won", RunScores);

}  // namespace engine::services_page
