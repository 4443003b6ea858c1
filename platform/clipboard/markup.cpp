// The words of a copied web page, for who takes only text. Qt's own reader of markup opens files that it names, and
// doesn't survive all of it.

#include "platform/inner/mimedata.h"

#include <QRegularExpression>

namespace platform {
namespace {

QRegularExpression pattern(const char* text)
{
    return QRegularExpression(
        text, QRegularExpression::CaseInsensitiveOption | QRegularExpression::DotMatchesEverythingOption);
}

QString characterOf(const QString& name)
{
    static const std::pair<const char*, char32_t> known[] = {{"amp", '&'},  {"lt", '<'},    {"gt", '>'},
                                                             {"quot", '"'}, {"apos", '\''}, {"nbsp", ' '}};
    const bool isHex = name.startsWith("#x", Qt::CaseInsensitive);
    char32_t code = name.startsWith('#') ? name.mid(isHex ? 2 : 1).toUInt(nullptr, isHex ? 16 : 10) : 0;
    for (const auto& [each, character] : known)
        if (name == each)
            code = character;
    return code && code <= QChar::LastValidCodePoint ? QString::fromUcs4(&code, 1) : '&' + name + ';';
}

}

QString textOfMarkup(QString markup)
{
    // What has no end goes on to that of the text.
    static const QRegularExpression unseen = pattern("<!--.*?(-->|\\z)|<(head|style|script)\\b.*?(</\\2\\s*>|\\z)");
    static const QRegularExpression lineEnds = pattern(" ?(<br\\b[^>]*>|</(p|div|li|tr|h[1-6])>) ?");
    static const QRegularExpression cellEnds = pattern(" ?</t[dh]> ?(?!</tr)"), tags = pattern("<[^>]*(>|\\z)");
    static const QRegularExpression named = pattern("&(#?\\w+);");
    markup = markup.remove(unseen).simplified().replace(lineEnds, "\n").replace(cellEnds, "\t").remove(tags).trimmed();
    QString text;
    qsizetype from = 0;
    for (auto names = named.globalMatch(markup); names.hasNext();) {
        const QRegularExpressionMatch found = names.next();
        text += markup.mid(from, found.capturedStart() - from) + characterOf(found.captured(1));
        from = found.capturedEnd();
    }
    return text + markup.mid(from);
}

}
