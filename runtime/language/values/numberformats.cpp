// Dates, times and numbers under pictures.
//
// A picture of a number shows how it is written: "#,##0.00", "0.00E+00", "@H0000". "#" and "0" stand for digits, in up
// to three runs: whole, fraction, exponent. What has no digit for a "#" is blank, so that numbers below each other line
// up. Its marks may be those of scripts or of the reader's country; the numbers themselves have the country's.

#include "runtime/language/values.h"

#include "base/value/convert.h"
#include "base/value/dates.h"
#include "base/value/heap.h"
#include "base/value/simple.h"
#include "pcode/routinecalls.h"
#include "runtime/machine/arithmetic.h"
#include "runtime/shared/environment.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <optional>

namespace runtime {
namespace {

// Writes numbers as text under a picture and reads them back, and takes dates and times from one
// picture to another. A number going out passes NumberFormat and NumberPictureRender:
// Picture::read splits the picture into prefix, runs and suffix, digitsOf makes the digits, and
// wholePart and exponentPart fit them to the runs. A number coming in passes NumberFromText and
// NumberPictureParse, where a Reader walks picture and text side by side and leaves a plain number
// for LPSTRtoDOUBLE. Both ways split the picture with Signs, so they agree on what its points and
// commas mean. The marks within the numbers come from the country packet in the environment,
// loaded when first needed.
constexpr size_t longestLiteral = 200, longestPictureToRead = 100;

const IntlPacket& country()
{
    if (!environment.intl)
        VALUELoadIntlPkt(&environment);
    return *environment.intl;
}

// Gives 0 so that a caller can record the error and fail in one statement. Reader, whose methods
// return bool, puts a false behind it.
int refuse(ErrorCode error)
{
    raiseError(SeverityNumber, error);
    return 0;
}

int refuseText(const char* text)
{
    raiseError(SeverityText, ScriptError::NotANumber, text ? text : "");
    return 0;
}

constexpr bool isPlaceholder(char c) { return c == '#' || c == '0'; }

struct Marks {
    char decimal, thousands;
};

// "0.00" has two decimals and "#,##0" parts thousands wherever they are read, and so do "0,00" and "#.##0" where people
// write that. Only "#.###" and "#,###" may mean either, and are the country's own.
Marks marksOf(std::string_view picture)
{
    // The decision rests on the last separator between digit signs and, if there is one, the
    // separator before it.
    constexpr Marks ofScripts{'.', ','};
    const Marks own{country().decimal[0], country().thousands[0]};
    // A leading point belongs to the number, as in ".00". A picture without digit signs gives an
    // empty number here, and so the country's marks.
    const size_t start = picture.starts_with('.') ? 0 : std::min(picture.find_first_of("#0"), picture.size());
    std::string_view number = picture.substr(start, picture.find_first_not_of("#0.,", start) - start);
    // Separators behind the last digit sign are punctuation of the text around: "0." counts as "0"
    // and says nothing about marks.
    number = number.substr(0, number.find_last_of("#0") + 1);
    const size_t last = number.find_last_of(".,");
    if (!own.decimal || last == number.npos)
        return own;
    const bool isPoint = number[last] == '.';
    const std::string_view behind = number.substr(last + 1), before = number.substr(0, last);
    // With two separators the last one tells. In "#,##0.00" they differ and the last is a point,
    // in "#,###,##0" they are both commas: marks of scripts. "#.##0,00" and "#.###.##0" are the
    // country's by the same test.
    if (const size_t other = before.find_last_of(".,"); other != before.npos)
        return isPoint == (before[other] != number[last]) ? ofScripts : own;
    // A lone point parts thousands only if the country does that, a "#" stands before it and three
    // signs follow, as in "#.##0". "0.000" has three decimals everywhere.
    if (isPoint)
        return own.thousands == '.' && before.ends_with('#') && behind.size() == 3 ? own : ofScripts;
    // A lone comma is a decimal sign only where the country's is a comma, and even there "#,##0"
    // still parts thousands, because its last group begins with "#" and ends with "0".
    return own.decimal == ',' && !(behind.size() == 3 && behind[0] == '#' && behind[2] == '0') ? own : ofScripts;
}

// The signs of a picture one after the other, with what they mean there. 0 is a sign that no separator is.
class Signs {
public:
    enum class Kind : uint8_t { End, Digit, Thousands, Decimal, Exponent, Radix, Literal, Error };

