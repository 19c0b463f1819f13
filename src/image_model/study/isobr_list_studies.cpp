/*
 * Registers the studies of the images and hands them out, sorted by serial number under
 * FProtocolLock. The FindAdd methods differ only in what makes two studies the same and how a new
 * one is built; FindAddStudy does the searching and inserting for them. The first entry therefore
 * has the lowest number and counts as the current study, and the last has the highest, from which
 * new numbers follow.
 */
#include "image_model/study/isobr_list.h"
#include "platform/binary_search.h"

#include <algorithm>

// The studies of the loaded images.

namespace {

// Studies of several lists can have one serial number.
bool IsStudy(const TImagesProtocolData2 &study, const TProtocolLoadDB_ID &id)
{
    return study.DatabaseID == id.DatabaseID && study.NumberKartProt == id.CardID
           && study.NumberIsslProt == id.ProtocolID && study.ProtocolType == id.ProtocolType;
}

} // namespace

// A new study opens its folder, for which it may have to wait: not under the lock.
template <class TMatches, class TMake>
IProtocolItem TIsobrList::FindAddStudy(TMatches &&matches, TMake &&make)
{
    const auto find = [&]() -> IProtocolItem {
        const auto found = std::ranges::find_if(FProtocolList, matches);
        return found == FProtocolList.end() ? nullptr : *found;
    };
    {
        const std::scoped_lock lock(FProtocolLock);
        if (IProtocolItem known = find())
            return known;
    }
    // Another thread may add the same study while this one is made. The second search then finds
    // it, and the one made here is dropped; declared before the lock, it is destroyed after the
    // lock is released.
    IProtocolItem made = make();
    const std::scoped_lock lock(FProtocolLock);
    if (IProtocolItem known = find())
        return known;
    int index = 0;
    if (BinarySearchList(
            FProtocolList,
            [&](const IProtocolItem &study) {
                // The difference is taken in 64 bits, as two int numbers far apart could overflow
                // and turn the order round.
                return std::int64_t{study->SerialNumber()} - made->SerialNumber();
            },
            index))
        ++index;
    FProtocolList.insert(FProtocolList.begin() + index, made);
    return made;
}

IProtocolItem TIsobrList::FindAddProtocol(const TImagesProtocolData2 &data, int serialNumber)
{
    return FindAddStudy([=](const IProtocolItem &study) { return study->SerialNumber() == serialNumber; },
                        [&] { return std::make_shared<TProtocolItem>(data, serialNumber); });
}

IProtocolItem TIsobrList::FindAddProtocol(const TImagesProtocolID &id, const TProtocolDataImageLoad &data,
                                          int serialNumber)
{
    return FindAddStudy([=](const IProtocolItem &study) { return study->SerialNumber() == serialNumber; },
                        [&] { return std::make_shared<TProtocolItem>(id, data, serialNumber); });
}

IProtocolItem TIsobrList::FindAddProtocol(const IProtocolItem &protocol)
{
    // The study exists already, so it is compared by pointer and nothing is built. It must not be
    // null, as its serial number is read on insertion.
    return FindAddStudy([&](const IProtocolItem &study) { return study == protocol; },
                        [&] { return protocol; });
}

IProtocolItem TIsobrList::FindAddProtocol(const TProtocolLoadDB_ID &id, const TLoadImageProtocolData &data)
{
    return FindAddStudy(
        [&](const IProtocolItem &study) {
            return study->SerialNumber() == id.IndexNumber && IsStudy(study->ProtocolData(), id);
        },
        [&] { return std::make_shared<TProtocolItem>(id, data); });
}

IProtocolItem TIsobrList::FindAddProtocolStudyUID(const TImagesProtocolData2 &data)
{
    return FindAddStudy(
        [&](const IProtocolItem &study) {
            const TImagesProtocolData2 &known = study->ProtocolData();
            if (known.StudyUID != data.StudyUID || known.DatabaseID != data.DatabaseID)
                return false;
            // Here the UIDs are equal, perhaps both empty. Empty ones prove nothing, so then a
            // known name, the birth date and the time of the study have to agree.
            return !data.StudyUID.isEmpty()
                   || (!data.PatientName.isEmpty() && known.PatientName == data.PatientName
                       && known.PatientDateOfBirth == data.PatientDateOfBirth
                       && known.DateTimeIssl == data.DateTimeIssl);
        },
        [&] { return std::make_shared<TProtocolItem>(data, GetMaxSerialNumberProtocol() + 1); });
}

int TIsobrList::GetMaxSerialNumberProtocol() const
{
    const std::scoped_lock lock(FProtocolLock);
    // The list is sorted, so the last entry has the highest number: 1, 2, 5 give 5, and a new
    // study added by UID gets 6.
    return FProtocolList.empty() ? 0 : FProtocolList.back()->SerialNumber();
}

IProtocolItem TIsobrList::ProtocolCurr() const
{
    const std::scoped_lock lock(FProtocolLock);
    return FProtocolList.empty() ? nullptr : FProtocolList.front();
}

QString TIsobrList::PatientNameCurr() const
{
    return ShownPatientName(ProtocolCurr());
}

int TIsobrList::ProtocolCount() const
{
    const std::scoped_lock lock(FProtocolLock);
    return static_cast<int>(FProtocolList.size());
}

IProtocolItem TIsobrList::GetProtocolItem(int index) const
{
    const std::scoped_lock lock(FProtocolLock);
    // The index has to be below ProtocolCount, and other threads can change that count between the
    // two calls.
    return FProtocolList[index];
}

void TIsobrList::DeleteEmptyStudy(const IProtocolItem &study)
{
    const IProtocolItem kept = study; // it closes its files when it goes: not under the lock
    // Both lists have to stand still for the check and the erase. scoped_lock takes the two
    // mutexes without a deadlock, whatever order other threads take them in.
    const std::scoped_lock lock(FMutex, FProtocolLock);
    if (std::ranges::none_of(FList, [&kept](const IIsobr &image) { return image->Protocol() == kept; }))
        std::erase(FProtocolList, kept);
}

std::vector<IProtocolItem> TIsobrList::TakeStudies()
{
    const std::scoped_lock lock(FProtocolLock);
    return std::exchange(FProtocolList, {});
}
