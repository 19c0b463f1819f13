#pragma once

#include "database/database_common.h"
#include "image_model/image/image_types.h"

#include <optional>

// The settings of the workstations' image module in the host's database.
inline const QString ImageModuleSection = "Модуль диагностики";

// The host's database: workstation settings, the list of image volumes, and what the host
// keeps of a protocol's images.
class TDatabaseRIS : public TDatabaseCommon {
public:
    using TDatabaseCommon::TDatabaseCommon;

    // False with the error's text when it can't be read; empty when there is none.
    bool GetARMConfig(const QString &section, const QString &name, QString &value, QString &errorText);
    // These store the default when there is no value.
    QString GetARMConfigString(const QString &section, const QString &name, const QString &defaultValue);
    // 0 for what is no number or can't be read.
    int GetARMConfigInteger(const QString &section, const QString &name, int defaultValue);
    std::int64_t GetARMConfigInt64(const QString &section, const QString &name, std::int64_t defaultValue);
    QString GetImagePropertiesDatabaseName();
    QString GetPACSDatabaseName(); // empty when there is no archive

    TLoadImageProtocolData GetLoadImagesProtocolData(const TProtocolLoadDB_ID &protocol);
    std::optional<TLoadImageProtocolData> FindLoadImagesProtocolData(const TProtocolLoadDB_ID &protocol);
    // By the key of the protocol's row; fills all but the database's ID.
    void GetLoadImagesProtocolData(int protocolID, TStudyLoadDBData &study);

    struct TVolume {
        int ID = 0;
        QString DatabaseName; // empty when no volume is current
    };
    TVolume GetNameCurrentDatabaseImages();
    void SetNewCurrentVolumeImagesDB(int volumeID, const QString &databaseName);

    struct TImagesUpdate {
        TDateTime DateTime = 0;
        QString ImageDBVolumes;        // numbers separated by ";"
        TLoadImageProtocolData Before; // what this update has replaced, and nothing older
    };
    TImagesUpdate SetProtocolImagesUpdateDateTime(TProtocolType type, int cardID, int protocolID);
    // Tells the host that the volume holds images of the protocol; returns all that do.
    QString UpdateProtocolAfterSaveImage(TProtocolType type, int cardID, int protocolID,
                                         const QString &volumes);
    void UpDateProtocolStatusConsultationDB(int cardID, int protocolID, TProtocolType type, int status);
    void DeleteProtocolFromAtlas(int cardID, int protocolID, TProtocolType type, int atlasSectionID);

    bool GetConsultantData(int consultantID, QString &host, int &port);    // false leaves "" and -1
    int GetDicomRemoteServerPort(const QString &aet, const QString &host); // 0 when unknown
    int GeneratePrimaryKeyValue(const QString &generatorName);             // never a name from outside
    // The databases of some volumes, whose numbers are separated by ";".
    std::vector<QString> VolumeNames(const QString &volumes, QStringList *unknown = nullptr);
};
