/*
 * Keeps letters in the `deferred` table, encoded, until remove() takes them out by the rowID that
 * all() gave.
 */
#include "platform/chatter/store/DeferredLetters.h"

#include "platform/chatter/store/StoreFile.h"
#include "platform/values/Binary.h"

// Equal means the same sender and the same encoded bytes. A repeated letter selects no row to
// insert, and the call still succeeds.
Result<void> DeferredLetters::add(const std::string& sender, const Dictionary& letter) {
    return file_.write([&] {
        return file_.run(
            "INSERT INTO deferred (sender, letter) SELECT ?1, ?2 "
            "WHERE NOT EXISTS (SELECT 1 FROM deferred WHERE sender = ?1 AND letter = ?2)",
            {sender, binary::encode(letter)});
    });
}

Result<std::vector<DeferredLetters::Deferred>> DeferredLetters::all() {
    std::vector<Deferred> found;
    TRY(file_.eachRow("SELECT rowID, sender, letter FROM deferred ORDER BY rowID", {}, [&](const sql::Statement& row) {
        // A letter that can't be decoded becomes an empty dictionary, so its row is still listed
        // and can be removed.
        const Value letter = binary::decode(row.bytes(2)).value_or(Value());
        found.push_back({row.integer(0), row.text(1), letter.to<Dictionary>().value_or(Dictionary())});
    }));
    return found;
}

Result<void> DeferredLetters::remove(const Deferred& followed) {
    return file_.write([&] { return file_.run("DELETE FROM deferred WHERE rowID = ?", {followed.rowID}); });
}
