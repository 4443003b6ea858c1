// Each change is made to the book through references, as scripts do it, and to the model by hand.

#include "tests/base/store/model.h"

#include "base/text/inner/hotwords.h"
#include "common/guards.h"
#include "tests/base/pictures.h"
#include "tests/base/shapeclasses.h"

namespace {

using enum ObjectClass;

// RecordField is left out because it goes on backgrounds and is chosen separately. Groups and
// hotwords arise from other changes.
const std::vector<ObjectClass> drawnClasses = [] {
    std::vector<ObjectClass> all = shapeClasses;
    all.insert(all.end(), {Button, Field, ComboBox, PaintObject, Picture, Stage});
    return all;
}();
constexpr const char* propertyNames[] = {"a", "b", "c"};

std::string bytesOf(HGLOBAL block, size_t size)
{
    // The guard unlocks after the returned string has copied the bytes. The size is passed in
    // because a global block can be larger than what was asked for.
    const AtExit unlock([&] { GlobalUnlock(block); });
    return block ? std::string(static_cast<const char*>(GlobalLock(block)), size) : "";
}

std::string bytesOf(const SCRIPTDATA& script)
{
    return bytesOf(script.compiled, script.compiledSize) + bytesOf(script.source, script.sourceSize);
}

std::string nameOfRecord(OP record)
{
    // Names made by rename have at most 4 letters, the digits of a counter and 19 times x, which
    // fits into 40 with the closing zero.
    char name[40] = "";
    must(getProperty(record, Property::Name, name, sizeof name));
    return name;
}

Property textPropertyOf(const Thing& thing)
{
    return thing.is(Button) ? Property::Caption : thing.is(ComboBox) ? Property::DropDownItems : Property::Text;
}

void forEach(Thing& container, const std::function<void(Thing&)>& visit)
{
    // A member comes before its own members, and the container itself is not visited; callers that
    // need it add it themselves. The visitor must not add or remove members, as that would break
    // the running loop.
    for (Thing& member : container.members) {
        visit(member);
        forEach(member, visit);
    }
}

}

ModelBook::ModelBook(unsigned seed) : random_(seed)
{
    pages.push_back({.objectClass = Page, .id = thread().page->id, .background = thread().background->id});
    backgrounds.push_back({Background, thread().background->id});
    save();
}

// A check that throws in the middle of an attempt leaves the failure armed, and it would hit
// whatever runs next.
ModelBook::~ModelBook() { TestFailAllocation(0); }

void ModelBook::change(bool withFailures)
{
    // Set for this one change and put back at the end, also when a check throws.
    const Replaced failing(failing_, withFailures);
    // The choices come from the seeded generator, so a seed repeats its sequence. One more or one
    // less call of any shifts everything after it for that seed. The reference is good until pages
    // are added or removed.
    Thing& layer = goSomewhere();
    const bool undone = any(4) == 0;
    const size_t work = any(24);
    CAPTURE(work);
    if (work == 0)
        addPage();
    else if (work == 1)
        any(2) ? deletePage() : movePage();
    else if (work <= 6)
        addObject(layer, onBackground_ && any(3) == 0 ? RecordField : drawnClasses[any(std::size(drawnClasses))]);
    else if (work <= 8)
        deleteObject(layer, undone);
    else if (work <= 10)
        regroup(layer, undone);
    else if (work <= 12)
        rename(anyThingIn(layer), undone);
    else if (work <= 15)
        any(2) ? setNumber(anyThingIn(layer)) : setUserProperty(anyThingIn(layer));
    else if (work <= 18)
        giveScript(anyThingIn(layer));
    else if (work <= 21)
        forEach(layer, [&](Thing& thing) { any(2) ? setText(thing) : void(); });
    else
        setRecordText();
    verifyNumbers();
}

void ModelBook::addPages(int count)
{
    while (count-- > 0)
        addPage();
}

void ModelBook::addAllClasses()
{
    must(ask(CdbViewBkgnd, instance));
    addObject(backgroundOf(pages[shown_]), RecordField);
    // This also goes back from the background to the page, which the objects below need.
    setRecordText();
    for (const ObjectClass objectClass : drawnClasses) {
        addObject(pages[shown_], objectClass);
        // The reference stays good because nothing in the rest of the round adds a member.
        // Grouping, which would move members, waits until after the loop.
        Thing& made = pages[shown_].members.back();
        rename(made, false);
        setUserProperty(made);
        setNumber(made);
        giveScript(made);
        setText(made);
    }
    regroup(pages[shown_], false);
}

