/*
 * Checks the helpers for reading numbers, angles and points, hits on lines, and sorting. Angles
 * are whole numbers with 128 to a degree, so a full turn of 46080 fits into 16 bits. Points use
 * screen coordinates, where y grows downwards. Most cases sit at limits, where rounding, a zero
 * radius or an upright line could spoil the result.
 */
#include "util/numbers.h"

#include <doctest/doctest.h>

#include <array>
#include <string>
#include <vector>

TEST_CASE("a text gives an integer of 16 bits, a real, or the reason why not")
{
    // 40000 is a real because integers end at 32767, while "12.000" and "1e2" are whole and become
    // integers. Reading stops at the first character that doesn't fit, so "0x10" gives 0. Overflow
    // and underflow leave the caller's values alone, hence the -1.
    const struct {
        const char* text;
        int answer;
        double value;
    } cases[] = {
        {"   42", ATOF_INTEGER, 42},  {"-32768", ATOF_INTEGER, -32768}, {"12.000 pages", ATOF_INTEGER, 12},
        {"1e2", ATOF_INTEGER, 100},   {"words", ATOF_INTEGER, 0},       {"infinity", ATOF_INTEGER, 0},
        {"0x10", ATOF_INTEGER, 0},    {"42.5", ATOF_REAL, 42.5},        {"40000", ATOF_REAL, 40000},
        {"1e999", ATOF_OVERFLOW, -1}, {"1e-999", ATOF_UNDERFLOW, -1},   {"1e-310", ATOF_INEXACT, 1e-310},
    };
    for (const auto& c : cases) {
        CAPTURE(c.text);
        int32_t integer = -1;
        double real = -1;
        const int answer = GdiAtof(&integer, &real, c.text);
        CHECK(answer == c.answer);
        // Only the variable that the answer points to is compared.
        CHECK((answer == ATOF_INTEGER ? integer : real) == c.value);
    }
    // The 5 stands at the 301st decimal place and the exponent moves it back to 5. Cutting a long
    // text short would lose it.
    const std::string longText = "0." + std::string(300, '0') + "5e301";
    int32_t integer = 0;
    double real = 0;
    CHECK(GdiAtof(&integer, &real, longText.c_str()) == ATOF_INTEGER);
    CHECK(integer == 5);
}

TEST_CASE("angles and points on circles")
{
    CHECK(GdiAtan2(0, 1) == 0);
    // 45 degrees are 45 * 128 = 5760, and the answer lies one below, as it does at 90, 180 and 270
    // degrees.
    CHECK(GdiAtan2(1, 1) == 5759);
    CHECK(GdiAtan2(1, 0) == 11519);
    CHECK(GdiAtan2(0, -1) == 23039);
    CHECK(GdiAtan2(-1, 0) == 34559);

    std::array<POINT16, 4> square;
    // The second point is the first corner, and the others follow by quarter turns around the
    // centre.
    ComputePolyPoints({0, 0}, {0, 100}, 4, square.data());
    CHECK(square == std::array<POINT16, 4>{{{0, 100}, {100, 0}, {0, -100}, {-100, 0}}});

    // Every eighth of a turn; at 45 degrees x and y are equal on any ellipse.
    const POINT16 around[] = {{199, 50}, {144, 6}, {100, 1}, {56, 6}, {1, 50}, {56, 94}, {100, 99}, {144, 94}};
    for (int i = 0; i < 8; i++) {
        CAPTURE(i);
        CHECK(GdiEllipsePointFromAngle({100, 50}, 100, 50, uint16_t(i * 45 * 128)) == around[i]);
    }
    // A width of zero must not lead to a division by zero; the ellipse becomes an upright line
    // from 50 to 150.
    CHECK(GdiEllipsePointFromAngle({10, 100}, 0, 50, 11520) == POINT16{10, 50});
    CHECK(GdiEllipsePointFromAngle({10, 100}, 0, 50, 34560) == POINT16{10, 150});
}

TEST_CASE("a point lies on a line within half the pen")
{
    // Half of the pen is 2. The point (50, 52) is about 1.4 away from the diagonal and (50, 53)
    // about 2.1. The ends reach 2 further in x and y, which takes in (102, 101) but not (103,
    // 103).
    const auto onDiagonal = [](int x, int y) { return PtOnLine(0, 0, 100, 100, x, y, 4); };
    CHECK(onDiagonal(50, 52));
    CHECK(!onDiagonal(50, 53));
    CHECK(onDiagonal(102, 101));
    CHECK(!onDiagonal(103, 103));
    // An upright line has no slope to reckon with. Half of 3 counts as 1, so x may be 11 but not
    // 12.
    CHECK(PtOnLine(10, 0, 10, 50, 11, 51, 3));
    CHECK(!PtOnLine(10, 0, 10, 50, 12, 20, 3));
}

TEST_CASE("sorting orders whole elements")
{
    struct Element {
        uint16_t key;
        char name;
        bool operator==(const Element&) const = default;
    };
    std::vector<Element> elements = {{5, 'a'}, {1, 'b'}, {40000, 'c'}, {1, 'd'}, {4, 'e'}};
    // Without a comparison the first 16 bits of each element are the key, taken as unsigned: 40000
    // comes last, where a signed key would put it first.
    QSORT sort = {nullptr, uint16_t(elements.size()), sizeof(Element), elements.data()};
    QuickSort(&sort);
    CHECK(elements == std::vector<Element>{{1, 'b'}, {1, 'd'}, {4, 'e'}, {5, 'a'}, {40000, 'c'}});

    // A nonzero answer means that the first element belongs behind the second. Saying so for the
    // smaller name therefore sorts downwards, from 'e' to 'a'.
    sort.compare = [](const void* a, const void* b) -> int {
        return static_cast<const Element*>(a)->name < static_cast<const Element*>(b)->name;
    };
    QuickSort(&sort);
    CHECK(elements.front().name == 'e');
    CHECK(elements.back().name == 'a');

    // A comparison that contradicts itself must not lose or repeat elements.
    sort.compare = [](const void*, const void*) { return 1; };
    QuickSort(&sort);
    int sum = 0;
    // The sum doesn't depend on the order, which such a comparison leaves open.
    for (const Element& e : elements)
        sum += e.name;
    CHECK(sum == 'a' + 'b' + 'c' + 'd' + 'e');

    const char* texts[] = {"b", "A", "c"};
    SortStringPtrList(texts, 3);
    CHECK(std::string(texts[0]) + texts[1] + texts[2] == "Abc");
}
