// The font "Symbol", by which books in any language have Greek letters and the signs of mathematics.
#pragma once

#include <string_view>

namespace platform {

constexpr const char* symbolFace = "Symbol";

// What its characters show, from 32 on. Blanks stand where it has nothing.
inline constexpr std::u16string_view symbolLetters =
    u" !∀#∃%&∋()∗+,−./0123456789:;<=>?≅ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ[∴]⊥_‾αβχδεφγηιϕκλμνοπθρστυϖωξψζ{|}∼ "
    u"                                 ϒ′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂•÷≠≡≈…|—↵ℵℑℜ℘⊗⊕∅∩∪⊃⊇⊄⊂⊆∈∉∠∇®©™∏√⋅¬∧∨⇔⇐⇑⇒⇓"
    u"◊⟨®©™∑⎛⎜⎝⎡⎢⎣⎧⎨⎩⎪ ⟩∫⌠⎮⌡⎞⎟⎠⎤⎥⎦⎫⎬⎭ ";
static_assert(symbolLetters.size() == 256 - 32);

// 0: none shows this letter.
constexpr char characterOfSymbol(char16_t letter)
{
    const size_t place = symbolLetters.find(letter);
    return place == symbolLetters.npos ? '\0' : char(place + 32);
}
static_assert(characterOfSymbol(u'Ω') == 'W' && characterOfSymbol(u'é') == 0);

}
