// Formatted text of browsers and editors that know no rich text. Faces and sizes are left to the text that it enters.

#include "platform/inner/mimedata.h"
#include "platform/inner/wide.h"

#include <QTextBlock>
#include <QTextCursor>
#include <QTextDocument>
#include <QTextTable>

#include <algorithm>

namespace platform {

namespace {

// Turns HTML into RTF. richTextOfHtml lets QTextDocument read the markup and walks its blocks in
// order, giving each fragment to take() and then closing the block with end(). Body and colour
// table grow side by side in two strings, because the table stands in front of the text but is
// complete only after the last fragment; result() joins them.
class Writer {
public:
    void take(const QTextFragment& fragment)
    {
        const QTextCharFormat format = fragment.charFormat();
        std::string words;
        const auto add = [&](bool given, const char* word) { words += given ? word : ""; };
        add(format.fontWeight() > QFont::Medium, "\\b");
        add(format.fontItalic(), "\\i");
        add(format.fontUnderline(), "\\ul");
        add(format.fontStrikeOut(), "\\strike");
        add(format.verticalAlignment() == QTextCharFormat::AlignSuperScript, "\\up6");
        add(format.verticalAlignment() == QTextCharFormat::AlignSubScript, "\\dn6");
        if (format.hasProperty(QTextFormat::ForegroundBrush))
            words += "\\cf" + std::to_string(numberOf(format.foreground().color()));
        // Each fragment is a group, so that its bold or colour ends at the brace.
        body_ += '{' + words + ' ' + escaped(fragment.text()) + '}';
    }

    void end(const QTextBlock& block)
    {
        const QTextCursor next(block.next());
        QTextCursor here(block);
        QTextTable* const table = here.currentTable();
        const QTextTableCell cell = table ? table->cellAt(here) : QTextTableCell();
        // The next block decides: within the same cell, or outside tables, a paragraph ends.
        // Otherwise the cell does, and the row with it if the cell reaches the last column, as one
        // at column 1 that spans 2 of 3 columns.
        if (!table || (next.currentTable() == table && table->cellAt(next) == cell))
            body_ += block.next().isValid() ? "\\par " : "";
        else
            body_ += cell.column() + cell.columnSpan() == table->columns() ? "\\cell\\row " : "\\cell ";
    }

    std::string result() const { return "{\\rtf1\\ansi{\\colortbl;" + colors_ + '}' + body_ + '}'; }

private:
    int numberOf(const QColor& color)
    {
        const std::string entry = "\\red" + std::to_string(color.red()) + "\\green" + std::to_string(color.green())
            + "\\blue" + std::to_string(color.blue()) + ';';
        if (colors_.find(entry) == colors_.npos)
            colors_ += entry;
        // Number 0 is the empty entry that result() writes first. The first colour has no
        // semicolon before it and gets 1, the next one 2.
        return int(std::count(colors_.begin(), colors_.begin() + ptrdiff_t(colors_.find(entry)), ';')) + 1;
    }

    static std::string escaped(QString text)
    {
        text.remove(QChar::ObjectReplacementCharacter).replace(QChar::LineSeparator, '\n');
        std::string result;
        // Bytes from 0x80 on are written in hex, 0xE9 as \'e9, which keeps the text within ASCII.
        for (const char byte : Bytes(text.toStdU16String()))
            if (byte == '\\' || byte == '{' || byte == '}')
                result += {'\\', byte};
            else if (byte == '\n' || byte == '\t')
                result += byte == '\n' ? "\\par " : "\\tab ";
            else if (uint8_t(byte) >= 0x80)
                result += "\\'" + QByteArray::number(uint8_t(byte), 16).toStdString();
            else
                result += byte;
        return result;
    }

    std::string colors_, body_;
};

}

std::string richTextOfHtml(const QString& html)
{
    QTextDocument document;
    document.setHtml(html);
    Writer writer;
    for (QTextBlock block = document.begin(); block.isValid(); block = block.next()) {
        for (auto fragment = block.begin(); !fragment.atEnd(); ++fragment)
            writer.take(fragment.fragment());
        writer.end(block);
    }
    return writer.result();
}

}
