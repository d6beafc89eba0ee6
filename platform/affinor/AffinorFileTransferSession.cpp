#include "platform/affinor/AffinorFileTransferSession.h"

#include "platform/affinor/AffinorLinkClient.h"
#include "platform/log/Log.h"
#include "platform/queues/Program.h"
#include "platform/values/RecordFields.h"
#include "platform/values/RegularFile.h"
#include "platform/values/Text.h"

namespace {

constexpr std::size_t filenameSizeMax = 200;

struct FilePiece {
    std::string name;
    std::uint64_t size = 0, offset = 0;  // of the whole file, and of this piece in it
    Bytes data;

    static void fields(auto& piece, auto field) {
        field("name", piece.name);
        field("size", piece.size);
        field("offset", piece.offset);
        field("data", piece.data);
    }
};

bool isPlainFilename(std::string_view name) {
    return !name.empty() && name.size() <= filenameSizeMax && name != "." && name != ".." &&
           name.find('/') == name.npos && isUtf8(name) && withoutControlCharacters(name) == name;
}

}  // namespace

std::string AffinorFileTransferItem::description() const {
    return itemURL.empty() ? formatText("%s, %d bytes", filename, content.size()) : itemURL.native();
}

std::string AffinorFileTransferProgress::description() const {
    return formatText("%d files, %d bytes", transferredFileCount, transferredByteCount);
}

std::string AffinorFileTransferSession::description() const {
    return formatText("AffinorFileTransferSession to %s: %@ sent", targetID, sent_);
}

void AffinorFileTransferSession::activate() {
    if (stage_ != Stage::idle) return;
    stage_ = Stage::running;
    report(AffinorFileTransferProgress::started);
    advanceLater();
}

void AffinorFileTransferSession::addItem(AffinorFileTransferItem item) {
    if (finished_ || stage_ == Stage::over) return;
    waiting_.push_back(std::move(item));
    advanceLater();
}

void AffinorFileTransferSession::finish() {
    finished_ = true;
    advanceLater();
}

void AffinorFileTransferSession::invalidate() {
    stage_ = Stage::over;
    waiting_.clear();
    sending_.reset();
    arriving_.reset();
    lifetime_.reset();
}

void AffinorFileTransferSession::channelEnded(const Error& error) {
    channelError_ = error;
    if (isRunning() && !queue_->program.ended()) advanceLater();
}

void AffinorFileTransferSession::advanceLater() {
    queue_->async(lifetime_.guard([this] { advance(); }));
}

void AffinorFileTransferSession::advance() {
    if (!isRunning()) return;
    if (finished_ && !sending_ && waiting_.empty()) return complete({});
    if (channelError_) return complete(Error(channelError_));
    if (sending_ || waiting_.empty()) return;
    sending_ = std::move(waiting_.front());
    waiting_.pop_front();
    if (!sending_->itemURL.empty()) {
        Result<Bytes> content = readRegularFile(sending_->itemURL, itemSizeMax);
        if (!content) return complete(content.error());
        sending_->filename = sending_->itemURL.filename();
        sending_->content = *std::move(content);
    }
    sendPiece(0);
}

void AffinorFileTransferSession::sendPiece(std::size_t offset) {
    const Bytes& content = sending_->content;
    const std::size_t end = std::min(offset + pieceSize, content.size());
    const FilePiece piece{
        sending_->filename, content.size(), offset, {content.begin() + offset, content.begin() + end}};
    channel_(recordFields::encode(piece), lifetime_.guard([this, end](const Error& error) {
        if (error) return complete(error);
        if (end < sending_->content.size()) return sendPiece(end);
        ++sent_.transferredFileCount;
        sent_.transferredByteCount += end;
        sending_.reset();
        report(AffinorFileTransferProgress::itemSent);
        advanceLater();
    }));
}

void AffinorFileTransferSession::receive(const Dictionary& fields, const Completion& taken) {
    if (!isRunning() || !receivedItemHandler) return taken(statusError(AffinorStatusNoHandler));
    const auto piece = recordFields::decode<FilePiece>(fields);
    if (piece.offset == 0) arriving_ = {.filename = piece.name};
    if (piece.size > itemSizeMax || received_.transferredByteCount + piece.size > totalSizeMax ||
        received_.transferredFileCount == fileCountMax)
        return taken(statusError(AffinorStatusTooLarge));
    if (!arriving_ || piece.name != arriving_->filename || !isPlainFilename(piece.name) ||
        piece.offset != arriving_->content.size() || piece.offset + piece.data.size() > piece.size)
        return taken(posixError(posix::badMessage));

    append(arriving_->content, piece.data);
    if (arriving_->content.size() < piece.size) return taken({});
    ++received_.transferredFileCount;
    received_.transferredByteCount += piece.size;
    arriving_->completionHandler = taken;
    queue_->async(lifetime_.guard([this, item = *std::exchange(arriving_, {})]() mutable {
        const auto handler = receivedItemHandler;
        handler(std::move(item));
    }));
}

void AffinorFileTransferSession::report(AffinorFileTransferProgress::Type type) {
    sent_.type = type;
    queue_->async(lifetime_.guard([this, progress = sent_] {
        if (const auto handler = progressHandler) handler(progress);
    }));
}

void AffinorFileTransferSession::complete(const Error& error) {
    invalidate();
    if (const Completion done = std::exchange(completionHandler, nullptr)) done(error);
}
