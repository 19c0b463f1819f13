-- What the image module needs in its host's database, as a script that makes its tables. These commands
-- make it and the databases of images, each from the script beside this one; on a server, write its name
-- before the files', and add "-user" and "-password":
--     for name in host image_volume image_properties dicom_archive; do
--         echo "create database '$name.fdb' default character set WIN1251;" | isql-fb -quiet -bail
--         isql-fb -quiet -bail -ch UTF8 -i $name.sql $name.fdb
--     done
-- All databases keep their texts in WIN1251, or in another character set without letters that are
-- missing there. Without a character set the Russian names of settings are not found.

-- The host's own tables of patients, protocols and the examined regions. IAtlasImagesOwner tells the
-- atlas their names, and the columns of KART; it reads those of OBL_ISSL and the first ones of
-- PROTOCOL, up to NUMBERUSER. All others serve the host's procedures below.
create table KART (NUMBERKART int not null primary key, FAM varchar(20), IM varchar(20), OTCH varchar(20),
    DATEROSHD date, POL varchar(1), ADRES varchar(120));
create table PROTOCOL (ID int, NUMBERKART int, NUMBERISSL int, DATEISSL date, TIMEISSL time,
    NUMBERISTORIIBOL varchar(20), NUMBERVIDISSL int, OTDELENIE varchar(40), DIAGNOS varchar(254),
    SAKL varchar(1536), VRATH varchar(40), NUMBERDISKISOBR varchar(40), NUMBERUSER int,
    ARHNUMBER varchar(20), NUMBERKARTIMG int, NUMBERISSLIMG int, DATETIMEIMGUPDATE timestamp,
    STUDYUID varchar(64), NAMEVIDISSL varchar(40), OTDELID int, STATUSCONSULT int);
create table OBL_ISSL (NUMBERKART int, NUMBERISSL int, NUMBERPP int, NAMEOBLISSL varchar(120));

-- Settings. The module reads these of the section 'Модуль диагностики':
--     ImageDatabaseProp   connection string of the database of image_properties.sql; must be set
--     DicomDatabaseName   that of dicom_archive.sql; empty: none
--     ImageServerHost,    who makes a new volume when one is full. It gets the line "IMG_DB_FULL" and
--     ImageServerPort     answers with the line "OK" once DISK_IMG has the new one
-- A connection string is "HOST:PATH", or a path alone for the engine inside the process.
-- The host's GetARMConfig answers from this table too. It is asked for DicomDatabaseName, and in the
-- section 'DICOM_CONFIG' for ARM_AE_TITLE, the name of this workstation for DICOM servers.
create table ARM_CONFIG (PARAMS_SECTION varchar(80), PARAMS_NAME varchar(80), PARAMS_VALUE varchar(1000));

-- The databases of image_volume.sql by their numbers. New images go to the one with IS_CURRENT_DB = 1.
create table DISK_IMG (NUMBERDISKISOBR varchar(10), NAMEFILEBDISOBR varchar(255), NUMBERPP int,
    IS_CURRENT_DB smallint, SET_READONLY smallint);

create table TM_CONSULTANT_LIST (CONSULTANT_ID int, HOST varchar(80), PORT int);
create table VIDEO_REMOTE_CONFIG (NAME_VIDEO_ARM varchar(40), HOST_NAME varchar(40), PORT int);

-- Reference books, edited in the module's windows.
create table ATLAS_STRUCT (RASDEL_ID int not null primary key, PARENT_ID int, NAME_RASDEL varchar(80),
    NUMBERSORT int);
create table ATLAS_PROTOCOL (RASDEL_ID int, NUMBERKART int, NUMBERISSL int, OPISANIE blob sub_type 1,
    IMAGELIST blob sub_type 1);
create table DGN_PROTEZ_KATALOG (ID int not null primary key, PARENT_ID int, LEXEM_TEXT varchar(255),
    NUMBERSORT int, IMAGE blob);
create table DGN_LEX_IMG (ID int not null primary key, STUDY_OTDEL_ID int, LEXEM_GROUP int,
    LEXEM_TEXT varchar(255), NUMBERSORT int, INT1 int, INT2 int, FLOAT1 double precision,
    FLOAT2 double precision, BLOB_DATA blob);
create table DICOM_SERVERS (ID int not null primary key, AETITLE varchar(40), DESCRIPTION varchar(40),
    HOSTNAME varchar(40), PORT int, RETRIEVEPROTOCOL smallint);
create table DICOM_PRINTERS (ID int not null primary key, MY_AETITLE varchar(40), AETITLE varchar(40),
    DESCRIPTION varchar(40), HOSTNAME varchar(40), PORT int, PAGE_FORMATS varchar(255));
