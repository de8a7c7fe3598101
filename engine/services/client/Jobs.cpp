/*
 * Runs service calls as a list of jobs that is advanced by one step at each frame. StartJob adds a
 * job with a copy of the fault set for its kind and sends it at once if nothing holds it back.
 * Step then takes it through delay, sending, a possible renewal of its token and its ending, and
 * Advance hands the ending to the job's listener. ProfileDatabase::WaitForWrites drives the same
 * walk itself, for database jobs alone.
 */
#include "engine/services/client/Jobs.h"

#include "engine/base/FramePoints.h"
#include "engine/base/Guarded.h"
#include "engine/base/Json.h"
#include "engine/base/Peer.h"
#include "engine/hosting/Secrets.h"
#include "engine/hosting/Servers.h"
#include "engine/hosting/Url.h"

#include <chrono>
#include <list>
#include <map>
#include <thread>

namespace engine {

namespace {

// A job whose token has run out gets a new one and is sent once more.
enum class Attempt { First, Renewal, Second };

struct OpenJob {
    ServiceJob Job;
    // The job's own copy: its delay counts down here, and a later SetFault does not change it.
    ServiceFault Fault;
    Attempt Now = Attempt::First;
    // Empty until the job is sent, which is how Step tells a waiting job from one on its way.
    std::optional<HttpCall> Call;
};

struct Ending {
    TaskState State;
    HttpResponse Response;
};

struct Client {
    ServicesSettings Settings;
    std::string Url;
    std::map<ServiceCall, ServiceFault> Faults;
    std::list<OpenJob> Jobs;  // in the order made
};
PerPeer<Client> client;

bool UsesTheDatabase(const OpenJob& open) { return open.Job.Kind == ServiceCall::Read || open.Job.Kind == ServiceCall::Write; }

// Requests on two connections could overtake each other, so a location has one on its way at a time.
bool IsDue(const OpenJob& open) {
    // The oldest open job with the same path goes first. A read made after a write to its location
    // waits until that write has left the list, renewal included, while other locations go on.
    // `open` must be in the list itself, or there might be nothing to find.
    const auto first = std::ranges::find(client->Jobs, open.Job.Path, [](const OpenJob& one) { return one.Job.Path; });
    return open.Fault.DelayFrames <= 0 && (!UsesTheDatabase(open) || &*first == &open);
}

bool MayBeSent(const OpenJob& open) { return open.Fault.Outcome == TaskState::Completed && open.Job.Refusal.empty(); }

HttpCall Send(const ServiceJob& job) {
    // The token is read from the session at each sending, so a second attempt carries the renewed
    // one.
    return HttpCall({.Method = job.Method,
                     .Url = HostedServices::Url() + job.Path,
                     .Body = job.Body,
                     .Token = job.As ? job.As->Token : ""});
}

// The server says why it refuses in one short sentence. A page of some other server is left out.
Ending EndingOf(HttpResponse response) {
    if (!response.Failed()) return {TaskState::Completed, std::move(response)};
    if (!response.Body.empty() && response.Body.size() < 100) response.Error += ": " + response.Body;
    return {TaskState::Failed, std::move(response)};
}

// Gives an ending, or nothing if another request went out instead. A 401 leads to one renewal and
// one repetition; a second 401 falls through to the last branch, so the job cannot go round in
// circles. If the renewal fails, its error becomes the job's.
std::optional<Ending> TakeAnswer(OpenJob& open, const HttpResponse response) {
    if (open.Now == Attempt::First && open.Job.As && response.Status == 401) {
        open.Now = Attempt::Renewal;
        open.Call = Send(JobWithKey(open.Job.Kind, "/auth/renew", open.Job.As->User));
    } else if (open.Now == Attempt::Renewal && !response.Failed()) {
        // Jobs of the same user share this session, so those not yet sent carry the new token too.
        open.Job.As->Token = Json::Parse(response.Body).value_or(Json())["token"].AsText().value_or("");
        open.Now = Attempt::Second;
        open.Call = Send(open.Job);
    } else {
        return EndingOf(response);
    }
    return std::nullopt;
}

std::optional<Ending> Step(OpenJob& open) {
    if (open.Call) return open.Call->IsDone() ? TakeAnswer(open, open.Call->Response()) : std::nullopt;
    // Counted before the check, so a delay of 2 sends at the second step: 2 becomes 1 and waits, 1
    // becomes 0 and goes.
    if (open.Fault.DelayFrames > 0) --open.Fault.DelayFrames;
    if (!IsDue(open)) return std::nullopt;
    if (open.Fault.Outcome == TaskState::Cancelled) return Ending{TaskState::Cancelled};
    if (!MayBeSent(open))
        return Ending{TaskState::Failed, {.Error = open.Job.Refusal.empty() ? open.Fault.Error : open.Job.Refusal}};
    open.Call = Send(open.Job);
    return std::nullopt;
}

// Listeners are told after the walk, since they may start jobs or wait for them.
void Advance(bool (*isMeant)(const OpenJob&)) {
    std::vector<std::pair<ServiceJob, Ending>> ended;
    std::list<OpenJob>& jobs = client->Jobs;
    for (auto open = jobs.begin(); open != jobs.end();) {
        const std::optional<Ending> ending = isMeant(*open) ? Step(*open) : std::nullopt;
        // The job is moved out before its place in the list is erased, because its listener is
        // called later.
        if (ending) ended.emplace_back(std::move(open->Job), *ending);
        open = ending ? jobs.erase(open) : std::next(open);
    }
    for (const auto& one : ended)
        RunGuarded("A listener to a service", [&] { one.first.End(one.second.State, one.second.Response); });
}

void AdvanceServiceJobs() {
    Advance([](const OpenJob&) { return true; });
}
AT_FRAME_POINT(Begin, 21, AdvanceServiceJobs);

ptrdiff_t CountOfOpenWrites() {
    return std::ranges::count(client->Jobs, ServiceCall::Write, [](const OpenJob& open) { return open.Job.Kind; });
}

}  // namespace

// Does not call End itself, even for a refused job. That happens in a later Advance, when the
// caller already holds its task.
void StartJob(ServiceJob job) {
    const ServicesSettings& settings = client->Settings;
    if (!settings.AllowsPlainHttp && !IsSafeForSecrets(settings.Url))
        job.Refusal = fmt::format("{} is neither on this machine nor reached by https", settings.Url);
    const auto fault = client->Faults.find(job.Kind);
    // The job has to be in the list before IsDue looks for the first one with its path.
    OpenJob& open = client->Jobs.emplace_back(std::move(job), fault == client->Faults.end() ? ServiceFault() : fault->second);
    if (IsDue(open) && MayBeSent(open)) open.Call = Send(open.Job);
}

ServiceJob JobWithKey(ServiceCall kind, std::string path, const std::string& user) {
    const std::optional<std::string> key = Secrets::KeyFile("keys/games");
    if (!key) return {.Kind = kind, .Path = std::move(path), .Refusal = "This machine's key cannot be kept"};
    // Each host gets a key of its own, and so cannot pose as this machine elsewhere.
    const Url url = Url::Parse(client->Settings.Url).value_or(Url());
    // The key itself is not sent, only a hash of host and key. For an address on this machine the
    // host is left out, so all of those give the same key. Another way of composing it would make
    // a different key for the same machine.
    Json body = Json::Object({{"key", Secrets::ToHex(Secrets::Sha256((url.IsOnThisMachine() ? "" : url.Host) + *key))}});
    if (!user.empty()) body.Set("user", user);
    return {.Kind = kind, .Path = std::move(path), .Body = body.Write()};
}

// Paths begin with a slash, so the address must not end with one.
void HostedServices::Configure(ServicesSettings settings) {
    while (settings.Url.ends_with('/')) settings.Url.pop_back();
    client->Settings = std::move(settings);
}

bool HostedServices::AllowsPlainHttp() { return client->Settings.AllowsPlainHttp; }

// The reference is to a member that the next call assigns again.
const std::string& HostedServices::Url() { return client->Url = LocalServers::Ensure("services", client->Settings.Url); }

void HostedServices::SetFault(ServiceCall call, std::optional<ServiceFault> fault) {
    client->Faults[call] = fault.value_or(ServiceFault());
}

// No frames run here, so a delay counts a frame for every turn of the loop.
bool ProfileDatabase::WaitForWrites(double seconds) {
    using Time = std::chrono::steady_clock;
    const auto until = Time::now() + std::chrono::duration<double>(seconds);
    while (CountOfOpenWrites() > 0 && Time::now() < until) {
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        for (OpenJob& open : client->Jobs) {
            if (open.Call) open.Call->Wait(0);
        }
        // Reads advance too, since a write may be waiting behind a read of its location. Other
        // jobs stay where they are, and their listeners are not called from here.
        Advance(UsesTheDatabase);
    }
    const ptrdiff_t open = CountOfOpenWrites();
    if (open > 0) Log::Warning("The profile database has not answered {} write(s) in {} s", open, seconds);
    // True means that no write is open any more, not that each one succeeded.
    return open == 0;
}

}  // namespace engine
