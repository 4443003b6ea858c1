// Patterns: compiling one, and finding it in a text.

#include "base/text/search.h"

#include "base/text/inner/caret.h"
#include "base/text/inner/fieldsearch.h"
#include "platform/letters.h"
#include "platform/text.h"

#include <optional>
#include <span>

namespace base {
namespace {

// Turns a pattern with ^ escapes, ? and * into segments of elements, and looks for them in a text
// that may hold double-byte characters. CdbSearchInit compiles the pattern into the SEARCHCTX and
// has to run before searchField, which finds nothing as long as there are no elements. For each
// call searchField builds a Matcher, tries ascending starts and writes the bounds of the first
// match back to the context, both in bytes and in characters. CdbSearchEnd drops the compiled
// pattern.
std::string_view escaped(const char& letter)
{
    const char lower = AsciiLower(letter);
    // An ordinary letter comes back as a view of the pattern itself, which is why the parameter is
    // a reference. A view of a copy would dangle.
    return lower == 'p' ? "\r\n" : lower == 'n' ? "\n" : lower == 't' ? "\t" : std::string_view(&letter, 1);
}

CompiledPattern compile(std::string_view pattern)
{
    CompiledPattern compiled;
    bool beginsSegment = true, literal = false;
    const auto add = [&](std::string_view bytes, bool ofPair) {
        // A segment is opened only when an element arrives, so "a**b" gives two segments and a
        // star at the end gives no empty one.
        if (std::exchange(beginsSegment, false))
            compiled.segments.emplace_back();
        for (const char byte : bytes)
            compiled.segments.back().push_back({uint8_t(byte), literal, ofPair});
        compiled.elementCount += int(bytes.size());
        literal = false;
    };
    for (size_t at = 0; at < pattern.size(); at++) {
        const char& next = pattern[at];
        // Both bytes of a pair are taken together, so a second byte that looks like ^ or * isn't
        // read as a sign. A lead byte at the very end is treated as a single one.
        if (IsDBCSLeadByte(next) && at + 1 < pattern.size()) {
            add(pattern.substr(at++, 2), true);
        } else if (literal) {
            add(escaped(next), false);
        } else if (next == '^') {
            literal = true;
        } else if (next == '*') {
            beginsSegment = true;
            compiled.leadingStar |= at == 0;
            // Each star overwrites this, so only one that ends the pattern counts. An escaped star
            // doesn't come here.
            compiled.trailingStar = at + 1 == pattern.size();
        } else {
            compiled.hasQuery |= next == '?';
            add({&next, 1}, false);
        }
    }
    return compiled;
}

void fillLastPositions(CompiledPattern& compiled, bool matchCase)
{
    const ComparedLetters& letters = LettersOfTexts();
    int fromEnd = compiled.elementCount;
    for (const std::vector<PatternElement>& segment : compiled.segments) {
        for (const PatternElement& element : segment) {
            // Later elements overwrite earlier ones, leaving the smallest distance from the end.
            // In "abca" the letter a first gets 4 and ends with 1. Distances above 255 are capped.
            const auto distance = uint8_t(std::min(fromEnd--, UINT8_MAX));
            compiled.lastPosition[element.byte] = distance;
            for (size_t byte = 0; byte < 256 && !matchCase; byte++)
                if (letters.isSame(char(byte), char(element.byte)))
                    compiled.lastPosition[byte] = distance;
        }
    }
}

// Positions that it steps to are never inside a character.
class Matcher {
public:
    Matcher(const StoredText& text, const SEARCHCTX& search) : text_(text), search_(search) {}

    int limit() const { return limit_; }
    // The cap keeps a lead byte at the end of the text from leading past it.
    int next(int position) const { return std::min(position + 1 + IsDBCSLeadByte(all_[position]), length_); }
    bool beginsWord(int position) const
    {
        // A word also begins directly behind a double-byte character.
        return position == 0 || wwIsWordDelimiter(all_[position - 1]) || text_.isTrailByte(position - 1);
    }
    bool endsWord(int position) const { return position >= length_ || wwIsWordDelimiter(all_[position]); }