create table RUS_LAT_DECODE (ID int not null primary key, LAT_CHARS varchar(3), RUS_CHARS varchar(3));

create sequence GET_ID_DGN_LEX_IMG;
create sequence GET_ID_DGN_PROTEZ_KATALOG;
create sequence ATLAS_ID;

set term ^;
create procedure GETATLASRASDELMAXID (RECCOUNT int) returns (ID int) as begin
    ID = gen_id(ATLAS_ID, RECCOUNT);
end^
create procedure DELETE_PROT_FROM_ATLAS (CID int, PID int, PT smallint, ST int) as begin
    delete from ATLAS_PROTOCOL where NUMBERKART = :CID and NUMBERISSL = :PID and RASDEL_ID = :ST;
end^

-- The rest reads and writes the host's protocols. Their parameters and the order of their results
-- are fixed, what they do inside is the host's matter. NK and CID are the number of the patient's card,
-- NI and PID that of the protocol, PT is 1 for a study and 2 for an operation.

-- NKIMG and NIIMG: the numbers under which the images are stored. VOLUMES: the numbers from DISK_IMG,
-- separated by ";". UPDATED changes whenever images do. No row: there is no such protocol.
create procedure GET_PROT_DATA_FOR_LOAD_IMG (NK int, NI int, PT smallint) returns (NAME varchar(80),
    BORN date, SEX char(1), ADDRESS varchar(120), NKIMG int, NIIMG int, VOLUMES varchar(40),
    UPDATED timestamp, STUDYUID varchar(64), STUDYTYPE int, STUDYTYPENAME varchar(40), OTDELID int,
    STUDYDATE date, STUDYTIME time, VRATH varchar(40), ARHNUMBER varchar(20)) as begin
    for select trim(coalesce(K.FAM, '') || ' ' || coalesce(K.IM, '') || ' ' || coalesce(K.OTCH, '')),
            K.DATEROSHD, K.POL, K.ADRES,
            coalesce(P.NUMBERKARTIMG, P.NUMBERKART), coalesce(P.NUMBERISSLIMG, P.NUMBERISSL),
            P.NUMBERDISKISOBR, P.DATETIMEIMGUPDATE, P.STUDYUID, P.NUMBERVIDISSL, P.NAMEVIDISSL, P.OTDELID,
            P.DATEISSL, P.TIMEISSL, P.VRATH, P.ARHNUMBER
        from PROTOCOL P left join KART K on K.NUMBERKART = P.NUMBERKART
        where P.NUMBERKART = :NK and P.NUMBERISSL = :NI and :PT = 1
        into NAME, BORN, SEX, ADDRESS, NKIMG, NIIMG, VOLUMES, UPDATED, STUDYUID, STUDYTYPE, STUDYTYPENAME,
            OTDELID, STUDYDATE, STUDYTIME, VRATH, ARHNUMBER
        do suspend;
end^

-- Images of the protocol are stored in this volume too, or will be in a moment. Answers with all of its
-- volumes.
create procedure UPD_PROT_AFTER_SAVE_IMAGES (NK int, NI int, PT smallint, VOLUME varchar(10))
    returns (VOLUMES varchar(40)) as begin
    select coalesce(NUMBERDISKISOBR, '') from PROTOCOL where NUMBERKART = :NK and NUMBERISSL = :NI
        into VOLUMES;
    if (position(';' || VOLUME || ';', ';' || VOLUMES || ';') = 0) then begin
        VOLUMES = trim(VOLUMES || iif(VOLUMES = '', '', ';') || VOLUME);
        update PROTOCOL set NUMBERDISKISOBR = :VOLUMES where NUMBERKART = :NK and NUMBERISSL = :NI;
    end
    suspend;
end^

-- Images of the protocol came, went or changed.
create procedure UPD_PROT_SET_DATE_TIME_UPD_IMG (NK int, NI int, PT smallint)
    returns (UPDATED timestamp, VOLUMES varchar(40)) as begin
    UPDATED = current_timestamp;
    update PROTOCOL set DATETIMEIMGUPDATE = :UPDATED where NUMBERKART = :NK and NUMBERISSL = :NI
        returning NUMBERDISKISOBR into VOLUMES;
    suspend;
end^

create procedure UPD_PROT_STATUS_CONSULT (CID int, PID int, PT smallint, ST int) as begin
    update PROTOCOL set STATUSCONSULT = :ST where NUMBERKART = :CID and NUMBERISSL = :PID;
end^

set term ;^
