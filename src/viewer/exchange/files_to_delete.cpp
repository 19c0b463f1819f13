/*
 * Keeps a list of files and clears away those whose images have been saved. Entries whose image is
 * not saved yet wait for the next DeleteSaved; the others leave the list, whether or not their
 * file could be removed. A file that changed since it was listed stays on the disk.
 */
#include "viewer/exchange/files_to_delete.h"

#include <system_error>

namespace fs = std::filesystem;

namespace {

void KeepFromImports(const fs::path &file)
{
    // An a.dcm gets this suffix, and if that name is taken, the suffix followed by (2), (3) and so
    // on. A failed rename is ignored and leaves the file under its old name.
    const fs::path first = fs::path(file) += ".импортирован частично";
    fs::path name = first;
    std::error_code failure;
    for (int number = 2; fs::exists(name, failure); ++number)
        name = fs::path(first) += " (" + std::to_string(number) + ')';
    fs::rename(file, name, failure);
}

} // namespace

TFilesToDelete::TFile::TFile(fs::path name, fs::path folder)
    : Name(std::move(name)), Folder(std::move(folder))
{
    // With an error code, a missing file does not throw but gives fixed values for size and time.
    std::error_code missing;
    Size = fs::file_size(Name, missing);
    Written = fs::last_write_time(Name, missing);
}

bool TFilesToDelete::TFile::IsUnchanged() const
{
    // A new snapshot of the same name is taken and compared with the stored one.
    const TFile now(Name, Folder);
    return now.Size == Size && now.Written == Written;
}

void TFilesToDelete::Add(std::vector<TFile> files)
{
    std::ranges::move(files, std::back_inserter(FFiles));
}

void TFilesToDelete::DeleteSaved()
{
    std::erase_if(FFiles, [](const TFile &file) {
        const IIsobr image = file.Image.lock();
        if (image && !image->IsSavedBD())
            return false;
        // When the image no longer exists, nothing tells whether it was saved, so its file is
        // kept.
        if (!image || !file.IsUnchanged())
            return true;
        std::error_code failure;
        // A file with more pages is renamed instead of deleted. After a deletion, emptied folders
        // go too: for in/a/b/f.dcm with the folder in, b is removed and then a. Removing a folder
        // that is not empty fails, which ends the loop, and the starting folder itself stays.
        if (file.HasMorePages)
            KeepFromImports(file.Name);
        else if (fs::remove(file.Name, failure))
            for (fs::path below = file.Name.parent_path();
                 below != file.Folder && fs::remove(below, failure);)
                below = below.parent_path();
        return true;
    });
}
