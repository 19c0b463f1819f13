-- The index of all stored images by their DICOM attributes, for other programs.
-- IMAGE_DB_UID and ST_RIS_UID name the image and the protocol as the other databases do.
-- The program needs the two procedures and the columns ID and IMAGE_DB_UID of IMAGES. What else the
-- tables have is the archive's own matter: here is an example.
create table IMAGES (ID bigint not null primary key, IMAGE_DB_UID varchar(60), P_ID varchar(64),
    P_NAME varchar(64), P_DOFB date, P_SEX varchar(16), P_COMM varchar(255), ST_ID varchar(16),
    ST_UID varchar(96), ST_AN varchar(16), ST_DT date, ST_TM time, ST_DESCR varchar(64),
    ST_RIS_UID varchar(16), S_N int, S_UID varchar(96), S_DT date, S_TM time, S_DESC varchar(64),
    I_N int, I_UID varchar(96), I_SCUID varchar(64), I_DT date, I_TM time, I_W int, I_H int,
    I_MOD varchar(16));
create sequence IMAGES_ID;
set term ^;

-- STATUS 1: entered, 0: known already under this ID.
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
