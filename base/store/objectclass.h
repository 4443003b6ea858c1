// The classes of records: the word in front of every record. Books and extensions hold the numbers, so they never
// change. Those above LastBuiltIn are given out by each book's class table.
#pragma once

#include <cstdint>

enum class ObjectClass : uint16_t {
    MemoryBlock = 0,
    Book = 1,
    PageList = 2,
    NameTable = 3,
    Background = 4,
    Page = 5,
    ObjectTable = 6,
    IdTable = 7,
    Rectangle = 8,
    Button = 9,
    Field = 10,
    Group = 11,
    Ellipse = 12,
    RoundedRectangle = 13,
    Line = 14,
    Polygon = 15,
    IrregularPolygon = 16,
    Arc = 17,
    Pie = 18,
    AngledLine = 19,
    Curve = 20,
    PaintObject = 21,
    RecordField = 22,
    Hotword = 23,
    RecordHotword = 24,
    Picture = 25,
    Stage = 26,
    ComboBox = 36,
    WindowSegment = 37,
    Viewer = 38,
    Ole = 39,
    ResourceTable = 40,
    ResourceSegment = 41,
    Resource = 42,
    FolderTable = 55,
    Folder = 56,
    FolderItem = 57,
    LastBuiltIn = 57,
    // The records of a book's table of classes.
    ClassTable = 58,
    ClassEntry = 59,

    // What scripts call the windows of the system itself; no record has it.
    Window = 65535,
};
