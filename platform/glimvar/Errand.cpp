/*
 * Carries out one step of an engine's work for a person: asks the album service for a page of
 * changes, sends a deed once its files are uploaded, or fetches a file and puts it where it
 * belongs. Control runs from poll, perform or download through callbacks to finish, which posts
 * the answer to the completion. What a step has learned goes into the model first, and a failed
 * write turns the answer into tryAgain. ServiceLine holds a single open request, known by its
 * ticket, and answers in the service's place when it is silent or lost.
 */
#include "platform/glimvar/Errand.h"

#include <fcntl.h>

#include <algorithm>

#include "platform/crypto/Digest.h"
#include "platform/libraries/PhotoLibrary.h"
#include "platform/qdn/QDNServerBag.h"
#include "platform/settings/AccountFacts.h"
#include "platform/values/Text.h"

namespace glimvar {

using chunkvault::Receipt;
using chunkvault::Transfer;
using Outcome = ether::albums::Answer::Outcome;

namespace {

constexpr Duration answerTimeMax = 30s;

std::shared_ptr<Queue> mainQueue() { return Program::current().mainQueue; }
Date now() { return Device::current().engine.wallTime(); }

// The same each time, so that a download which is repeated after a crash finds its place taken and doubles nothing.
Uuid localIdentifierOf(const Model& model, const Download& download) {
    Uuid identifier;
    // The line breaks keep the parts apart: without them GUID A1 with index 2 and GUID A with
    // index 12 would give the same text.
    const Bytes digest = sha256(formatText("%s\n%s\n%d", model.personID, download.assetCollectionGUID, download.index));
    std::ranges::copy_n(digest.begin(), identifier.bytes.size(), identifier.bytes.begin());
    return identifier;
}

// Of the sender's name only a plain extension is kept.
std::string localNameOf(const Uuid& identifier, const MSAsset& asset) {
    const std::string extension = Path(asset.fileName).extension();
    // The extension includes its dot, so at most nine characters follow it. IMG.JPG gives .jpg; a
    // name that ends in a bare dot gives nothing, since isProperGUID refuses an empty text.
    const bool isPlain = extension.size() <= 10 && !extension.empty() && isProperGUID(extension.substr(1));
    return identifier.text() + (isPlain ? lowerAscii(extension) : "");
}

}  // namespace

ServiceLine::ServiceLine(Task cameBack)
    : silence_(mainQueue(), [this] { fail(posixError(posix::timedOut, "the album service does not answer")); }),
      service_(ether::ServiceID::albums, mainQueue(),
               {.connected =
                    [this, cameBack = std::move(cameBack)] {
                        // A request that is still open here was asked while the line was down. One
                        // that was open at a loss has been answered by fail and is not repeated.
                        if (answered_) service_.send(request_);
                        if (std::exchange(wasLost_, false)) cameBack();
                    },
                .received =
                    [this](const ether::Frame& frame) {
                        const auto answer = frame.as<ether::albums::Answer>();
                        if (answer && answer->ticket == request_.ticket) finish(*answer);
                    },
                .lost =
                    [this](const Error& error) {
                        wasLost_ = true;
                        fail(error);
                    }}) {}

Subscription ServiceLine::ask(ether::albums::Request request, Answered answered) {
    request.ticket = request_.ticket + 1;
    request_ = std::move(request);
    answered_ = std::move(answered);
    silence_.arm(answerTimeMax);
    service_.send(request_);
    return Subscription([this, ticket = request_.ticket] {
        // Giving up ticket 4 while ticket 5 is open must leave 5 alone, so an outdated
        // subscription does nothing.
        if (ticket != request_.ticket) return;
        answered_ = nullptr;
        silence_.cancel();
    });
}

void ServiceLine::finish(const ether::albums::Answer& answer) {
    silence_.cancel();
    // Emptied before the call, so that the callback runs at most once and may ask anew without its
    // new entry being wiped.
    if (const Answered answered = std::exchange(answered_, nullptr)) answered(answer);
}

void ServiceLine::fail(const Error& error) { finish({.outcome = Outcome::tryAgain, .error = error}); }

void Errand::ask(std::optional<Deed> deed, ServiceLine::Answered answered) {
    ether::albums::Request request{.realm = model.realm,
                                   .personID = model.personID,
                                   .needsPassword = Facts().get(facts::accountNeedsPassword),
                                   .deed = std::move(deed)};
    for (const auto& [key, usual] : usualConfiguration)
        if (const auto given = QDNServerBag::sharedInstance().objectForKey(key).to<double>())
            request.serverBag[key] = *given;
    if (!request.deed) request.position = model.position();
    question_ = line_.ask(std::move(request), std::move(answered));
}

void Errand::poll() {
    isPoll_ = true;
    ask({}, [this](const Answer& page) {
        finishAfter(page.outcome == Outcome::done ? model.apply(page) : Result<void>(), page);
    });
}

void Errand::perform(Activity activity) {
    serial_ = activity.serial;
    // The service gets a copy without this device's paths; the activity keeps them.
    Deed deed = activity.deed;
    std::vector<MSAsset>& assets = deed.object.assets;
    for (std::size_t index = 0; index < assets.size(); ++index) {
        // Files go up one at a time: upload stores the receipt and calls perform again. With two
        // new files perform runs three times, and the third run asks the service. A step that is
        // taken again starts at the first file without a receipt.
        if (assets[index].receipt.url.empty()) return upload(std::move(activity), index);
        assets[index].path.clear();
    }
    if (activity.refusedAt) {
        activity.notBefore = activity.refusedAt = std::nullopt;
        if (const Result<void> stored = model.update(activity); !stored) return finishAfter(stored);
    }
    ask(std::move(deed), [this, activity](const Answer& answer) { settle(activity, answer); });
}

void Errand::upload(Activity activity, std::size_t index) {
    auto uploaded = [this, activity, index](const Result<Receipt>& receipt) mutable {
        const Error& error = receipt.error();
        // These two are taken as final, so the activity is settled as refused without asking the
        // service.
        if (error.is(posix::domain, posix::fileTooLarge) || error.is(posix::domain, posix::notPermitted))
            return settle(activity, {.outcome = Outcome::refused, .error = error});
        if (chunkvault::isLackOfNetwork(error) || error.is(posix::domain, posix::busy)) return finishAfter(error);
        // What is left lies with this file, whose library may be on a volume that is away, or with the room for it.
        if (error) {
            // The wait is twice the time since the last refusal, within limits: 50,000 s would
            // give 100,000 s and is cut to one day. A first refusal, or a clock that was set back,
            // gives retrySecondsMin.
            const double last = activity.refusedAt ? now().secondsSince(*activity.refusedAt) : 0;
            return waitByItself(activity, error, std::clamp(2 * last, retrySecondsMin, Date::secondsPerDay),
                                {.outcome = Outcome::refused, .error = error});
        }
        activity.deed.object.assets[index].receipt = *receipt;
        if (const Result<void> stored = model.update(activity); !stored) return finishAfter(stored);
        perform(activity);
    };
    Result<Descriptor> file = openInPhotoLibrary(activity.deed.object.assets[index].path);
    if (!file) return uploaded(file.error());
    transfer_ = Transfer::upload(mainQueue(), *std::move(file), Transfer::Keep::thirtyDaysAfterFirstFetch, {uploaded});
}

void Errand::settle(Activity activity, const Answer& answer) {
    // From here on wasTakenBack says no, even if settling takes the activity out of the queue
    // before the completion has run.
    serial_ = 0;
    if (answer.outcome == Outcome::done || answer.outcome == Outcome::refused)
        return finishAfter(model.settle(activity, answer), answer);
    if (answer.outcome != Outcome::quotaExceeded) return finish(answer);
    waitByItself(std::move(activity), answer.error, answer.retrySeconds, answer);
}

void Errand::waitByItself(Activity activity, const Error& refusal, double seconds, const Answer& answer) {
    activity.refusal = refusal;
    activity.refusedAt = now();
    activity.notBefore = activity.refusedAt->plusSeconds(seconds);
    finishAfter(model.update(activity), answer);
}

void Errand::download(Download download) {
    isDownload_ = true;
    // Whatever an earlier life has left there goes first.
    const Path folder = folderOf(model.realm, model.personID) / "incoming";
    const Task clear = [folder] {
        std::error_code ignored;
        remove_all(folder, ignored);
    };
    clear();
    // Clears again when the errand goes, so that a half-fetched file does not outlive it. A
    // finished one has been moved or imported by place before the completion runs.
    incoming_ = Subscription(clear);
    const Path fetched = folder / localNameOf(localIdentifierOf(model, download), download.asset);
    (void)makeFolders(folder);
    Result<Descriptor> file = openFile(fetched, O_WRONLY | O_CREAT | O_EXCL);
    if (!file) return finishAfter(file.error());

    const auto ended = [this, download, fetched](const Result<Receipt>& receipt) {
        if (receipt) return place(download, fetched);
        const Error& error = receipt.error();
        // The limit is one byte below this file's size, so that the file itself is covered: 5,000
        // bytes sets aside what is larger than 4,999. The cast precedes the subtraction, so a size
        // of 0 gives -1.
        if (error.is(posix::domain, posix::noSpace) || error.is(posix::domain, posix::quotaExceeded))
            return finishAfter(model.setAsideLargerThan(static_cast<std::int64_t>(download.asset.receipt.size) - 1));
        if (chunkvault::isLackOfNetwork(error) || error.is(posix::domain, posix::busy)) return finishAfter(error);
        glimvarLog.error("A photo is not to be had: %{public}@", error);
        const bool isGone = error.is(posix::domain, posix::noSuchFile) || error.is(posix::domain, posix::badMessage);
        finishAfter(isGone ? model.downloaded(download, std::nullopt) : model.setAside(download));
    };
    transfer_ = Transfer::download(mainQueue(), download.asset.receipt, *std::move(file), {ended});
}

void Errand::place(const Download& download, const Path& fetched) {
    if (model.realm == Realm::albums) {
        const Path target = folderOf(model.realm, model.personID) / fetched.filename();
        if (rename(fetched.c_str(), target.c_str())) return finishAfter(errnoError(errno));
        // Synced before the model names the file, so that a crash cannot leave the model pointing
        // to a folder entry that was never written.
        const Result<void> synced = syncFolder(target.parent_path());
        return finishAfter(synced ? model.downloaded(download, target) : synced);
    }
    const auto library = Program::current().shared<PhotoLibrary>();
    const Uuid identifier = localIdentifierOf(model, download);
    auto imported = lifetime_.guard([this, download, library, identifier](const Error& error) {
        // The library decides, not the error: if an earlier run has imported the photo under this
        // identifier, it counts as downloaded even when this import fails.
        const auto asset = library->assetWithLocalIdentifier(identifier);
        finishAfter(asset ? model.downloaded(download, asset->file) : error ? error : posixError(posix::noSuchFile));
    });
    library->performChanges({{identifier, fetched}}, [imported, queue = mainQueue()](const Result<void>& result) {
        queue->async([imported, error = result.error()]() mutable { imported(error); });
    });
}

void Errand::finishAfter(const Result<void>& stored, const Answer& answer) {
    finish(stored ? answer : Answer{.outcome = Outcome::tryAgain, .error = stored.error()});
}

void Errand::finish(const Answer& answer) {
    // Posted rather than called, so that a step which fails at once still ends after its caller
    // has returned. The lambda holds its own copy of done_, since the completion may destroy the
    // errand.
    mainQueue()->async(lifetime_.guard([done = done_, answer] { done(answer); }));
}

}  // namespace glimvar