    struct Sign {
        Kind kind = Kind::End;
        char character = 0;  // of an exponent the letter, of a radix the code
        char exponentSign = 0;
    };

    explicit Signs(std::string_view picture) : marks_(marksOf(picture)), rest_(picture) {}

    // Takes one sign per call, or two for an exponent and for anything that begins with "@". The
    // state only moves forward, so a picture is walked once from its start, and End comes again if
    // it is called after the end.
    Sign next()
    {
        if (rest_.empty())
            return {};
        const char c = take();
        // Kept from before this character, since the branches below change inRun_.
        const bool inRun = inRun_;
        if (isPlaceholder(c)) {
            // A second number has no place in a picture.
            if (!inRun && hadRun_)
                return {Kind::Error};
            inRun_ = hadRun_ = true;
            return {Kind::Digit, c};
        }
        if (inRun && section_ == 0 && c == marks_.thousands)
            return {Kind::Thousands};
        // A decimal sign counts inside the run, or in front of a digit sign when no run has begun,
        // as in ".00". Elsewhere it is a literal, such as the full stop in "No. 0".
        if (c == marks_.decimal && section_ == 0
            && (inRun || (!hadRun_ && !rest_.empty() && isPlaceholder(rest_[0])))) {
            section_ = 1;
            inRun_ = hadRun_ = true;
            return {Kind::Decimal};
        }
        // A letter right behind the digits must be a whole exponent with its sign, so "0EUR" is an
        // error while "0 EUR" has a literal.
        if ((c == 'E' || c == 'e') && inRun) {
            const char sign = rest_.empty() ? char(0) : take();
            if (section_ == 2 || (sign != '+' && sign != '-'))
                return {Kind::Error};
            section_ = 2;
            return {Kind::Exponent, c, sign};
        }
        // Whatever gets here ends the run. As hadRun_ stays set, a digit sign further on is
        // refused, as in "0-0".
        inRun_ = false;
        if (c != '@')
            return {Kind::Literal, c};
        // A doubled "@" stands for the character itself.
        const char code = rest_.empty() ? char(0) : take();
        if (code == '@')
            return {Kind::Literal, c};
        // The radix must come before the digits and may come once. The test for zero is needed
        // because strchr would find the zero that ends its list.
        if (hadRun_ || hadRadix_ || !code || !std::strchr("BbOoDdHh", code))
            return {Kind::Error};
        hadRadix_ = true;
        return {Kind::Radix, code};
    }

private:
    char take()
    {
        const char c = rest_[0];
        rest_.remove_prefix(1);
        return c;
    }

    Marks marks_;
    std::string_view rest_;
    // 0 in the whole part, 1 in the fraction, 2 in the exponent.
    int section_ = 0;
    // inRun_ tells that the last sign was part of the number, hadRun_ that the number has begun at
    // all.
    bool inRun_ = false, hadRun_ = false, hadRadix_ = false;
};

constexpr int radixOf(char code)
{
    // Falls to 16 for anything else, which is right because Signs lets only the letters B, O, D
    // and H through.
    return code == 'B' || code == 'b' ? 2 : code == 'O' || code == 'o' ? 8 : code == 'D' || code == 'd' ? 10 : 16;
}

struct Run {
    int blanks = 0;  // "#"
    int zeros = 0;   // "0"
    int count() const { return blanks + zeros; }
};

struct Picture {
    std::string prefix, suffix;
    // Whole, fraction and exponent, in that order. Counts are kept but not the order of "#" and
    // "0" within a run.
    Run runs[3];
    char radix = 0;  // its code
    bool grouping = false;
    bool hasDecimal = false;
    char exponent = 0;  // the letter, and the sign behind it
    char exponentSign = 0;

