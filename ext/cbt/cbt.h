// VLCBT: what courses need. Scrambled texts and files of them, searches in lists, parts of paths; and pop-up notes,
// which VLWIN has too. Any text may be null; texts come back as results (util/resultblocks.h).
#pragma once

#include "ext/shared/pointtexts.h"
#include "ext/shared/poptext.h"
#include "ext/shared/printing.h"
#include "ext/shared/waiting.h"

// Files hold this word.
enum class ScrambleMode : uint32_t {
    Wrapping = 0x3000A01,  // letter case of the key doesn't matter; what functions without "EX" use
    Reduced = 0x4000001,   // the same, and next to never a byte 0
    ReducedWithCase = 0x7000001,
};

#pragma GCC visibility push(default)

// Scrambling keeps a learner from reading answers by chance; it is no cipher. Codes: -10 a text that can't be
// scrambled, -50 no such mode. Without a key only letters and characters above "z" can be.
OSSTRING32 Encrypt(const char* text, const char* key);
OSSTRING32 EncryptEX(const char* text, const char* key, ScrambleMode mode);
OSSTRING32 Decrypt(const char* text, const char* key);
OSSTRING32 DecryptEX(const char* text, const char* key, ScrambleMode mode);
// A keyed password is one that a book may hold: it writes records, and only the password itself reads them.
OSSTRING32 MakeKeyedPassword(const char* password);
OSSTRING32 MakeKeyedPasswordEX(const char* password, ScrambleMode mode);
OSSTRING32 KeyedPasswordEncrypt(const char* text, const char* keyedPassword);
OSSTRING32 KeyedPasswordEncryptEX(const char* text, const char* keyedPassword, ScrambleMode mode);

// Files of scrambled records. 1 done; 0 the file can't be read or grow; -1 it can't be made; -30 no such mode;
// -40 the wrong password.
int CreateEncryptedFile(const char* file, const char* keyedPassword);
int CreateEncryptedFileEX(const char* file, const char* keyedPassword, ScrambleMode mode);
int WriteEncryptedFile(const char* file, const char* text, const char* keyedPassword);
// From 1. An empty text when there is no such record or file.
OSSTRING32 ReadEncryptedFile(const char* file, uint16_t record, const char* password);
int VlkDecryptFile(const char* file, const char* plainFile, const char* password);

// The first item or line that is, or holds, the text, without regard to case: from 1, or 0.
int ItemOffset(const char* item, const char* list);
int ItemContains(const char* text, const char* list);
int TextlineOffset(const char* line, const char* lines);
int TextlineContains(const char* text, const char* lines);

OSSTRING32 ShortFileName(const char* path);
OSSTRING32 PathOfFile(const char* path);
// "C:\...\Books\a.vlk"
OSSTRING32 EllipsizeFileName(const char* path, int longest);

#pragma GCC visibility pop