Status ModelBook::trySaveAs(const std::string& target, bool compact, int checkLevel) const
{
    const SaveAsRequest request{
        .path = target.c_str(), .overwrite = true, .compact = compact, .checkLevel = checkLevel};
    return ask(CdbFileSaveAs, instance, request).status();
}

void ModelBook::goOnWithCopy(bool compact)
{
    // Two names take turns, so the copy never goes over the file that is open: one.vlk is followed
    // by other.vlk, and any other name by one.vlk. The path is changed before revert, which then
    // reads the copy.
    const std::string target = pathInHome(path.ends_with("one.vlk") ? "other.vlk" : "one.vlk");
    must(Result<void>(trySaveAs(target, compact)));
    path = target;
    HCachePurge();
    revert();
}

void ModelBook::verify()
{
    // The quick checks come first, then each page with its background, then the store's own search
    // for problems. Afterwards the last page is shown and shown_ is its index, so a caller that
    // goes on working has to restore its place.
    verifyNumbers();
    REQUIRE(pageCount() == int(pages.size()));
    REQUIRE(get(*book(), Property::BackgroundCount) == ARG(backgrounds.size()));
    for (size_t i = 0; i < pages.size(); i++)
        verifyShown(i);
    std::string problems;
    const Status checked = findProblems(enter().file, &problems).status();
    REQUIRE(problems == "");
    REQUIRE(int(checked) == 0);
}

std::string ModelBook::anyText(size_t length)
{
    std::string text(length, ' ');
    // One character in six is a space. There are no quotes or line ends, so giveScript can put the
    // text between quotes.
    for (char& letter : text)
        letter = any(6) ? char('a' + any(26)) : ' ';
    return text;
}

Thing& ModelBook::backgroundOf(const Thing& page)
{
    // The background must be in the model: for an unknown id this would dereference the end of the
    // list.
    return *std::ranges::find(backgrounds, page.background, &Thing::id);
}

Thing& ModelBook::goSomewhere()
{
    shown_ = any(pages.size());
    show(int(shown_));
    onBackground_ = any(3) == 0;
    if (onBackground_)
        must(ask(CdbViewBkgnd, instance));
    return onBackground_ ? backgroundOf(pages[shown_]) : pages[shown_];
}

Thing& ModelBook::anyThingIn(Thing& container)
{
    std::vector<Thing*> all = {&container};
    forEach(container, [&](Thing& thing) { all.push_back(&thing); });
    return *all[any(all.size())];
}

Reference ModelBook::referenceTo(const Thing& thing) const
{
    // Pages and backgrounds are not looked up by id; the ones on show are taken. The thing must
    // therefore belong to the layer that goSomewhere or show has brought up.
    return thing.is(Page) ? shownPage() : thing.is(Background) ? background() : object(thing.objectClass, thing.id);
}

void ModelBook::insist(const Attempt& attempt)
{
    // With failures on, the first allocation fails, then the second, and so on until the attempt
    // succeeds. If three are needed and each failure is reported, it succeeds in the fourth round.
    // Callers change the model after the return, so verify compares with the state before the
    // attempt and finds half-done work. With failures off, the first attempt has to succeed. The
    // limit of 100 ends an attempt that cannot.
    for (int allocation = 1;; allocation++) {
        CAPTURE(allocation);
        TestFailAllocation(failing_ ? allocation : 0);
        const Status status = attempt();
        // verify allocates too and must not be hit by the failure.
        TestFailAllocation(0);
        if (status == Status::Ok)
            return;
        CAPTURE(int(status));
        REQUIRE((failing_ && allocation < 100));
        // verify goes through the pages and moves shown_, but the next attempt needs the same
        // page, or the same background, on show.
        const size_t page = shown_;
        verify();
        show(int(shown_ = page));
        if (onBackground_)
            must(ask(CdbViewBkgnd, instance));
    }
}

