#pragma once

#include <QString>

#include <filesystem>
#include <system_error>
#include <vector>

// Old media have names in older code pages. Qt reads names as UTF-8 alone: it loses the others, and can
// open no such file.

struct TFilesBelow {
    struct TUnreadable {
        std::filesystem::path Folder;
        std::error_code Error;
    };

    std::vector<std::filesystem::path> Files; // in order of their names
    std::vector<TUnreadable> Unreadable;
};

// Of the folder and those in it. Links to folders are not followed: one that leads upwards would never end.
TFilesBelow ListFilesBelow(const std::filesystem::path &folder);

QString NameForPeople(const std::filesystem::path &path);

// A name by which Qt opens the file, as long as this lives.
class TOpenableName {
public:
    explicit TOpenableName(const std::filesystem::path &file);
    ~TOpenableName();
    TOpenableName(const TOpenableName &) = delete;
    TOpenableName &operator=(const TOpenableName &) = delete;

    const QString &Name() const { return FName; }

private:
    QString FName;
    bool FIsLink = false;
};
