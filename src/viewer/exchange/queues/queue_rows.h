#pragma once

#include "database/client_dataset.h"

// The row of a queue by its "ID", wherever the user is. 0: it is gone.
inline TkivClientDataSet::TBookmark RowWithID(TkivClientDataSet &queue, int id)
{
    TkivClientDataSet::TBookmark row = 0;
    queue.WithEachRecord([&] {
        if (queue.FieldByName("ID").AsInteger() == id)
            row = queue.Bookmark();
    });
    return row;
}