    static std::optional<Picture> read(std::string_view text)
    {
        Picture made;
        Signs signs(text);
        int run = 0;
        bool started = false;
        for (;;) {
            const Signs::Sign sign = signs.next();
            switch (sign.kind) {
            case Signs::Kind::End:
                // Digits in another radix are made from the whole part alone, so a fraction or an
                // exponent has no meaning there. This can be told only at the end, when all signs
                // are known.
                if (made.radix && (made.hasDecimal || made.exponent))
                    return {};
                return made;
            case Signs::Kind::Error:
                return {};
            case Signs::Kind::Digit:
                started = true;
                (sign.character == '0' ? made.runs[run].zeros : made.runs[run].blanks)++;
                break;
            case Signs::Kind::Thousands:
                made.grouping = true;
                break;
            case Signs::Kind::Decimal:
                // A decimal sign starts the number too, so what follows ".00" goes to the suffix
                // although the whole run is empty.
                started = made.hasDecimal = true;
                run = 1;
                break;
            case Signs::Kind::Exponent:
                made.exponent = sign.character;
                made.exponentSign = sign.exponentSign;
                run = 2;
                break;
            case Signs::Kind::Radix:
                made.radix = sign.character;
                break;
            case Signs::Kind::Literal:
                // Characters beyond the limit are dropped without an error.
                if (std::string& literal = started ? made.suffix : made.prefix; literal.size() < longestLiteral)
                    literal += sign.character;
            }
        }
    }
};

// The digits of a number without its sign, and where its point is.
struct Digits {
    // Zero as a whole part is left empty by decimals, while a number in a radix keeps its "0".
    std::string whole, fraction;
    int exponent = 0;
};

// As many decimals as wanted, rounded as scripts round. A number without so many digits has zeros there.
Digits decimals(double number, int wanted)
{
    // Below this a scaled number fits an int64_t, and a double still tells neighbouring integers
    // apart.
    constexpr double mostRounded = 1e15;  // beyond, each digit is the number's own
    const auto places = size_t(wanted);
    double power = 1;  // a tenth of the time of std::pow
    for (int i = 0; i < wanted; i++)
        power *= 10;
    std::string text;
    size_t point = 0;
    // Rounds once as an integer and then sets the point by counting from the right: 1.5 with two
    // places is "150", so "1" and "50". A product that overflows to infinity fails this test and
    // takes the other branch.
    if (const double shifted = number * power; shifted < mostRounded) {
        text = std::to_string(int64_t(rounded(shifted, 0)));
        // Fills up to the number of places, so that the point can't fall before the start: 0.05
        // with two places is "5", then "05", with nothing before the point.
        text.insert(0, places - std::min(places, text.size()), '0');
        point = text.size() - places;
    } else {
        // Without a precision this writes the shortest digits that give the same number again,
        // with one it rounds to that many places.
        const auto write = [&](auto... precision) {
            char buffer[700];
            text.assign(buffer,
                        std::to_chars(buffer, std::end(buffer), number, std::chars_format::fixed, precision...).ptr);
            point = std::min(text.find('.'), text.size());
        };
        write();
        if (text.size() > point + 1 + places)
            write(wanted);
        // A text without a point has point at its end, where erase removes nothing. Then the
        // missing places are filled with zeros.
        text.erase(point, 1);
        text.resize(point + places, '0');
    }
    Digits digits{text.substr(0, point), text.substr(point), 0};
    // The picture decides whether a lone zero is seen: 0.5 is " .50" under "#.00" and "0.50" under
    // "0.00".
    if (digits.whole == "0")
        digits.whole.clear();
    return digits;
}

Digits digitsOf(double number, const Picture& picture)
{
    // The sign is left to NumberPictureRender, which can tell only from the finished digits
    // whether it is shown.
    number = std::fabs(number);
    Digits digits;
    if (picture.radix) {
        const int radix = radixOf(picture.radix);
        const char* const letters = picture.radix == 'H' ? "0123456789ABCDEF" : "0123456789abcdef";
        // Divides as a double, so numbers too large for an integer type work too. 26 in radix 16
        // gives "A", then "1", and is turned round to "1A". The loop runs at least once, so that 0
        // has a digit.
        double rest = std::trunc(number);
        do
            digits.whole += letters[int(std::fmod(rest, radix))];
        while ((rest = std::trunc(rest / radix)) != 0);
        std::reverse(digits.whole.begin(), digits.whole.end());
    } else if (picture.exponent) {
        const int wanted = picture.runs[0].count();
        // Zero has no logarithm; its exponent is 0.
        if (number == 0)
            return decimals(0, picture.runs[1].count());
        // The rounding may give it one more digit.
        int magnitude = int(std::floor(std::log10(number)));
        // The whole part gets as many digits as its run has signs. Under "0.00E+00", 9999 starts
        // with magnitude 3 and 9.999, which rounds to "10.00" and is too long; with magnitude 4 it
        // is 0.9999, thus "1.00" and exponent 4.
        for (;; magnitude++) {
            const int shift = magnitude - (wanted - 1);
            // The power is split because 10 to the 324th, which the smallest numbers need, is more
            // than a double holds.
            const double scaled = shift > 0
                ? number / std::pow(10, shift)
                : number * std::pow(10, std::min(-shift, 300)) * std::pow(10, std::max(-shift - 300, 0));
            digits = decimals(scaled, picture.runs[1].count());
            digits.exponent = shift;
            if (int(digits.whole.size()) <= wanted)
                break;
        }
    } else {
        digits = decimals(number, picture.runs[1].count());
    }
    return digits;
}

// A "#" without a digit is blank, and one of them makes room for the sign.
std::string wholePart(const std::string& digits, const Picture& picture, bool isNegative)
{
    const Run& run = picture.runs[0];
    const int zeros = std::max(run.zeros - int(digits.size()), 0);
    // Digits beyond the zeros use up blanks first, and a minus uses one. -5 under "##0" leaves 2 -
    // 0 - 1 = 1 blank, so " -5". Below zero means that the number is wider than its picture, and
    // it is written in full.
    const int blanks = run.blanks - std::max(int(digits.size()) - run.zeros, 0) - isNegative;
    std::string text(size_t(std::max(blanks, 0)), ' ');
    if (isNegative)
        text += '-';
    const std::string number = std::string(size_t(zeros), '0') + digits;
    const char thousands = country().thousands[0];
    for (size_t i = 0; i < number.size(); i++) {
        // Counts from the right, and zeros that the picture adds count too: 12 under "0,000" is
        // "0,012" where a comma parts thousands. The test of i keeps a separator from standing in
        // front.
        if (i && picture.grouping && thousands && (number.size() - i) % 3 == 0)
            text += thousands;
        text += number[i];
    }
    return text;
}

std::string exponentPart(int exponent, const Picture& picture)
{
    const Run& run = picture.runs[2];
    std::string digits = std::to_string(std::abs(exponent));
    digits.insert(0, size_t(std::max(run.zeros - int(digits.size()), 0)), '0');
    // Under "E-" an exponent that is not negative gets a blank in place of its sign, which Reader
    // accepts again.
    const char sign = exponent < 0 ? '-' : picture.exponentSign == '+' ? '+' : ' ';
    // Unlike in the whole part, blanks for a missing "#" go behind the digits.
    digits.resize(std::max(digits.size(), size_t(run.count())), ' ');
    // Braces make a text of these two characters; parentheses would take the first as a count.
    return std::string{picture.exponent, sign} + digits;
}

// Takes a number out of a text by its picture.
class Reader {
public:
    // Keeps a reference to the text and views into both, so the caller must keep text and picture
    // alive and unchanged while it reads.
    Reader(const std::string& text, std::string_view picture) : text_(text), rest_(text), signs_(picture) {}

