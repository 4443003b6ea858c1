// For the engine's own files: the blocks of any text, checked against their sizes.
#pragma once

#include "base/model/stored.h"
#include "base/tables/objectclass.h"
#include "base/text/inner/storage.h"

namespace base {

constexpr int mostRuns = 5957;

// Both are allocated with a byte to spare.
constexpr uint32_t textBlockSize(int capacity) { return uint32_t(sizeof(TEXTDATA) + capacity + 1); }
constexpr uint32_t runBlockSize(int capacity) { return uint32_t(sizeof(TEXTRUNS) + capacity * sizeof(TextRun) + 1); }

// Empty where the block is null or has none.
Result<std::span<char>> charactersOf(const TEXTBLOCK* block);
Result<std::span<TextRun>> runsOf(const TEXTBLOCK* block);

RunFormat formatOf(const TextRun& run);
TextRun makeRun(int start, const RunFormat& format);
// Null when there is none at that offset.
HotwordRecord* hotwordAt(OP holder, uint16_t offset);

// A run of any font but the record's counts as a use of it.
void holdFont(FontId font);
void releaseFont(FontId font);

// Gives up what runs held that are in no array any more. Hotwords that the kept ones name stay.
void releaseRuns(OP holder, std::span<const TextRun> gone, std::span<const TextRun> kept);

}
