// How far what a script asks for goes beyond books and what they show. Each built-in routine and each command of the
// system has a word for it in its table, so that a new one can't forget the question. In a guest's reader, where no
// script is trusted, some are refused; what the user himself has chosen is told from what a script wants.
//
//                  for a guest
//     Inside       open
//     Asks         open, until the user wants no more of them
//     BringsIn     refused to scripts, unless its home is a folder
//     ByUser       refused to scripts
//     Outside      refused
//     Library      refused
#pragma once

#include <cstdint>

namespace pcode {

enum class Reach : uint8_t {
    Inside,    // values, objects, windows, sound, paper
    Asks,      // the user chooses the file, program, colour or font in a dialog, or must click away a note or a menu
    BringsIn,  // a file that the script names is read or shown
    ByUser,    // the same when he himself wants it: he pastes, or chooses in a menu
    Outside,   // files, programs, other processes
    Library,   // the same, settings and memory, by a function of a library
};

}
