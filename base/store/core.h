// What all files of the store's core share: the tables that give out handles, and
// the upkeep of the current context.
#pragma once

#include "base/model/context.h"
#include "base/store/trust.h"

namespace base {

// Records named by the numbers from 1 to `highest`. A number is not soon used
// again, so that a stale handle finds nothing.
template<class Record, uint16_t highest = 0xFFFF> class Numbered {
public:
    Record* find(uint16_t number) const { return number <= highest ? records_[number] : nullptr; }

    // A new record and its number.
    Result<std::pair<Record*, uint16_t>> make()
    {
        TRY_SET(const uint16_t number, findFree());
        records_[number] = new Record();
        return std::pair(records_[number], number);
    }

    void erase(uint16_t number)
    {
        delete std::exchange(records_[number], nullptr);
        count_--;
    }

    // Whoever knows the one by its number knows the other from now on, and the other way round.
    void exchange(Record& one, Record& other)
    {
        std::swap(records_[one.number], records_[other.number]);
        std::swap(one.number, other.number);
    }
    // The number names the other besides its own, and the one gets a new number.
    Result<uint16_t> passOn(Record& one, Record& other)
    {
        TRY_SET(const uint16_t fresh, findFree());
        records_[fresh] = &one;
        records_[one.number] = &other;
        return std::exchange(one.number, fresh);
    }
    void passFurther(uint16_t number, Record& other) { records_[number] = &other; }
    void eraseFurther(uint16_t number)
    {
        records_[number] = nullptr;
        count_--;
    }

private:
    Result<uint16_t> findFree()
    {
        if (count_ == highest)
            return Status::TableFull;
        do
            last_ = last_ % highest + 1;
        while (records_[last_]);
        count_++;
        return last_;
    }

    // Not freed at the end of the process: clients give references back until then.
    Record* records_[highest + 1] = {};
    uint16_t last_ = 0, count_ = 0;
};

extern bool isStarted;
// While it is not 0, only this handle may enter.
extern CDBID lockHolder;

// `answer` for functions whose failure is not 0.
template<class T, class Work> T answerOr(STATUS* status, T failed, Work&& work)
{
    const T value = answer(status, work);
    return *status ? failed : value;
}

// ... and for those that answer 1 or 0.
template<class Work> int answerDone(STATUS* status, Work&& work)
{
    answer(status, [&]() -> Result<void> { return statusOf(work()); });
    return *status == 0;
}

// The thread record of a handle that may enter.
Result<THREADREC*> checkHandle(CDBID handle, HandleKind kind);
// Makes it current, but not its book or what it shows: these may be gone.
Result<THREADREC*> enterThread(CDBID handle, HandleKind kind = HandleKind::Either);

// Out of the current context and all that are saved.
void forgetInstance(const CDBINSTANCE& instance);
void forgetThread(const THREADREC& thread);
void forgetBook(const BookEntry& book);
// Before its record is let go. Saved contexts keep the entry, and load it again.
void forgetRecord(const LAYERENTRY& layer);
// Whether any context works with its record.
bool isInContext(const LAYERENTRY& layer);
void replaceInContexts(const CLASSTABLE* old, CLASSTABLE* table);

// The display deletes it with the last instance.
void ensureGreyPen();

}
