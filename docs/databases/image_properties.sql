-- What was drawn and set on images whose volume can't take it any more, and which images were deleted.
create table IMAGE_PROP (IMAGE_ID varchar(60) not null primary key, PROTOCOL_ID varchar(40),
    IMAGEPROP blob);
create table IMAGE_DELETED (IMAGE_ID varchar(60), PROTOCOL_ID varchar(40));
set term ^;
create procedure IMAGE_PROP_UPDATE (IMGID varchar(60), PID varchar(40), IMP blob) as begin
    update or insert into IMAGE_PROP values (:IMGID, :PID, :IMP);
end^
set term ;^
