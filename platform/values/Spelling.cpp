/*
 * Finds the choice nearest to a misspelt word by counting the letters to insert, drop or replace,
 * with ASCII case ignored. didYouMean() lowers its limit to each better match, so of equally near
 * choices the first one stays.
 */
#include "platform/values/Spelling.h"

#include <algorithm>
#include <numeric>
#include <utility>

#include "platform/values/Text.h"

namespace {

std::size_t editsBetween(std::string_view from, std::string_view to) {
    // One row of the edit table: edits[n] is the cost of turning the letters read so far into the
    // first n letters of the target.
    std::vector<std::size_t> edits(to.size() + 1);
    std::iota(edits.begin(), edits.end(), 0);
    for (const char letter : from) {
        std::size_t diagonal = edits[0]++;
        for (std::size_t place = 1; place < edits.size(); ++place) {
            const std::size_t replaced = diagonal + (letter != to[place - 1]);
            diagonal = std::exchange(edits[place], std::min({replaced, edits[place] + 1, edits[place - 1] + 1}));
        }
    }
    return edits.back();
}

}  // namespace

std::optional<std::string> didYouMean(std::string_view word, const std::vector<std::string>& choices) {
    std::optional<std::string> best;
    // Swapped letters cost 2, so "lsit" still finds "list", while "cta" with its limit of 1 does
    // not find "cat".
    std::size_t editsMax = word.size() < 4 ? 1 : 2;
    for (const std::string& choice : choices) {
        const std::size_t edits = editsBetween(lowerAscii(word), lowerAscii(choice));
        if (edits > editsMax || (best && edits == editsMax)) continue;
        best = choice;
        editsMax = edits;
    }
    return best;
}