void ModelBook::addPage()
{
    const size_t place = any(pages.size() + 1);
    const bool newBackground = any(4) == 0;
    const Reference whole = book();
    // 0 asks for a new background; otherwise the page goes on the one that is shown.
    const OH under = newBackground ? 0 : thread().background->handle;
    insist([&] { return sendMessage(instance, *whole, StoreMessage::NewPage, under, place).status(); });
    show(int(shown_ = place));
    if (newBackground)
        backgrounds.push_back({Background, thread().background->id});
    pages.insert(pages.begin() + long(place),
                 {.objectClass = Page, .id = thread().page->id, .background = thread().background->id});
}

void ModelBook::deletePage()
{
    const size_t place = any(pages.size());
    // The shown page is spared. As the only page is also the shown one, the book keeps at least
    // one page.
    if (place == shown_)
        return;
    const Reference whole = book();
    PagePlace where;
    insist([&] { return sendMessage(instance, *whole, StoreMessage::DeletePage, pages[place].id, &where).status(); });
    pages.erase(pages.begin() + long(place));
    // A background goes with its last page, in the book as in the model.
    backgrounds.remove_if([&](const Thing& b) { return !std::ranges::count(pages, b.id, &Thing::background); });
}

void ModelBook::movePage()
{
    // The target counts after the page has been taken out: with A, B, C, moving 0 to 2 gives B, C,
    // A. Both may be equal.
    const size_t from = any(pages.size()), to = any(pages.size());
    const Reference whole = book();
    insist([&] { return sendMessage(instance, *whole, StoreMessage::MovePage, from, to).status(); });
    Thing moved = std::move(pages[from]);
    pages.erase(pages.begin() + long(from));
    pages.insert(pages.begin() + long(to), std::move(moved));
}

void ModelBook::addObject(Thing& layer, ObjectClass objectClass)
{
    std::vector<POINT> points = {{300, 300}, {1500 + int(any(3000)), 1500}};
    if (objectClass == IrregularPolygon || objectClass == AngledLine || objectClass == Curve
        || objectClass == ObjectClass::Arc || objectClass == ObjectClass::Pie)
        points.push_back({600, 2400});
    if (objectClass == Curve)
        points.push_back({150, 2700});
    const OBJATTRS attributes = plainAttributes();
    uint32_t id = 0;
    insist([&] {
        TRY_SET(id,
                objectClass == PaintObject ? tryPlaceBitmap(*this, testDib(any(2) ? 1 : 24, any(2) ? 9 : 90))
                    : objectClass == Picture
                    ? tryPlaceDrawing(*this)
                    : ask(CdbNewObject, instance, objectClass, uint16_t(points.size()), points.data(), &attributes, 0));
        return Status::Ok;
    });
    layer.members.push_back({objectClass, id});
}

void ModelBook::deleteObject(Thing& layer, bool undone)
{
    if (layer.members.empty())
        return;
    const auto gone = layer.members.begin() + long(any(layer.members.size()));
    select({gone->id});
    const OP object = at(gone->id);
    // The order is saved while the object is still in it, since undo has to bring the object back
    // to its place. The model is touched after the possible undo, so an undone deletion must leave
    // the book equal to it.
    auto order = must(saveOrderForUndo(&thread(), nullptr));
    must(sendMessage(this->layer(), StoreMessage::RemoveObject, nearOffsetOf(object)));
    removeContentsOfObject(object);
    recordOrderForUndo(&thread(), UndoType::Clear, std::move(order));
    if (undone)
        return undo();
    // forEach skips its container, so the object is wrapped to be visited along with its members.
    // A record field may be deleted directly or inside a group, and its texts then vanish from
    // every page on this background.
    Thing holder{.members = {*gone}};
    forEach(holder, [&](Thing& thing) {
        for (Thing& page : pages)
            if (thing.is(RecordField) && page.background == layer.id)
                page.recordTexts.erase(thing.id);
    });
    layer.members.erase(gone);
}

