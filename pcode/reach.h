// How far what a script asks for goes beyond books and what they show. Each built-in routine and each command of the
// system has a word for it in its table, so that a new one can't forget the question.
//
//                  in secure mode    for a book from afar
//     Inside       open              open
//     OnShow       open              open on pages that came from a URL
//     OnMain       open              open while such a book is in the main window
//     Computes     refused           open
//     Asks         refused           open, until he has closed several in a row
//     BringsIn     in its folder     refused
//     ByUser       refused           refused
//     Outside      refused           refused
//     Library      refused           refused
#pragma once

#include <cstdint>

namespace pcode {

enum class Reach : uint8_t {
    Inside,    // values, objects, windows, sound, paper
    OnShow,    // what the viewer shows is changed, whatever book that is: nothing is named
    OnMain,    // the same of the main window, in whatever viewer the script runs
    Computes,  // in a library of the system, which touches nothing
    Asks,      // the user chooses the file, program, colour or font in a dialog, or must click away a note or a menu
    BringsIn,  // what the user has elsewhere is read or shown: a file that the script names
    ByUser,    // the same when he himself wants it: he pastes, or chooses in a menu
    Outside,   // files, programs, other processes
    Library,   // the same, settings and memory, by a function of a library
};

}
