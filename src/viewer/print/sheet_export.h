#pragma once

class QString;
class TPrintSheets;

// Asks for a name and writes each sheet to a picture file: "scan01.jpg", "scan02.jpg"...
void ExportSheets(const TPrintSheets &sheets);
// Asks before it replaces files. A single sheet has the name as it is.
void SaveSheets(const TPrintSheets &sheets, const QString &fileName);
