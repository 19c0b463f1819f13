#pragma once

// The databases that hold a host's images, each as SQL for a TTestDatabase. Their file names
// stand in the host's DISK_IMG and ARM_CONFIG.

#include "support/documented_tables.h"

// As new images are saved. RESERV_SAVE_IMG answers with the first row of RESERV_ANSWERS, which
// then goes, or with leave to write here.
inline QString VolumeTables(int volumeID)
{
    return TDocumentedTables{"image_volume"}
           + QString(R"(
    insert into N_DISK values (%1, 2);
    create table RESERV_ANSWERS (ID int, STATUS int, VOLUME int);
    set term ^;
    alter procedure RESERV_SAVE_IMG (IMAGESIZE int) returns (STATUS int, VOLUME int) as
        declare ANSWER int;
    begin
        select first 1 ID, STATUS, VOLUME from RESERV_ANSWERS order by ID into ANSWER, STATUS, VOLUME;
        if (ANSWER is null) then begin
            STATUS = 0;
            select ID from N_DISK into VOLUME;
        end else
            delete from RESERV_ANSWERS where ID = :ANSWER;
        suspend;
    end^
    set term ;^
)")
                 .arg(volumeID);
}

// Two older forms, which are only read.
inline const char VolumeTablesVersion1[] = R"(
    create table N_DISK (NUMBERDISKISOBR varchar(10), DBVERSION int);
    create table ISOBR (ID int, NUMBERKART int, NUMBERISSL int, NUMBERSERII int, NUMBERISOBR int,
        ISKINO smallint, DATETIME timestamp, OPISANIE varchar(1000), ISOBR blob, MARKER varchar(60));
)";
inline const char VolumeTablesVersion0[] = R"(
    create table N_DISK (NUMBERDISKISOBR varchar(10));
    create table ISOBR (NUMBERKART int, NUMBERISSL int, NUMBERISOBR int, DATETIME timestamp,
        OPISANIE varchar(1000), ISOBR blob, MARKER varchar(60));
    create table ISOBR_SR (NUMBERKART int, NUMBERISSL int, NUMBERSERII int, NUMBERISOBRINSERII int,
        DATETIME timestamp, OPISANIE varchar(1000), ISOBR blob);
)";

inline constexpr TDocumentedTables ImagePropertiesTables{"image_properties"};
inline constexpr TDocumentedTables DicomArchiveTables{"dicom_archive"};