    // The number in a form that LPSTRtoDOUBLE reads. False: an error was recorded.
    bool read()
    {
        // Set once a literal stands behind the digits. From then on the number can't go on, and
        // more text is an error.
        bool isComplete = false;
        for (Signs::Sign sign = signs_.next();;) {
            switch (sign.kind) {
            case Signs::Kind::End:
                skipBlanks();
                if (isComplete && !rest_.empty())
                    return refuseText(text_.c_str()), false;
                // What the picture has no sign for may be more of the number.
                for (const char c : rest_)
                    if (c != ' ')
                        number += c == country().decimal[0] ? '.' : c == '.' ? ',' : c;
                return true;
            case Signs::Kind::Error:
                return refuse(Status::BadNumberFormat), false;
            case Signs::Kind::Radix:
                radix = uint16_t(radixOf(sign.character));
                sign = signs_.next();
                break;
            case Signs::Kind::Literal:
                // Blanks that stand for missing digits end here too.
                if (sign.character != ' ')
                    skipBlanks();
                if (!take(sign.character))
                    return refuse(Status::BadNumberFormat), false;
                // Stays false for a literal in the prefix, as no digit was taken yet.
                isComplete = !number.empty();
                sign = signs_.next();
                break;
            case Signs::Kind::Digit:
                if (!readDigits(&sign))
                    return false;
                break;
            case Signs::Kind::Decimal:
                // A picture such as ".00" has no whole run, but the text may have a sign or digits
                // before its point.
                if (section_ == 0 && number.empty())
                    takeDigits(false);
                // The text must have the decimal sign of the country, whichever marks the picture
                // is written with.
                if (!take(country().decimal[0]))
                    return refuse(Status::BadNumberFormat), false;
                number += '.';
                section_ = 1;
                sign = signs_.next();
                break;
            case Signs::Kind::Exponent:
                // Whatever sign the number had when it was written under this picture.
                skipBlanks();
                if (!take('E') && !take('e'))
                    return refuse(Status::BadNumberFormat), false;
                number += 'e';
                // A minus fits both kinds of exponent; otherwise the text must have just what
                // exponentPart writes, a plus or a blank.
                if (take('-'))
                    number += '-';
                else if (!take(sign.exponentSign == '+' ? '+' : ' '))
                    return refuse(Status::BadNumberFormat), false;
                section_ = 2;
                sign = signs_.next();
                break;
            case Signs::Kind::Thousands:
                sign = signs_.next();
            }
        }
    }

