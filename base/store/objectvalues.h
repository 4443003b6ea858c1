// Books, pages, backgrounds, objects and resources as script values, and the
// words that name them: Button id 3 of Page "front" of Book "C:\a.vlk".
//
// The store names them by counted references (kinds 26 to 28). Scripts hold these in
// slots of the heap (kinds 20 to 22), which keep a count of their own.
//
// Functions answer 1, or 0 with a script error in the packet. What a text leaves out
// is the packet's current book, background or page.
#pragma once

#include "base/model/resources.h"
#include "base/value/value.h"

namespace base {

enum class ObjectBy : uint16_t;
enum class PageBy : uint16_t;

// What the text of a reference says.
enum NameForm : uint16_t {
    NameByIds = 0,
    NameWithNames = 1,       // of those that have one
    NameWithLayer = 2,       // an object's page or background
    NameWithPageNumber = 4,  // with NameWithNames, for a page that has none
    NameWithBook = 8,        // also when it is the current one
    NameForUser = NameWithNames | NameWithLayer | NameWithPageNumber,
    NameUnique = NameWithLayer | NameWithBook,
};

#pragma GCC visibility push(default)

// New counted references of the store; noValue after a failure.

// Without a path: the book of the packet's instance.
int CDBValueNewBookRef(ENVPACKET* packet, VALUE* out, const char* path);
// The key is that of CdbCreatePageRef. For a background it finds one of its pages.
int CDBValueNewLayerRef(ENVPACKET* packet, VALUE* out, VALUE book, ObjectClass layerClass, PageBy by, ARG key);
// The container is a layer, a group or a field; for a viewer a book.
int CDBValueNewGraphicRef(ENVPACKET* packet, VALUE* out, VALUE container, ObjectClass objectClass, ObjectBy by,
                          ARG key);

int CDBValueBookFromString(ENVPACKET* packet, VALUE* out, const char* text);
int CDBValueLayerFromString(ENVPACKET* packet, VALUE* out, const char* text, uint16_t length);
int CDBValueLayerFromStrBook(ENVPACKET* packet, VALUE* out, const char* text, uint16_t length, VALUE defaultBook,
                             uint16_t instance);
int CDBValueGraphicFromString(ENVPACKET* packet, VALUE* out, const char* text, uint16_t length);
int CDBValueResourceFromString(ENVPACKET* packet, RESREF* out, const char* text, uint16_t length);

// New strings, which the functions above read again.

int CDBValueBookToString(ENVPACKET* packet, VALUE* out, VALUE book);
int CDBValueLayerToString(ENVPACKET* packet, VALUE* out, VALUE layer);
int CDBValueGraphicToString(ENVPACKET* packet, VALUE* out, VALUE object);
// Of any reference, slot or resource. The form consists of bits of NameForm.
int OBJECTname(ENVPACKET* packet, VALUE* out, VALUE object, uint16_t form);
// With its name when it has one; with its book when that is not this one.
int LAYERnameID(ENVPACKET* packet, VALUE* out, VALUE layer, VALUE book);

// Values for scripts, in the packet's frame. Books and containers may be references or slots.

int VALUEnewBOOK(ENVPACKET* packet, VALUE* out, const char* path);
// emptyValue after a failure.
int VALUEnewLAYER(ENVPACKET* packet, VALUE* out, VALUE book, ObjectClass layerClass, PageBy by, ARG key);
int VALUEnewLAYEREx(uint16_t instance, ENVPACKET* packet, VALUE* out, VALUE book, ObjectClass layerClass, PageBy by,
                    ARG key);
int VALUEnewGRAPHIC(ENVPACKET* packet, VALUE* out, VALUE container, ObjectClass objectClass, ObjectBy by, ARG key);
int VALUEnewRESOURCE(ENVPACKET* packet, VALUE* out, VALUE book, ResourceType type, ResourceBy by, ARG key);
// A slot for a reference, of which the caller keeps his count. Other values stay as they are.
int VALUEfromCDBvalue(ENVPACKET* packet, VALUE* out, VALUE reference);
// Puts the reference in the place of a slot, without a count. Answers the lower 8 bits of its class.
uint8_t VALUEobjRefToCdbValue(ENVPACKET* packet, VALUE* value);

// What a value of kind 25 names. Where the running script may not ask for the book that holds it, as it has got it by the
// cursor or a system variable: none, with a script error.
RESREF resourceOfValue(ENVPACKET* packet, VALUE resource);
// The reference of the book that holds it, without a count.
VALUE bookOfResource(const RESREF& resource);

#pragma GCC visibility pop

}
