// Types of the locals that have none: taken from what a handler stores in them, and
// then from where it reads them. A native type spares the machine the script values;
// where uses disagree the variable stays one.
//
// A text stays a text, for "01067" and 1067 are not the same to a reader.

#include "compiler/inner/conversions.h"
#include "compiler/inner/nodes.h"
#include "compiler/inner/tree.h"

namespace compiler {
namespace {

bool isInferred(const VariableDescriptor& variable)
{
    return variable.isLocal() && !variable.imported && !variable.typed && !variable.isArray();
}

// Its own name is what it holds at first.
bool keepsName(const VariableDescriptor& variable) { return !variable.declared && !variable.firstGroup->first->store; }

bool holds(int id, int other)
{
    const auto boundsOf = [](const ValueTypeDescriptor& type) {
        const int64_t half = type.bytes == 2 ? INT16_MAX : INT32_MAX;
        return std::pair(type.range == Range::Signed ? -half - 1 : 0,
                         type.range == Range::Signed || type.range == Range::NonNegative ? half : 2 * half + 1);
    };
    const auto [least, most] = boundsOf(valueType(id));
    const auto [otherLeast, otherMost] = boundsOf(valueType(other));
    return least <= otherLeast && most >= otherMost;
}

// The type of a variable that gets values of both.
int join(int type, int other)
{
    if (type == type::Void || other == type::Void)
        return type + other;
    const int a = std::abs(type), b = std::abs(other);
    if (a == b || valueType(a).family != TypeClass::Integer || valueType(b).family != TypeClass::Integer)
        return commonType(type, other);
    for (const int color : {+type::Color, +type::RgbColor})
        if (a == color || b == color)
            return type::Value;
    for (const int id : {a, b, +type::Long})
        if (holds(id, a) && holds(id, b))
            return -id;
    return -type::Number;
}

// What the variables can get, also by way of each other.
void findStoredTypes(const CompileUnit& unit)
{
    std::vector<std::pair<VariableDescriptor*, const VariableDescriptor*>> copies;
    for (VariableDescriptor& variable : unit.variables) {
        if (!isInferred(variable) || !variable.firstGroup)
            continue;
        variable.storedType = keepsName(variable) ? type::Value : type::Void;
        for (const ReferenceGroup* group = variable.firstGroup; group; group = group->next) {
            for (const VariableReference* use = group->first; use; use = use->next) {
                if (use->copied)
                    copies.emplace_back(&variable, use->copied);
                else if (use->store)
                    variable.storedType = int16_t(join(variable.storedType, use->type));
            }
        }
    }
    for (bool changed = true; changed;) {
        changed = false;
        for (const auto& [to, from] : copies) {
            const auto type = int16_t(join(to->storedType, from->storedType));
            changed |= std::exchange(to->storedType, type) != type;
        }
    }
}

class Inference {
public:
    // Of a variable that was used somewhere.
    int typeOf(const VariableDescriptor& variable)
    {
        forcesValue_ = keepsName(variable);
        int type = forcesValue_ ? type::Value : type::Void;
        for (ReferenceGroup* group = variable.firstGroup; group && type != type::Value; group = group->next) {
            group->type = int16_t(typeOf(*group));
            type = join(type, group->type);
            if (forcesValue_)
                type = type::Value;
        }
        if (type == type::Value)
            return type;
        // What is never stored remains "no value", which no native type can hold.
        return stores_ ? decide(type) : reads_[type::Stack] ? type::Stack : type::Value;
    }

private:
    struct Candidate {
        int type;
        int reads;
    };

    int typeOf(const ReferenceGroup& group)
    {
        int stored = type::Void;
        stores_ += group.stores;
        for (const VariableReference* use = group.first; use; use = use->next) {
            forcesValue_ |= use->forcesValue;
            if (!use->store) {
                countRead(use->readsListItem ? +type::Stack : use->type);
                continue;
            }
            const int type = use->copied ? use->copied->storedType : use->type;
            changesInLoop_ |= valueType(type).family == TypeClass::String && group.inLoop;
            stored = join(stored, type);
        }
        return stored == -type::String ? +type::String : stored;
    }

    void countRead(int type)
    {
        // A copy takes whatever there is.
        if (type == type::Void)
            return;
        const int id = std::abs(type);
        if (!reads_[size_t(id)]++)
            readTypes_[size_t(readTypeCount_++)] = uint8_t(id);
    }

    // Stored: the type that can hold all that is stored; Void when that tells nothing.
    int decide(int stored)
    {
        // A text that changes in a loop would become a list and a text again each time.
        const bool isList = reads_[type::Stack] && !changesInLoop_;
        std::array<Candidate, 5> candidates;
        int count = 0, agreeing = 0, disagreeing = 0;
        std::sort(readTypes_.begin(), readTypes_.begin() + readTypeCount_);
        for (int n = 0; n < readTypeCount_; n++) {
            const int id = readTypes_[size_t(n)], reads = reads_[size_t(id)];
            if (stored != type::Void && commonType(stored, id) == stored) {
                agreeing += reads;
                continue;
            }
            disagreeing += reads;
            if (count == int(candidates.size()))
                continue;
            int at = count++;  // the one that is read most comes first
            for (; at && candidates[size_t(at - 1)].reads < reads; at--)
                candidates[size_t(at)] = candidates[size_t(at - 1)];
            candidates[size_t(at)] = {id, reads};
        }
        int type = stored;
        if (count && type == type::Void)
            type = candidates[0].type;
        for (int n = 0; n < count; n++) {
            const int common = commonType(type, candidates[size_t(n)].type);
            if (common < 0) {
                type = commonType(type, common);
                agreeing += reads_[size_t(-common)];
                disagreeing -= reads_[size_t(-common)];
            }
        }
        if (disagreeing > agreeing)
            type = type::Value;
        if (type < 0)
            return type;
        return isList ? +type::Stack : type == type::Void || type == type::String ? +type::Value : type;
    }

    std::array<int, 128> reads_{};          // by type, in either form
    std::array<uint8_t, 128> readTypes_{};  // those that occur
    int readTypeCount_ = 0;
    int stores_ = 0;
    bool forcesValue_ = false;
    bool changesInLoop_ = false;
};

}

void inferTypes(CompileUnit& unit)
{
    if (unit.infersTypes)
        findStoredTypes(unit);
    for (VariableDescriptor& variable : unit.variables) {
        if (!variable.isLocal() || variable.imported)
            continue;
        if (isInferred(variable)) {
            const bool known = unit.infersTypes && variable.firstGroup;
            setType(variable, known ? Inference().typeOf(variable) : +type::Value);
        }
        for (const ReferenceGroup* group = variable.firstGroup; group; group = group->next) {
            for (const VariableReference* use = group->first; use; use = use->next)
                static_cast<VariableNode*>(use->node)->setType(variable.type);
        }
    }
}

}