    std::string number;
    // 0 when the picture names none; isDigit then takes decimal digits.
    uint16_t radix = 0;

private:
    void skipBlanks()
    {
        while (rest_.starts_with(' '))
            rest_.remove_prefix(1);
    }

    bool take(char character)
    {
        if (!rest_.starts_with(character))
            return false;
        rest_.remove_prefix(1);
        return true;
    }

    bool isDigit(char c) const
    {
        const int digit = c >= '0' && c <= '9' ? c - '0'
            : c >= 'a' && c <= 'f'             ? c - 'a' + 10
            : c >= 'A' && c <= 'F'             ? c - 'A' + 10
                                               : 99;
        return digit < (radix ? radix : 10);
    }

    int takeDigits(bool grouping)
    {
        int count = 0;
        skipBlanks();
        // A sign is taken only before the whole part. A plus is dropped, and blanks may follow
        // either sign.
        if (section_ == 0) {
            if (take('-'))
                number += '-';
            else
                take('+');
            skipBlanks();
        }
        for (; !rest_.empty(); rest_.remove_prefix(1)) {
            const char c = rest_[0];
            if (isDigit(c)) {
                number += c;
                count++;
                continue;
            }
            // A blank may part the digits of a large number, but not end them.
            const size_t next = rest_.find_first_not_of(' ');
            // next is the number of blanks from here, 0 if this is no blank. In "1 000" a digit
            // follows, so the blank is passed over; in "1 kg" the digits end.
            const bool isBetween = next && next != rest_.npos && isDigit(rest_[next]);
            if (!isBetween && (!grouping || c != country().thousands[0]))
                break;
        }
        return count;
    }

    // The whole run, and the sign behind it.
    bool readDigits(Signs::Sign* sign)
    {
        int zeros = 0;
        bool grouping = false;
        for (; sign->kind == Signs::Kind::Digit || sign->kind == Signs::Kind::Thousands; *sign = signs_.next()) {
            // A thousands sign has 0 as its character, not the digit '0', so it isn't counted.
            zeros += sign->character == '0';
            grouping = grouping || sign->kind == Signs::Kind::Thousands;
        }
        const int count = takeDigits(grouping);
        // In a fraction each "0" asks for a digit, so "1.5" fails under "0.00". In the whole part
        // and the exponent a single digit is enough however many "0" there are, and a run of "#"
        // alone needs none.
        return count >= (section_ == 1 ? zeros : std::min(zeros, 1)) || (refuseText(text_.c_str()), false);
    }

