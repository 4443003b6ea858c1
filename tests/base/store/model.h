// A real book beside a plain model of what it must hold, and random work on both.
#pragma once

#include "base/books/check.h"
#include "base/model/pagerequests.h"
#include "base/model/userproperties.h"
#include "base/text/selection.h"
#include "platform/test.h"
#include "tests/base/editing.h"
#include "tests/base/scripts.h"

#include <list>
#include <random>

// A page, a background or an object.
struct Thing {
    ObjectClass objectClass{};
    uint32_t id = 0;
    std::string name = {}, script = {};
    std::string text = {};  // of a field; a button's caption, the items of a combo box
    std::map<std::string, std::string> properties = {};
    int number = 0;  // a user property too; no two are alike
    std::vector<Thing> members = {};
    std::string hotword = {};                          // name of the one in its text
    uint32_t background = 0;                           // of a page
    std::map<uint32_t, std::string> recordTexts = {};  // of a page, by the record field's id

    bool is(ObjectClass other) const { return objectClass == other; }
};

// Long values by their length and a hash, so that a difference can be read.
inline std::string describe(const Thing& thing)
{
    const auto brief = [](const std::string& bytes) {
        return bytes.empty()
            ? ""
            : std::to_string(bytes.size()) + "#" + std::to_string(std::hash<std::string>()(bytes) % 9999);
    };
    std::string all = std::to_string(int(thing.objectClass)) + ":" + std::to_string(thing.id) + "[" + thing.name + ","
        + brief(thing.script) + "," + brief(thing.text) + "," + thing.hotword + "," + std::to_string(thing.background);
    for (const auto& [name, value] : thing.properties)
        all += value.empty() ? "" : " " + name + "=" + brief(value);
    all += " " + std::to_string(thing.number);
    for (const auto& [id, text] : thing.recordTexts)
        all += text.empty() ? "" : " " + std::to_string(id) + "=" + brief(text);
    all += "]";
    for (const Thing& member : thing.members)
        all += "(" + describe(member) + ")";
    return all;
}

class ModelBook : public EditedBook {
public:
    explicit ModelBook(unsigned seed);
    ~ModelBook();

    // One change at a random place. With failures, its first allocation fails, then the second, until it gets
    // through; each time the book must be as it was.
    void change(bool withFailures = false);
    void addPages(int count);
    // One of each class on the page that is shown, and a record field on its background.
    void addAllClasses();

    Status trySaveAs(const std::string& target, bool compact, int checkLevel = 0) const;
    // The copy is the open book afterwards.
    void goOnWithCopy(bool compact);
    // All of the book against the model, and its own check.
    void verify();

    std::vector<Thing> pages;
    std::list<Thing> backgrounds;

private:
    using Attempt = std::function<Status()>;

    size_t any(size_t count) { return random_() % count; }
    std::string anyText(size_t length);
    Thing& backgroundOf(const Thing& page);
    Thing& goSomewhere();
    Thing& anyThingIn(Thing& container);
    Reference referenceTo(const Thing& thing) const;
    void insist(const Attempt& attempt);

    void addPage();
    void deletePage();
    void movePage();
    void addObject(Thing& layer, ObjectClass objectClass);
    void deleteObject(Thing& layer, bool undone);
    void regroup(Thing& layer, bool undone);
    void rename(Thing& thing, bool undone);
    void setUserProperty(Thing& thing);
    void setNumber(Thing& thing);
    void verifyNumbers();
    void giveScript(Thing& thing);
    void setText(Thing& thing);
    void setRecordText();

    Thing read(OP record, BookClient& client) const;
    void verifyShown(size_t index);

    std::mt19937 random_;
    size_t shown_ = 0;
    bool onBackground_ = false, failing_ = false;
    int names_ = 0;
    std::map<int, StoredNumber> places_;  // where the store has told them to lie
};
