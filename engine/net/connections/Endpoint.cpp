/*
 * Runs one end's connections: packets from the transport are decrypted, cut into messages and
 * given to handlers, and what was written goes back out the same way. Receive is meant for each
 * frame: it ages the lines, takes the packets, closes lines that fell silent, serves the local
 * connection and ends in Sweep; Flush sends. A local connection skips transport and encryption, as
 * Transmit puts its bytes straight into its twin's inbox. Closing a connection leaves it in
 * connections_ until Sweep or Stop has sent its last bytes and told the listeners.
 */
#include "engine/base/Guarded.h"
#include "engine/base/LogCausedBy.h"
#include "engine/net/connections/Line.h"
#include "engine/net/transport/Transport.h"

namespace engine {

using net::Packet;

namespace {

// The limit for a connection without an Allowance: 67,108,864 bytes. HandleAll checks the
// announced length against it before the message is complete, so an absurd length fails at once
// instead of filling the inbox.
constexpr size_t LongestFromServer = 64 << 20;  // bytes of one message

// Whether the varint at the front is complete. One that is too long counts as such, and the reader refuses it.
bool HasLength(ByteView framed) {
    // A byte below 0x80 ends a varint. 0xAC alone has to wait for more; 0xAC 0x02 is complete and
    // means 44 + 2 * 128 = 300. Ten bytes are the most that 64 bits need at seven bits a byte.
    return framed.size() >= 10 || std::ranges::any_of(framed, [](uint8_t byte) { return byte < 0x80; });
}

}  // namespace

Endpoint::Endpoint(NetReader::Source source) : source_(source) {}

// Sends what still waits in the outboxes, then the goodbye. Unlike Stop it does not call Ended, so
// no listener hears of the end from here.
Endpoint::~Endpoint() {
    for (const auto& [id, connection] : connections_) {
        connection->Close("the other side has stopped");
        Hangup(*connection);
    }
}

// Ids are 16 bits of a hash, so two names can meet in one. The same name replaces its former
// handler; another name throws before anything is changed.
void Endpoint::SetHandler(uint16_t id, Handler handler) {
    std::shared_ptr<const Handler>& slot = handlers_[id];
    if (slot && slot->Name != handler.Name)
        throw std::logic_error(fmt::format("The messages {} and {} have the same id. Rename one.", slot->Name, handler.Name));
    // A new object takes the slot and the old one is not overwritten: HandleOne may be running it
    // at this moment and holds its own share.
    slot = std::make_shared<Handler>(std::move(handler));
}

NetworkConnection& Endpoint::Add(int id, std::string address) {
    return *(connections_[id] = std::shared_ptr<NetworkConnection>(new NetworkConnection(id, std::move(address))));
}

void Endpoint::Open(NetworkConnection& connection) {
    // Set before the listeners run, and it stays set when one of them fails, so that ReceiveLocal
    // does not open the connection a second time.
    connection.line_->HasOpened = true;
    if (!RunGuarded("A listener to an opened connection", [&] { OnOpened(connection); })) connection.Close("it failed to open");
}

// Logs while the connection is still open, so a second complaint about the same one stays out of
// the log.
void Endpoint::Refuse(NetworkConnection& connection, std::string reason) {
    if (connection.IsOpen()) Log::Warning("Connection {} ({}) is closed: {}", connection.Id(), connection.Address(), reason);
    connection.Close(std::move(reason));
}

// Kept in the line, where Receive prefers it to the endpoint's own longestSilence_, and passed to
// the transport, which judges silence too.
void Endpoint::SetLongestSilence(NetworkConnection& connection, double seconds) {
    connection.line_->LongestSilence = seconds;
    if (transport_) transport_->SetLongestSilence(connection.Id(), seconds);
}

ByteCounts Endpoint::Traffic() const { return transport_ ? transport_->Traffic() : ByteCounts(); }

// Receiving. Any handler may stop the endpoint and start it again, so whoever calls one holds on to the connection.

void Endpoint::Receive() {
    // The most that one frame adds to a line's age and silence. After a stall of 8 s here, silence
    // grows by 1 s, so our own pause does not look like the other side's.
    constexpr double LongestFrame = 1;
    const double passed = Uptime() - std::exchange(lastReceive_, Uptime());
    Advance(passed);
    for (const auto& [id, connection] : connections_) {
        connection->line_->Age += std::min(passed, LongestFrame);
        connection->line_->Silence += std::min(passed, LongestFrame);
        if (std::optional<net::Line::Allowance>& allowed = connection->line_->Allowed) {
            // Allowances get the whole time, not the capped one, because the other side may have
            // gone on sending during our stall.
            allowed->Bytes.Refill(passed);
            allowed->Messages.Refill(passed);
        }
    }
    std::vector<Packet> arrived;
    if (transport_) transport_->Receive(arrived);
    // Stop raises this count. When a handler stops the endpoint, the rest of these packets belong
    // to connections that are gone, and their numbers could meet new ones after a restart.
    const int stops = stops_;
    for (const Packet& packet : arrived) {
        if (stops == stops_) Take(packet);
    }
    for (const auto& [id, connection] : connections_) {
        if (connection->IsLocal()) continue;
        const LogCausedBy sender(connection->Address());
        const double longestSilence = connection->line_->LongestSilence.value_or(longestSilence_);
        const double silence = connection->line_->Silence, heard = transport_->LastHeard(id);
        // Once the transport has heard the other side, an outage may close the line sooner; before
        // that the full silence is granted. With a silence of 30 and an outage of 10, that makes
        // 10 after the first sign and 30 before it.
        const double longestOutage = heard > 0 ? std::min(longestSilence, LongestOutage) : longestSilence;
        // Both must have been quiet: no whole message, and nothing heard by the transport. The
        // second test in the condition below catches a side whose transport still answers while
        // its program sends no messages.
        const bool isGone = silence > longestOutage && Uptime() - heard > longestOutage;
        if (isGone || silence > longestSilence + LongestStall)
            connection->Close(fmt::format("nothing was heard for {} s", isGone ? longestOutage : longestSilence));
        Tend(*connection);
    }
    ReceiveLocal();
}

void Endpoint::ReceiveLocal() {
    if (const auto found = connections_.find(0); found != connections_.end()) {
        // Holds the connection while handlers run, since one of them may call Stop and empty
        // connections_. The reference to its line depends on this too.
        const std::shared_ptr<NetworkConnection> connection = found->second;
        net::Line& line = *connection->line_;
        if (!line.HasOpened && connection->IsOpen()) Open(*connection);
        // Fetches what the twin has written so far, without waiting for the other end's Flush.
        if (line.Twin) Transmit(*line.Twin);
        HandleInbox(*connection);
        // Comes after HandleInbox, so that the last messages of an end that is gone are still
        // handled.
        if (!line.Twin) connection->Close("the other side has stopped");
    }
    Sweep();
}

void Endpoint::Take(const Packet& packet) {
    if (packet.What == Packet::Kind::Opened) return Linked(packet.Link, std::string(packet.Data.begin(), packet.Data.end()));
    const auto found = connections_.find(packet.Link);
    // Packets can arrive for a connection that was closed or swept a moment ago; they are dropped
    // without a word.
    if (found == connections_.end() || found->second->IsLocal() || !found->second->IsOpen()) return;
    const std::shared_ptr<NetworkConnection> connection = found->second;
    net::Line& line = *connection->line_;
    const LogCausedBy sender(connection->Address());
    if (packet.What == Packet::Kind::Closed) {
        const bool isRefused = !packet.Data.empty();
        return connection->Close(isRefused ? "the server takes no more connections, or none from this address"
                                           : "the connection was lost");
    }
    // Bytes are paid for before they are decrypted, so senseless data costs its sender as much as
    // real messages. The line's own allowance comes first, then the share of its address.
    if (line.Allowed && !line.Allowed->Bytes.Spend(static_cast<double>(packet.Data.size()))) {
        return Refuse(*connection,
                      fmt::format("it sends more than {} KB a second", line.Allowed->Limits.BytesPerSecond / 1000));
    }
    if (line.Share && !line.Share->Bytes.Spend(static_cast<double>(packet.Data.size())))
        return Refuse(*connection, "its address sends too much");
    if (!line.Encryption) return;
    if (packet.What == Packet::Kind::Stream) return TakeStream(*connection, packet.Data);
    // A datagram may overtake the end of the handshake, and anybody on the way can make one up.
    if (!line.HasOpened) return;
    const std::optional<Bytes> plain = line.Encryption->Unseal(packet.Data);
    // A datagram holds whole messages, as no later packet continues it. One that does not unseal
    // is ignored; one that unseals but leaves a rest ends the connection. A handler that closes
    // the connection midway leaves a rest as well, but then Refuse logs nothing.
    if (plain && HandleAll(*connection, *plain) < plain->size()) Refuse(*connection, "a message ends too early");
}

void Endpoint::TakeStream(NetworkConnection& connection, ByteView data) {
    net::Line& line = *connection.line_;
    if (!line.Encryption->Read(data, line.Inbox)) return Refuse(connection, "its encryption is broken");
    // Before HandleInbox, because the same bytes may carry the end of the handshake and the first
    // messages after it.
    if (!line.HasOpened && line.Encryption->IsEstablished()) Secured(connection);
    HandleInbox(connection);
}

void Endpoint::HandleInbox(NetworkConnection& connection) {
    // Moved out first: HandleAll works on a view of these bytes, and a handler that makes the twin
    // transmit would append to the inbox and could move them. An incomplete message at the end
    // goes back to wait for its remainder.
    Bytes inbox = std::exchange(connection.line_->Inbox, {});
    inbox.erase(inbox.begin(), inbox.begin() + static_cast<std::ptrdiff_t>(HandleAll(connection, inbox)));
    if (!inbox.empty()) connection.line_->Inbox = std::move(inbox);
}

// Gives the number of bytes that made whole messages.
size_t Endpoint::HandleAll(NetworkConnection& connection, ByteView framed) {
    const std::optional<net::Line::Allowance>& allowed = connection.line_->Allowed;  // a handler may change it
    // Put back at the end, so that nested handling leaves the outer message with its own sender.
    NetworkConnection* const outer = std::exchange(sender_, &connection);
    ByteView rest = framed;
    try {
        while (connection.IsOpen() && HasLength(rest)) {
            NetReader in(rest);
            const uint64_t length = in.ReadVarint();
            if (length > (allowed ? static_cast<size_t>(allowed->Limits.LongestMessage) : LongestFromServer))
                throw BadMessage("a message is too long");
            // `rest` still begins at the length, so that is read again when more has come. Of 12
            // bytes with a message of 1 + 4 and the start of one of 1 + 9, this gives 5 handled,
            // and 7 stay.
            if (length > in.Remaining()) break;
            const ByteView message = in.ReadBytes(length);
            // Moves on before the handler runs, so a message whose handler throws counts as used.
            rest = rest.last(in.Remaining());
            HandleOne(connection, message);
        }
    } catch (const BadMessage& fault) {
        // BadMessage is a std::exception too, so its catch has to stand first. It blames the
        // sender; the other one logs an error.
        Refuse(connection, fault.what());
    } catch (const std::exception& error) {
        Log::Error("A message on connection {} ({}) failed: {}", connection.Id(), connection.Address(), error.what());
        connection.Close("a message could not be handled");
    }
    sender_ = outer;
    return framed.size() - rest.size();
}

void Endpoint::HandleOne(NetworkConnection& connection, ByteView message) {
    net::Line& line = *connection.line_;
    // A whole message counts as a sign of life here; bare packets show in the transport's
    // LastHeard.
    line.Silence = 0;
    if (line.Allowed && !line.Allowed->Messages.Spend(1)) {
        throw BadMessage(fmt::format("it sends more than {} messages a second", line.Allowed->Limits.MessagesPerSecond));
    }
    if (line.Share && !line.Share->Messages.Spend(1)) throw BadMessage("its address sends too many messages");
    NetReader in(message, source_);
    const auto id = in.Read<uint16_t>();
    const auto found = handlers_.find(id);
    // A share of its own, so that the handler survives being replaced while it runs.
    const std::shared_ptr<const Handler> handler = found == handlers_.end() ? nullptr : found->second;
    if (!handler || (handler->Owner && !*handler->Owner)) throw BadMessage(fmt::format("message {:04X} has no handler", id));
    if (handler->NeedsAdmission && !connection.IsAdmitted())
        throw BadMessage(fmt::format("it sends {} before it is admitted", handler->Name));
    handler->Run(connection, in);
}

// Sending

void Endpoint::Flush() {
    for (const auto& [id, connection] : connections_) Transmit(*connection);
    if (transport_) transport_->Flush();
}

void Endpoint::Transmit(NetworkConnection& connection) {
    net::Line& line = *connection.line_;
    // Taken in any case: with neither a twin nor encryption these messages are dropped.
    const Bytes messages = line.Outbox.Take();
    if (line.Twin) line.Twin->line_->Inbox.insert(line.Twin->line_->Inbox.end(), messages.begin(), messages.end());
    // Thousands of idle connections pass here in every frame.
    const bool isIdle = messages.empty() && line.Datagrams.empty() && line.HasOpened;
    // A line that has not opened is never idle, since its encryption may have handshake bytes to
    // send although nobody wrote a message.
    if (!line.Encryption || isIdle) return;

    if (!messages.empty()) line.Encryption->Write(messages);
    const Bytes stream = line.Encryption->TakeOutput();
    // The stream may be cut anywhere, even within a message, because the receiver joins it again
    // in its inbox. Two and a half times MostBytes makes three packets.
    for (ByteView rest = stream; !rest.empty();) {
        const ByteView part = rest.first(std::min(rest.size(), Packet::MostBytes));
        transport_->Send({Packet::Kind::Stream, connection.Id(), Bytes(part.begin(), part.end())});
        rest = rest.subspan(part.size());
    }
    for (const NetWriter& datagram : line.Datagrams)
        transport_->Send({Packet::Kind::Datagram, connection.Id(), line.Encryption->Seal(datagram.View())});
    line.Datagrams.clear();
}

// Closing

void Endpoint::Hangup(NetworkConnection& connection) {
    // The last messages go ahead of Closed, or the other side would drop them.
    Transmit(connection);
    if (!connection.IsLocal()) transport_->Send({Packet::Kind::Closed, connection.Id(), {}});
}

void Endpoint::Sweep() {
    // Collected first, since erasing would upset the loop over the map. The shares held here keep
    // the connections alive for the listeners, who are called last, when connections_ no longer
    // has them and may be changed.
    std::vector<std::shared_ptr<NetworkConnection>> closed;
    for (const auto& [id, connection] : connections_) {
        if (!connection->IsOpen()) closed.push_back(connection);
    }
    for (const auto& connection : closed) {
        Hangup(*connection);
        connections_.erase(connection->Id());
    }
    for (const auto& connection : closed) {
        const LogCausedBy sender(connection->Address());
        RunGuarded("A listener to a closed connection", [&] { Ended(*connection); });
    }
}

void Endpoint::Stop() {
    ++stops_;
    const auto closed = std::exchange(connections_, {});
    for (const auto& [id, connection] : closed) {
        // An endpoint that reads from a server is the client's, so it names itself as the one that
        // stopped.
        connection->Close(source_ == NetReader::Source::Server ? "the client has stopped" : "the server has stopped");
        Hangup(*connection);
    }
    // Before the listeners run: one of them may start the endpoint again, and its new transport
    // must not be the one dropped here.
    transport_.reset();
    for (const auto& entry : closed) RunGuarded("A listener to a closed connection", [&] { Ended(*entry.second); });
}

}  // namespace engine
