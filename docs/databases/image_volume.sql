-- A volume: one of the databases that hold a host's images. It needs one row in N_DISK with its number,
-- which DISK_IMG of host.sql also has, and the version of these tables, 2.
create table N_DISK (ID int, DBVERSION int);

-- PROTOCOL_ID: type, card and number of the protocol, as in 1.5.7. An image of more than 64 MB goes on
-- in IMAGES_NEXT_PART, perhaps in the next volume.
create table IMAGES (ID int not null primary key, PROTOCOL_ID varchar(40), SERIES_NUMBER int,
    IMAGE_NUMBER int, ISKINO smallint, DATETIME timestamp, IMAGE blob, IMAGE_PROPS blob,
    MARKER varchar(60));
create table IMAGES_NEXT_PART (ID int not null primary key, IMAGE_VOLUME_ID int, IMAGE_ID int,
    PROTOCOL_ID varchar(40), NEXT_PART_DATA blob);
create sequence IMAGES_ID;
set term ^;

-- Asked before each image and part. STATUS 0: VOLUME may be written to; -2: somebody else writes, ask
-- again; -3: this volume is full.
create procedure RESERV_SAVE_IMG (IMAGESIZE int) returns (STATUS int, VOLUME int) as begin
    STATUS = 0;
    select ID from N_DISK into VOLUME;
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