// Neighbours become a group in their place; a group gives its place to its members.
void ModelBook::regroup(Thing& layer, bool undone)
{
    if (layer.members.size() < 3)
        return;
    // The last member is never chosen, so first[1] exists: with three members, first is 0 or 1.
    // Grouping takes two neighbours, either of which can leave a nested group if the second is
    // one; ungrouping takes the group alone.
    const auto first = layer.members.begin() + long(any(layer.members.size() - 1));
    const bool ungroups = first->is(Group);
    const Ids chosen = ungroups ? Ids{first->id} : Ids{first[0].id, first[1].id};
    insist([&] {
        select(chosen);
        return command(ungroups ? SelectCommand::Ungroup : SelectCommand::Group).status();
    });
    if (undone)
        return undo();
    // Copied before the erase below, which destroys the members it is taken from. After grouping,
    // the new group is the selection, which gives its id.
    const std::vector<Thing> replacement = ungroups
        ? first->members
        : std::vector<Thing>{{.objectClass = Group, .id = selected()[0], .members = {first, first + 2}}};
    layer.members.insert(layer.members.erase(first, first + long(chosen.size())), replacement.begin(),
                         replacement.end());
}

void ModelBook::rename(Thing& thing, bool undone)
{
    const std::string name = any(5) ? "name" + std::to_string(++names_) + std::string(any(20), 'x') : "";
    const Reference target = referenceTo(thing);
    // Only changes to what is selected are recorded.
    if (undone && !thing.is(Page) && !thing.is(Background) && isLayer(ownerOf(at(thing.id)))) {
        select({thing.id});
        setSelected(Property::Name, name.c_str());
        return undo();
    }
    insist([&] { return setProperty(instance, *target, Property::Name, name.c_str()).status(); });
    thing.name = name;
}

