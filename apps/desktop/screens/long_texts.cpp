/*
 * Loads two Markdown texts from the program's Qt resources, turns each into a flat list of blocks
 * or sections and draws it in a scrolling dialog. The agreement goes from agreement() through
 * read_agreement() to agreement_view(), the news from carried_text() through read_news() to
 * news_body(), and viewer() puts the same dialog around either. The parsed lists are function
 * statics, filled at the first drawing and kept until the program ends. agreement_digest() works
 * on the raw text, so lines that aren't drawn count in it too.
 */
#include "desktop/screens/long_texts.h"

#include <QFile>
#include <algorithm>

#include "base/text.h"
#include "proto/sha256.h"
#include "ui/kit.h"
#include "ui/paint.h"

namespace qz::desktop {
namespace {

using namespace ui;

// A resource that can't be opened gives an empty string, so the views then draw no blocks instead
// of failing. It is opened without QIODevice::Text: line ends reach the digest as they are stored.
std::string carried_text(const char* name) {
    QFile file(QStringLiteral(":/texts/%1.md").arg(QLatin1StringView(name)));
    return file.open(QIODevice::ReadOnly) ? file.readAll().toStdString() : std::string();
}

const std::string& agreement() {
    static const std::string text = carried_text("agreement");
    return text;
}

// Shortens the line only on a match. After a mismatch it is untouched, which lets read_block() try
// one mark after another.
bool take_prefix(std::string_view& line, std::string_view prefix) {
    if (!line.starts_with(prefix)) return false;
    line.remove_prefix(prefix.size());
    return true;
}

AgreementBlock read_block(std::string_view line) {
    if (line == "---") return {AgreementBlock::rule, {}};
    // Value-initialised, so kind starts as paragraph, the first enumerator. List items and plain
    // lines keep that.
    AgreementBlock block{};
    // The space is part of each mark, so "### 2.1" doesn't pass for "## ". A line with four hashes
    // matches none of them and stays a paragraph with its hashes.
    if (take_prefix(line, "### "))
        block.kind = AgreementBlock::subheading;
    else if (take_prefix(line, "## ") || take_prefix(line, "# "))
        block.kind = AgreementBlock::heading;
    else if (take_prefix(line, "- "))
        block.text = "• ";
    block.text += line;
    // Emphasis isn't drawn, so its marks go: "- **Срок** года" becomes "• Срок года". This comes
    // after the prefixes have been read.
    std::erase(block.text, '*');
    return block;
}

// A text with pieces of code in it, which have letters of their own.
void news_item(Ui& ui, std::string_view item) {
    struct Run {  // of one kind, in one line
        QString text;
        Font font;
        QPointF at;
        QSizeF size;
    };
    constexpr double indent = 10;
    const double width = ui.width();
    // The dot is a run like the others, with a fixed box of its own. Text starts behind it at
    // indent, on the first line and on those that follow.
    std::vector<Run> runs{{QStringLiteral("·"), {13, Weight::bold}, {}, {indent, 20}}};
    QPointF at(indent, 0);
    double line = 0;
    bool code = false;
    // Splitting at backticks gives text and code by turns: "run `mc` now" becomes "run ", "mc", "
    // now". The braces below are evaluated from left to right, so the size still sees the old
    // value of code, and exchange() passes that same value on before flipping it.
    for (const QString& piece : to_qt(item).split(u'`')) {
        const Font font{code ? 12.5 : 13, Weight::regular, std::exchange(code, !code)};
        QString run;
        QPointF start = at;
        // Closes the run at its start, lets the line grow to the tallest run in it and moves `at`
        // behind it, where the next piece begins.
        const auto end_run = [&] {
            const QSizeF size = measure(ui, run, font);
            runs.push_back({run, font, start, size});
            line = std::max(line, size.height());
            at.setX(start.x() + size.width());
            run.clear();
        };
        for (const QString& word : piece.split(u' ')) {
            const QString longer = run.isEmpty() ? word : run + u' ' + word;
            // A word wider than a whole line is taken anyway when it stands first there. Breaking
            // before it would only leave an empty line and gain no room.
            if (start.x() + measure(ui, longer, font).width() <= width || (run.isEmpty() && start.x() == indent)) {
                run = longer;
                continue;
            }
            end_run();
            // The next line begins below the tallest run of this one; exchange() also sets the
            // height back to zero for the new line.
            start = at = {indent, at.y() + std::exchange(line, 0)};
            run = word;
        }
        end_run();
    }
    // Room is taken only now, as the height is known once the words are broken into lines. Until
    // here the runs are placed relative to a corner at zero.
    const QRectF place = ui.take({width, at.y() + line});
    for (const Run& run : runs)
        write(ui, run.text, run.font, {place.topLeft() + run.at, run.size},
              run.font.monospaced ? palette().accent_text : palette().text_body);
    // Told as one text without backticks, so that a screen reader gets the whole item and not its
    // runs.
    ui.tell(item, place, QAccessible::StaticText, to_qt(item).remove(u'`'));
}

void news_body(Ui& ui) {
    static const auto sections = read_news(carried_text("news"));
    for (const NewsSection& section : sections) {
        ui.gap = 4;
        pill(ui, as_is(section.title), palette().accent_text, palette().accent_soft);
        for (const std::string& item : section.items) news_item(ui, text::tr(item));
        ui.space(12);
    }
}

void viewer(Ui& ui, const std::string& name, const Text& title, bool& open, const Content& content) {
    // Collects the wish to close from the dialog itself, the cross, the button and Return. |=
    // doesn't skip its right side as || would, so each control is drawn even after another has
    // asked to close.
    bool close = false;
    // The right side of |= runs first, so what the lambda puts into close is kept and not
    // overwritten by an older value.
    close |= dialog(ui, {.name = name, .title = title, .width = 560}, [&] {
        ui.row([&] {
            label(ui, title, {.font = {17, Weight::bold}, .colour = palette().text_strong});
            ui.spring();
            close |= button(ui, {.kind = ButtonKind::quiet,
                                 .icon = Icon::close,
                                 .height = 28,
                                 .name = "close-sign",
                                 .hint = "Закрыть"});
        });
        ui.space(4);
        ui.scroll({.name = name + "-scroll", .shrinks = true, .shade = palette().surface}, content, [&] {
            ui.space(4);
            ui.row([&] {
                ui.spring();
                close |= button(ui, {.text = "Закрыть", .width = 120, .name = "close-viewer"});
            });
        });
        close |= ui.take_key(Qt::Key_Return);
    });
    if (close) open = false;
}

}  // namespace

std::vector<AgreementBlock> read_agreement(std::string_view text) {
    std::vector<AgreementBlock> blocks;
    while (!text.empty()) {
        const std::string_view line = trim(next_line(text));
        // Tested before read_block(), which strips the asterisks that two of these beginnings rely
        // on.
        const bool note =
            line.starts_with('>') || line.starts_with("**ПРОЕКТ**") || line.starts_with("*Настоящий документ");
        if (!line.empty() && !note) blocks.push_back(read_block(line));
    }
    // The window has shown its title already.
    blocks.erase(blocks.begin(), std::ranges::find_if_not(blocks, [](const AgreementBlock& block) {
                     // Takes away only the unbroken row of title lines and rules at the start. The
                     // first other block ends it, so rules further down stay.
                     return block.kind == AgreementBlock::rule || block.text.starts_with("ЛИЦЕНЗИОННОЕ") ||
                            block.text.starts_with("на использование");
                 }));
    return blocks;
}

void agreement_view(Ui& ui) {
    static const auto blocks = read_agreement(agreement());
    const Palette& colours = palette();
    ui.gap = 6;
    if (text::language() == text::Language::english) {
        label(ui, "Текст лицензии пока доступен только на русском языке.",
              {.font = {12.5}, .colour = colours.text_muted});
        ui.space(2);
    }
    for (const AgreementBlock& block : blocks) switch (block.kind) {
            case AgreementBlock::heading:
                ui.space(6);
                label(ui, as_is(block.text), {.font = {14.5, Weight::bold}, .colour = colours.text_strong});
                break;
            case AgreementBlock::subheading:
                ui.space(2);
                label(ui, as_is(block.text), {.font = {13.5, Weight::medium}, .colour = colours.text_strong});
                break;
            case AgreementBlock::rule:
                separator(ui);
                break;
            case AgreementBlock::paragraph:
                label(ui, as_is(block.text), {.font = {13}});
        }
    ui.space(8);
}

// The first 16 hex digits stand for 8 of the 32 bytes of the hash.
std::string agreement_digest() { return to_hex(proto::sha256(as_bytes(agreement()))).substr(0, 16); }

// `shown` carries over from line to line: a "## " heading switches it, and items below count until
// the next such heading. Lines that are neither heading nor item are dropped.
std::vector<NewsSection> read_news(std::string_view text) {
    std::vector<NewsSection> sections;
    bool shown = false;
    while (!text.empty()) {
        std::string_view line = trim(next_line(text));
        if (take_prefix(line, "## ")) {
            shown = line.starts_with("Client ") || line.starts_with("Client/Admin ");
            // back() has something to return here, because shown becomes true only together with a
            // push_back().
            if (shown) sections.push_back({.title = std::string(line), .items = {}});
        } else if (shown && take_prefix(line, "- ") && !line.empty()) {
            sections.back().items.emplace_back(line);
        }
    }
    // A section without items would be drawn as a lone title.
    std::erase_if(sections, [](const NewsSection& section) { return section.items.empty(); });
    return sections;
}

void news_viewer(Ui& ui, bool& open) {
    viewer(ui, "qz-news", "Что нового в Q-Zandrel Client", open, [&] { news_body(ui); });
}

void agreement_viewer(Ui& ui, bool& open) {
    viewer(ui, "qz-license", "Лицензионное соглашение", open, [&] { agreement_view(ui); });
}

}  // namespace qz::desktop
