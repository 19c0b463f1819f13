#pragma once

#include "image_model/image/isobr.h"

#include <filesystem>

// Imported files of a folder that is to be emptied. Each stays until the databases have its image:
// nobody else may have it. One with more pages than that stays for good, under a name that no import takes
// again: its image would come into the next patient's study.
class TFilesToDelete {
public:
    struct TFile {
        TFile(std::filesystem::path name, std::filesystem::path folder);
        bool IsUnchanged() const; // a device can have written another one under the name

        std::filesystem::path Name, Folder; // the folder itself stays
        std::uintmax_t Size;
        std::filesystem::file_time_type Written;
        std::weak_ptr<TIsobr> Image;
        bool HasMorePages = false; // than the image
    };

    void Add(std::vector<TFile> files);
    void DeleteSaved(); // and the folders that are empty then

private:
    std::vector<TFile> FFiles;
};
