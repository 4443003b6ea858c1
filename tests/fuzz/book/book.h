// The parts of the target "book" (../book.cpp).
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <span>
#include <string>

namespace fuzz {

// seeds.cpp

// Ends the process when the statements fail.
void run(const std::string& statements);
// Small books that have every class and every type of resource between them, made by the reader in its current folder
// from copies of "empty.vlk". Each is on show when `made` hears its name.
void makeSeeds(const std::filesystem::path& folder, const std::function<void(const std::string& name)>& made);

// damage.cpp

// Changes a few fields of a book's records. Its length stays.
void damageBook(std::span<uint8_t> book, unsigned seed);

}
