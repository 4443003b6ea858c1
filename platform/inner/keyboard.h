// Keys, for the files of the window area.
#pragma once

#include "platform/inner/thread.h"

namespace platform {

constexpr uint8_t keyDown = 0x80, keyToggled = 1;

uint32_t scanOf(uint32_t key);  // 0x100 more for the extended ones
uint32_t keyOfScan(uint32_t scan);
// For menus and dialogs, which try the typed letter first: under a layout of another script "&File" is still found by
// the key that has the F. 0: the letter is no other.
char letterOfKey(WPARAM typed, LPARAM details);
uint32_t keyWithoutSide(uint32_t key);  // left or right Shift: Shift

// As it is now, for every thread: after the newest input.
bool keyIsDown(uint32_t key);
void keyChanged(uint32_t key, bool down);
void keyToggledIs(uint32_t key, bool on);

// As it was when the message in hand came: after the input that has left the queue.
void takeKeyChange(Queue& queue, uint32_t key, bool down);

// What the usual layout gives for a key.
std::string charactersOf(const uint8_t (&keys)[256], uint32_t key);

}
