#pragma once

// The databases that hold a host's images, each as SQL for a TTestDatabase. Their file names
// stand in the host's DISK_IMG and ARM_CONFIG.

#include <QString>

// As new images are saved. RESERV_SAVE_IMG answers with the first row of RESERV_ANSWERS, which
// then goes, or with leave to write here.
inline QString VolumeTables(int volumeID)
{
    return QString(R"(
    create table N_DISK (ID int, DBVERSION int);
    insert into N_DISK values (%1, 2);
    create table IMAGES (ID int not null primary key, PROTOCOL_ID varchar(40), SERIES_NUMBER int,
        IMAGE_NUMBER int, ISKINO smallint, DATETIME timestamp, IMAGE blob, IMAGE_PROPS blob,
        MARKER varchar(60));
    create table IMAGES_NEXT_PART (ID int not null primary key, IMAGE_VOLUME_ID int, IMAGE_ID int,
        PROTOCOL_ID varchar(40), NEXT_PART_DATA blob);
    create table RESERV_ANSWERS (ID int, STATUS int, VOLUME int);
    create sequence IMAGES_ID;
    set term ^;
    create procedure RESERV_SAVE_IMG (IMAGESIZE int) returns (STATUS int, VOLUME int) as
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
    create procedure SAVE_NEW_IMAGE (PROTOCOL varchar(40), SERIES int, IMAGE int, KINO smallint,
        TAKEN timestamp, DATA blob, MARKER varchar(60)) returns (ID int) as begin
        ID = gen_id(IMAGES_ID, 1);
        insert into IMAGES (ID, PROTOCOL_ID, SERIES_NUMBER, IMAGE_NUMBER, ISKINO, DATETIME, IMAGE, MARKER)
            values (:ID, :PROTOCOL, :SERIES, :IMAGE, :KINO, :TAKEN, :DATA, :MARKER);
        suspend;
    end^
    create procedure SAVE_IMAGE_NEXT_PART (VOLUME int, IMAGE int, PROTOCOL varchar(40), DATA blob)
        returns (ID int) as begin
        ID = gen_id(IMAGES_ID, 1);
        insert into IMAGES_NEXT_PART values (:ID, :VOLUME, :IMAGE, :PROTOCOL, :DATA);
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

inline const char ImagePropertiesTables[] = R"(
    create table IMAGE_PROP (IMAGE_ID varchar(60) not null primary key, PROTOCOL_ID varchar(40),
        IMAGEPROP blob);
    create table IMAGE_DELETED (IMAGE_ID varchar(60), PROTOCOL_ID varchar(40));
    set term ^;
    create procedure IMAGE_PROP_UPDATE (IMGID varchar(60), PID varchar(40), IMP blob) as begin
        update or insert into IMAGE_PROP values (:IMGID, :PID, :IMP);
    end^
    set term ;^
)";

inline const char DicomArchiveTables[] = R"(
    create table IMAGES (ID bigint not null primary key, IMAGE_DB_UID varchar(60), P_ID varchar(64),
        P_NAME varchar(64), P_DOFB date, P_SEX varchar(16), P_COMM varchar(255), ST_ID varchar(16),
        ST_UID varchar(96), ST_AN varchar(16), ST_DT date, ST_TM time, ST_DESCR varchar(64),
        ST_RIS_UID varchar(16), S_N int, S_UID varchar(96), S_DT date, S_TM time, S_DESC varchar(64),
        I_N int, I_UID varchar(96), I_SCUID varchar(64), I_DT date, I_TM time, I_W int, I_H int,
        I_MOD varchar(16));
    create sequence IMAGES_ID;
    set term ^;
    create procedure APPENDNEWIMAGE (P_ID varchar(64), P_NAME varchar(64), P_DOFB date, P_SEX varchar(16),
        P_COMM varchar(255), ST_ID varchar(16), ST_UID varchar(96), ST_AN varchar(16), ST_DT date, ST_TM time,
        ST_DESCR varchar(64), ST_RIS_UID varchar(16), S_N int, S_UID varchar(96), S_DT date, S_TM time,
        S_DESC varchar(64), I_N int, I_UID varchar(96), I_SCUID varchar(64), I_DT date, I_TM time, I_W int,
        I_H int, I_MOD varchar(16)) returns (STATUS int, ID bigint) as begin
        select ID from IMAGES where I_UID = :I_UID into ID;
        STATUS = iif(ID is null, 1, 0);
        if (STATUS = 1) then begin
            ID = gen_id(IMAGES_ID, 1);
            insert into IMAGES values (:ID, null, :P_ID, :P_NAME, :P_DOFB, :P_SEX, :P_COMM, :ST_ID, :ST_UID,
                :ST_AN, :ST_DT, :ST_TM, :ST_DESCR, :ST_RIS_UID, :S_N, :S_UID, :S_DT, :S_TM, :S_DESC, :I_N,
                :I_UID, :I_SCUID, :I_DT, :I_TM, :I_W, :I_H, :I_MOD);
        end
        suspend;
    end^
    create procedure DELETE_PROTOCOL (STID varchar(16)) as begin
        delete from IMAGES where ST_RIS_UID = :STID;
    end^
    set term ;^
)";