void ModelBook::setUserProperty(Thing& thing)
{
    // The lengths run from empty to more than 16 bits can count.
    constexpr size_t lengths[] = {0, 5, 40, 900, 3000, 70'000};
    const char* const name = propertyNames[any(std::size(propertyNames))];
    const std::string value = anyText(lengths[any(std::size(lengths))]);
    const auto request = USERPROPREQ::ofBytes(name, value.data(), value.size());
    const Reference target = referenceTo(thing);
    insist([&] { return setProperty(instance, *target, Property::UserProperty, &request).status(); });
    thing.properties[name] = value;
}

void ModelBook::setNumber(Thing& thing)
{
    ENVPACKET packet;
    const int number = ++names_;
    auto request = USERPROPREQ::ofValue(&packet, "number", makeValue(KindInteger, uint32_t(number)));
    const Reference target = referenceTo(thing);
    // Half the time the property is removed first. The place where the old number was kept must
    // then report that it is gone, as a reader would otherwise go on using it.
    if (any(2)) {
        auto none = USERPROPREQ::ofValue(&packet, "number");
        set(*target, Property::UserProperty, &none);
        REQUIRE(!places_[thing.number].isThere());
    }
    insist([&] { return setProperty(instance, *target, Property::UserProperty, &request).status(); });
    get(*target, Property::UserProperty, &request);
    // exchange stores the new number and hands back the old one, whose place is forgotten in the
    // same step.
    places_.erase(std::exchange(thing.number, number));
    places_[number] = request.number;
    // With failing allocations the number can be set although no place for it could be had.
    REQUIRE((failing_ || request.number.isThere()));
}

// Running scripts read and write them there without another look at the book.
void ModelBook::verifyNumbers()
{
    std::set<int> all;
    const auto note = [&](Thing& thing) { all.insert(thing.number); };
    for (Thing& page : pages)
        note(page), forEach(page, note);
    for (Thing& background : backgrounds)
        note(background), forEach(background, note);
    // A place may be gone, but one that still answers must hold its own number, and that number
    // must belong to a thing in the model. A place that outlives its deleted thing fails the
    // second check.
    for (const auto& [number, place] : places_)
        if (place.isThere()) {
            REQUIRE(integerOf(place.value()) == number);
            REQUIRE(all.contains(number));
        }
}

// Long ones become resources, and those that want to hear of messages are listed in their layer.
void ModelBook::giveScript(Thing& thing)
{
    const Reference target = referenceTo(thing);
    const bool listens = !thing.is(Page) && !thing.is(Background) && any(2);
    std::string text = (listens ? "notifyBefore m" : "to handle m") + std::to_string(any(3)) + "\r\n";
    // Three scripts in four have up to 5 lines, the others 60. A line takes 48 bytes with its
    // quotes and line end, so the long ones have 2,880 bytes and more.
    for (size_t lines = any(4) ? any(6) : 60; lines > 0; lines--)
        text += "get \"" + anyText(40) + "\"\r\n";
    const Script script(*target, text + "end");
    // One time in four the script is taken away. given may refer to script, which has to live
    // until its bytes are noted.
    const SCRIPTDATA none, &given = any(4) ? script : none;
    insist([&] { return setProperty(instance, *target, Property::Script, &given).status(); });
    thing.script = bytesOf(given);
}

void ModelBook::setText(Thing& thing)
{
    if (!thing.is(Field) && !thing.is(Button) && !thing.is(ComboBox))
        return;
    // At least 10 characters, so the range from 2 and 5 for the hotword below lies within the
    // text.
    const std::string text = anyText(10 + any(thing.is(Field) ? 900 : 90));
    const Reference target = referenceTo(thing);
    insist([&] { return setProperty(instance, *target, textPropertyOf(thing), text.c_str()).status(); });
    thing.text = text;
    // Setting the text drops the hotwords that were in it.
    thing.hotword = "";
    if (!thing.is(Field) || any(2))
        return;
    const auto id = uint32_t(set(*target, Property::MakeHotword, MAKELONG(2, 5)));
    thing.hotword = "hot" + std::to_string(++names_);
    set(*object(Hotword, id), Property::Name, thing.hotword.c_str());
}

void ModelBook::setRecordText()
{
    show(int(shown_));
    // Record texts belong to a page, so the page is shown instead of its background, and a
    // repeated attempt has to return there as well.
    onBackground_ = false;
    forEach(backgroundOf(pages[shown_]), [&](Thing& thing) {
        if (!thing.is(RecordField))
            return;
        const std::string text = anyText(10 + any(500));
        const Reference field = object(RecordField, thing.id);
        insist([&] { return setProperty(instance, *field, Property::Text, text.c_str()).status(); });
        pages[shown_].recordTexts[thing.id] = text;
        // The model does not note this hotword; read looks for hotwords in fields alone, so it is
        // left to the search for problems.
        if (any(2))
            set(*field, Property::MakeHotword, MAKELONG(2, 5));
    });
}

Thing ModelBook::read(OP record, BookClient& client) const
{
    Thing thing{classOf(record), isLayer(record) ? layerOf(record).id : scriptedOf(record).id, nameOfRecord(record)};
    SCRIPTDATA script;
    must(getProperty(record, Property::Script, &script));
    thing.script = bytesOf(script);
    freeScriptData(&script);
    for (const char* const name : propertyNames) {
        std::string& value = thing.properties[name];
        // The size is asked first because the request gets a buffer of fixed length.
        value.resize(size_t(must(getProperty(record, Property::UserPropertySize, name))));
        auto request = USERPROPREQ::ofBytes(name, value.data(), value.size());
        must(getProperty(record, Property::UserProperty, &request));
    }
    auto number = USERPROPREQ::ofValue(&client, "number");
    must(getProperty(record, Property::UserProperty, &number));
    // A thing without the property counts as number 0, which setNumber never gives out.
    thing.number = number.value == emptyValue ? 0 : integerOf(number.value);
    if (thing.is(Button) || thing.is(ComboBox) || thing.is(Field))
        thing.text = client.textOf(VALUE{uint32_t(must(getProperty(record, textPropertyOf(thing), &client)))});
    if (thing.is(Field)) {
        // Names are joined, so a hotword that was lost or left over changes the text. The model
        // has at most one per field.
        for (const HotwordListEntry& entry : hotwordListOf(record))
            thing.hotword += nameOfRecord(ObjNearToOP(record, entry.hotword));
    } else if (isLayer(record) || isGroup(record)) {
        for (const OP member : must(objectsOfContainer(record)))
            thing.members.push_back(read(member, client));
    }
    return thing;
}

void ModelBook::verifyShown(size_t index)
{
    CAPTURE(index);
    show(int(shown_ = index));
    BookClient client(*this);
    Thing under = read(enter().background, client), page = read(enter().page, client);
    // read sees one record and its members. The background of the page and the texts of its record
    // fields are added here, the latter through the fields while this page is on show.
    page.background = under.id;
    forEach(under, [&](Thing& thing) {
        if (thing.is(RecordField))
            page.recordTexts[thing.id] =
                client.textOf(VALUE{uint32_t(get(*object(RecordField, thing.id), Property::Text, &client))});
    });
    REQUIRE(describe(page) == describe(pages[index]));
    REQUIRE(describe(under) == describe(backgroundOf(pages[index])));
}
