// The record fields that a report can print.

#include "runtime/printing/printreport.h"

#include "base/tables/objectclass.h"
#include "base/tables/storemessage.h"
#include "pcode/property.h"
#include "platform/text.h"
#include "runtime/shared/environment.h"
#include "runtime/shared/references.h"
#include "runtime/shared/storecalls.h"
#include "runtime/shared/viewer.h"

namespace runtime {

std::optional<std::vector<ReportField>> CollectReportFields()
{
    const VALUE background = currentViewer().bkgndRef;
    const std::optional<ARG> count = storeSend(background, StoreMessage::CountRecordFields);
    if (count == 0)
        raiseError(SeverityNumber, Status::NoRecordFields);
    if (!count || count == 0)
        return std::nullopt;
    std::vector<ReportField> fields;
    for (ARG index = 0; index < *count; index++) {
        const std::optional<ARG> id = storeSend(background, StoreMessage::GetRecordFieldId, index);
        VALUE made;
        if (!id || !MakeGraphicRefVALUE(&made, background, ObjectClass::RecordField, ObjectBy::Id, *id))
            return std::nullopt;
        const Reference field(made);
        RECT bounds;
        if (!storeGet(*field, Property::Bounds, &bounds))
            return std::nullopt;
        ReportField& entry = fields.emplace_back();
        entry.id = uint32_t(*id);
        entry.bounds = entry.column = ShortRect::of(bounds);
        ReportFieldName(*field, entry);
    }
    return fields;
}

void ReportFieldName(VALUE field, ReportField& entry)
{
    std::ranges::fill(entry.nameBytes, 0);
    (void)getProperty(0, field, Property::Name, entry.nameBytes, sizeof entry.nameBytes);
    entry.flags = *entry.nameBytes ? ReportField::ownName : 0;
    if (!*entry.nameBytes)
        CopyText(entry.nameBytes, sizeof entry.nameBytes, Format("ID %lu", entry.id));
}

}
