/*
 * Runs the printer program dcmprscp with a temporary folder as its database and finds the results
 * there by the masks of their names. Arguments writes the configuration for both uses: with the
 * printer's own port when it starts, and with the receiver's port when ForwardTo sends the films
 * on.
 */
#pragma once

#include "peer_program.h"

#include "platform/files/byte_stream.h"
#include "support/programs.h"

#include <QDirIterator>
#include <QTemporaryDir>

// A film printer of another maker. What it prints becomes an image in its folder.
class TPrintScp {
public:
    TPrintScp() : FProgram("dcmprscp", [this](int port) { return Arguments(port); }) {}

    int Port() const { return FProgram.Port(); }
    // One for each film, in no order.
    QStringList Films() const { return Files("HG_*.dcm"); }
    // Sends all films on to another printer.
    void ForwardTo(int port) const { RunProgram("dcmprscu", Arguments(port) + Files("SP_*.dcm")); }

private:
    QStringList Files(const QString &mask) const
    {
        QStringList names;
        for (QDirIterator files(FFolder.path(), {mask}, QDir::Files); files.hasNext();)
            names.append(files.next());
        return names;
    }
    QStringList Arguments(int port) const
    {
        // The port is part of the name, so forwarding to another port leaves the running printer's
        // configuration alone.
        const QString name = FFolder.filePath(QString::number(port) + ".cfg");
        TFileStream file(name, TFileMode::Create);
        const std::string text =
            "[[GENERAL]]\n[DATABASE]\nDirectory = " + FFolder.path().toStdString()
            + "\n[[COMMUNICATION]]\n[PRINTER]\nType = LOCALPRINTER\n"
              "Hostname = 127.0.0.1\nAetitle = PRINTER\nPort = "
            + std::to_string(port)
            + "\nDisplayFormat = 1,1\\2,1\nFilmSizeID = 14INX17IN\nMediumType = BLUE FILM\n"
              "FilmDestination = BIN_1\nMagnificationType = CUBIC\n"
              "SmoothingType = NORMAL\nSupportsTrim = true\n";
        file.Write(text.data(), text.size());
        return {"-c", name, "-p", "PRINTER"};
    }

    // Must stay ahead of FProgram, whose constructor calls Arguments and so needs the folder; the
    // folder also outlives the process that writes into it.
    QTemporaryDir FFolder;
    TPeerProgram FProgram;
};