    const std::string& text_;
    std::string_view rest_;
    Signs signs_;
    int section_ = 0;
};

int readPlain(double* out, const char* text, uint16_t radix) { return LPSTRtoDOUBLE(&environment, out, text, radix); }

// What dates and times have in common.
template<class Record> struct Form;
template<> struct Form<DateRecord> {
    static constexpr uint16_t kind = KindDate;
    static constexpr auto read = PSTRtoDATEwithFmt;
    static constexpr auto make = VALUEnewDATE;
    static constexpr auto write = STRINGfromDATEwithFmt;
};
template<> struct Form<TimeRecord> {
    static constexpr uint16_t kind = KindTime;
    static constexpr auto read = PSTRtoTIMEwithFmt;
    static constexpr auto make = VALUEnewTIME;
    static constexpr auto write = STRINGfromTIMEwithFmt;
};

template<class Record> VALUE underPicture(const char* target, const char* source, VALUE value)
{
    Environment& env = environment;
    VALUE moment = value, text;
    // Nothing stays nothing, whatever the pictures are.
    if (value == emptyValue)
        return value;
    if (source) {
        Record record;
        // The copied text lives until the whole condition is done, so its pointer holds while read
        // uses it.
        if (!VALUEas(&env, KindString, &text, value)
            || !Form<Record>::read(&env, &record, std::string(textOf(&env, text)).c_str(), source)
            || !Form<Record>::make(&env, &moment, &record))
            return emptyValue;
    } else if (!VALUEas(&env, Form<Record>::kind, &moment, value)) {
        return emptyValue;
    }
    if (target)
        return Form<Record>::write(&env, &text, moment, target) ? text : emptyValue;
    // Without a target a date stays a date value, but a time becomes text.
    if (Form<Record>::kind == KindDate)
        return moment;
    return VALUEas(&env, KindString, &text, moment) ? text : emptyValue;
}

}

VALUE dateUnderPicture(const char* target, const char* source, VALUE value)
{
    return underPicture<DateRecord>(target, source, value);
}

VALUE timeUnderPicture(const char* target, const char* source, VALUE value)
{
    return underPicture<TimeRecord>(target, source, value);
}

VALUE numberUnderPicture(uint16_t mode, const char* target, const char* source, VALUE value)
{
    Environment& env = environment;
    enum : uint16_t { HasTarget = 1, HasSource = 2 };
    if (mode > (HasTarget | HasSource))
        return noValue;
    const std::string usual(textOf(&env, env.numberFormat));
    // Missing pictures come from the environment's number format. With neither given, the target
    // stays null and the result is a number instead of a text. The copy in usual must live until
    // NumberFormat is done, as both pointers may lead into it.
    if (!(mode & HasSource))
        source = usual.c_str();
    if (!(mode & HasTarget))
        target = mode & HasSource ? usual.c_str() : nullptr;

    double number;
    VALUE text, result;
    if (mode == HasTarget) {
        // A value that already is a number needs no reading, and a failure here is no error yet:
        // source then stays set and the value is read as text below. With a source picture the
        // value is read as text in any case.
        const ErrorsOff off;
        CDatum datum;
        if (VALUEasC(&env, KindDouble, &datum, value)) {
            number = datum.real;
            source = nullptr;
        }
    }
    if (mode != HasTarget || source)
        if (!VALUEas(&env, KindString, &text, value)
            || !NumberFromText(&number, std::string(textOf(&env, text)).c_str(), source))
            return noValue;
    return NumberFormat(&result, number, target) ? result : noValue;
}

int NumberPictureRender(double number, const char* text, char* buffer, uint32_t size)
{
    // Also ensures that the prefix fits without a test, since it is never longer than the picture
    // itself.
    if (std::string_view(text).size() >= size)
        return refuse(Status::BufferTooSmall);
    const auto picture = Picture::read(text);
    if (!picture)
        return refuse(Status::BadNumberFormat);

    std::string written = picture->prefix;
    const auto addIfFits = [&](std::string_view part) {
        // A part that doesn't fit is left out whole, never cut, and one place stays free for the
        // zero at the end.
        if (written.size() + part.size() < size)
            written += part;
    };
    if (picture->runs[0].count() || picture->runs[1].count()) {
        Digits digits =
            std::isfinite(number) ? digitsOf(number, *picture) : Digits{std::isnan(number) ? "nan" : "inf", "", 0};
        // -0.001 under "0.00" has only zeros left and is written without a minus. This must come
        // before zeros are turned into blanks below, which would count as something else.
        const bool isZero = (digits.whole + digits.fraction).find_first_not_of('0') == std::string::npos;
        const bool isNegative = std::signbit(number) && !isZero;
        // Zeros at the end that only a "#" has room for.
        size_t end = digits.fraction.size();
        // Blanks at most as many zeros as there are "#": 1.5 under "0.0#" ends in "5" and a blank,
        // and 2 keeps the zero that the "0" asks for.
        for (int i = 0; i < picture->runs[1].blanks && end && digits.fraction[end - 1] == '0'; i++)
            digits.fraction[--end] = ' ';
        // The whole part is the one part whose lack of room is an error, since a number without it
        // would mislead.
        written += wholePart(digits.whole, *picture, isNegative);
        if (written.size() >= size)
            return refuse(Status::BufferTooSmall);
        if (const char decimal = country().decimal[0]; decimal && picture->hasDecimal)
            addIfFits({&decimal, 1});
        addIfFits(digits.fraction);
        if (picture->exponent)
            addIfFits(exponentPart(digits.exponent, *picture));
    }
    addIfFits(picture->suffix);
    buffer[written.copy(buffer, written.size())] = 0;
    return 1;
}

int NumberPictureParse(double* out, const char* given, const char* picture)
{
    *out = 0;
    if (!given || !*given)
        return refuseText(given);
    // What goes beyond this length of the picture is ignored.
    std::string text = given, shape(std::string_view(picture).substr(0, longestPictureToRead));
    const IntlPacket& intl = country();
    const auto strip = [&](std::string& from) {
        VALUEstripCurrency(from.data(), intl.currency);
        // The currency is taken out within the buffer, so the length must be set anew from the
        // zero that ends the text.
        from.resize(std::strlen(from.c_str()));
    };
    if (shape == "?") {
        // Thousands must go before the decimal sign is changed. "1.234,5" becomes "1234,5" and
        // then "1234.5"; the other way round both points would be removed.
        strip(text);
        if (intl.thousands[0])
            std::erase(text, intl.thousands[0]);
        if (intl.decimal[0])
            std::ranges::replace(text, intl.decimal[0], '.');
        return readPlain(out, text.c_str(), 0);
    }
    // Picture and text lose the currency alike, or literals would remain in one that the other
    // lacks. Under a picture that starts with "@" the text stays as it is.
    strip(shape);
    if (!shape.starts_with('@'))
        strip(text);
    Reader reader(text, shape);
    return reader.read() && readPlain(out, reader.number.c_str(), reader.radix);
}

int NumberFromText(double* out, const char* text, const char* picture)
{
    return picture && *picture ? NumberPictureParse(out, text, picture) : readPlain(out, text ? text : "", 0);
}

int NumberFormat(VALUE* out, double number, const char* picture)
{
    *out = noValue;
    // Without a picture the result is a number, not a text.
    if (!picture || !*picture)
        return VALUEnewFromDouble(&environment, out, number);
    if (std::string_view(picture) != "?") {
        // Limits picture and result to 255 characters each.
        char buffer[256];
        return NumberPictureRender(number, picture, buffer, sizeof buffer) && newString(&environment, out, buffer);
    }
    // "?" writes the number as it turns into text by itself, without thousands, and changes just
    // the decimal point.
    VALUE plain, text;
    if (!VALUEnewFromDouble(&environment, &plain, number) || !VALUEtoSTRING(&environment, &text, plain))
        return 0;
    if (const char decimal = country().decimal[0])
        StrReplaceChar(VALUEstringPOINTER(&environment, text), '.', decimal);
    *out = text;
    return 1;
}

void StrReplaceChar(char* text, char character, char replacement)
{
    std::replace(text, text + std::strlen(text), character, replacement);
}

BUILTIN(ConvertDate, dateUnderPicture)
BUILTIN(ConvertTime, timeUnderPicture)
BUILTIN(ConvertNumber, numberUnderPicture)

}