    // The end of the match that begins there. Each start must lie behind the last one.
    std::optional<int> matchAt(int start)
    {
        const CompiledPattern& pattern = search_.compiled;
        int position = start;
        for (size_t i = 0; i < pattern.segments.size(); i++) {
            const std::vector<PatternElement>& segment = pattern.segments[i];
            const int length = int(segment.size());
            // A trailing star may take in the rest of the word, so only without one must the last
            // segment end where the word does.
            const bool mustEndWord = search_.wholeWord && !pattern.trailingStar && &segment == &pattern.segments.back();
            const auto stands = [&] {
                return standsAt(segment, position) && (!mustEndWord || endsWord(position + length));
            };
            // A star never reaches into the next word. What an earlier start has looked through isn't looked through
            // again.
            Looked& looked = looked_[i];
            // The first segment has to stand exactly at the start, while later ones may slide
            // forward within the word.
            if (i == 0) {
                looked.found = stands();
            } else if (position > looked.upTo) {
                // For "a*c" in "aabb d" the c is sought from 1 to the blank at 4. The start at 1
                // then reuses that failure, as its position 2 isn't beyond 4. A success is reused
                // in the same way.
                while (!(looked.found = stands()) && !endsWord(position))
                    position++;
                looked.upTo = position;
            }
            if (!looked.found)
                return std::nullopt;
            // The first segment never sets upTo, which stays -1, so the start itself counts there.
            position = std::max(position, looked.upTo) + length;
        }
        return !search_.wholeWord || pattern.leadingStar || beginsWord(start) ? std::optional(position) : std::nullopt;
    }

    int charactersBefore(int end) const
    {
        int count = 0;
        for (int position = 0; position < end; position = next(position))
            count++;
        return count;
    }

private:
    bool standsAt(std::span<const PatternElement> segment, int start) const
    {
        // Each segment has to end within the limit, not merely begin there.
        if (start + std::ssize(segment) > limit_)
            return false;
        for (int i = 0; i < std::ssize(segment); i++)
            if (!accepts(segment[size_t(i)], start + i, i > 0 && segment[size_t(i - 1)].byte == '\r'))
                return false;
        return true;
    }

    bool accepts(const PatternElement& element, int position, bool followsReturn) const
    {
        const uint8_t byte = all_[position];
        // Bytes of a pair are compared exactly, since folding case byte by byte could turn one
        // character into another.
        if (element.ofPair)
            return byte == element.byte;
        // A single element, ? included, doesn't accept the first half of a double-byte character.
        if (IsDBCSLeadByte(byte))
            return false;
        if (element.byte == '?' && !element.literal)
            return !search_.wholeWord || !wwIsWordDelimiter(byte);
        // An escaped line feed doesn't match the second half of a return and line feed, unless the
        // pattern has the return before it. So ^n finds lone line feeds and ^p finds the pair.
        if (element.byte == '\n' && element.literal && !followsReturn && position > 0 && all_[position - 1] == '\r')
            return false;
        return byte == element.byte || (!search_.matchCase && letters_.isSame(char(byte), char(element.byte)));
    }

    struct Looked {
        int upTo = -1;
        bool found = false;
    };

    const StoredText& text_;
    const SEARCHCTX& search_;
    const ComparedLetters& letters_ = LettersOfTexts();
    // The members are initialised in the order of declaration and build on those above them, so
    // they can't be reordered freely.
    std::vector<Looked> looked_ = std::vector<Looked>(search_.compiled.segments.size());
    const std::string_view all_ = text_.text();
    const int length_ = int(all_.size());
    // A range of 0 means the whole text. With 3 elements and a range of 5 the limit is 8, so a
    // pattern without stars can begin at 5 at the latest.
    const int limit_ = search_.range ? std::min(length_, search_.compiled.elementCount + search_.range) : length_;
};

}

ARG searchField(const StoredText& text, SEARCHCTX& search, int from)
{
    Matcher matcher(text, search);
    int start = std::max({from, search.start, 0});
    // A start in the middle of a double-byte character moves on to the next one.
    start += text.isTrailByte(start);
    for (; search.compiled.elementCount > 0 && start < matcher.limit(); start = matcher.next(start)) {
        std::optional<int> end = matcher.matchAt(start);
        if (!end)
            continue;
        // Stars at the ends widen the match to the word. For "*ing*" in "a singing" the bare match
        // from 3 to 6 becomes 2 to 9.
        while (search.compiled.leadingStar && !matcher.beginsWord(start))
            start--;
        while (search.compiled.trailingStar && !matcher.endsWord(*end))
            ++*end;
        search.matchStart = start;
        search.matchEnd = *end;
        search.matchStartCharacters = matcher.charactersBefore(start);
        search.matchEndCharacters = matcher.charactersBefore(*end);
        // The answer counts from 1, so a match at offset 0 gives 1. The context keeps the offset
        // itself.
        return start + 1;
    }
    return noMatchInObject;
}

int CdbSearchInit(SEARCHCTX* search)
{
    search->compiled = compile(search->pattern);
    // The table needs the segments and their count, so it comes after compiling. It also depends
    // on matchCase, so a change of that or of the pattern needs a new call.
    fillLastPositions(search->compiled, search->matchCase);
    search->ready = true;
    return 1;
}

int CdbSearchEnd(SEARCHCTX* search)
{
    search->compiled = {};
    search->ready = false;
    return 0;
}

}
