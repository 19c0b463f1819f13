/*
 * Prepares a print job for the tests: 8-bit grey pictures numbered from 0 at each call, and
 * settings whose called title, film size and medium agree with the printer that TPrintScp
 * configures.
 */
#pragma once

#include "store_scp.h"

#include "dicom/object_list/datasets.h"
#include "network/printing/print_client.h"

inline void AddFilms(TDicomDatasets &films, int count)
{
    for (int i = 0; i < count; ++i)
        films.Add(Picture(i, {.Name = "grey", .Allocated = 8, .Stored = 8}));
}

inline TDicomPrintSettings SettingsFor(int port)
{
    TDicomPrintSettings settings;
    settings.Host = "127.0.0.1";
    settings.Port = port;
    settings.CallingAETitle = "VIEWER";
    settings.CalledAETitle = "PRINTER";
    settings.FilmOrientation = "PORTRAIT";
    settings.FilmSizeID = "14INX17IN";
    settings.MediumType = "BLUE FILM";
    return settings;
}
