/*
 * Holds schema texts as test input: one long text that exercises the grammar, and a function that
 * builds a small table. The long text has nested comments, each kind of quote inside the other,
 * empty blocks, groups within groups, and lookup tables both named and described in place. Its
 * trigger body has a closing brace in a comment and another in a string, so a reader that merely
 * counts braces would end it too early. The text is data: spellings such as REMMBER and SPERATE
 * have to stay letter for letter.
 */
#pragma once

#include <QString>

// A schema with every construct of the language.
inline const QString FullSchema = R"(
TABLEGROUP Hospital { (* tables (* of the *) hospital *)
  TABLE Studies ( studies ) {
    PLUGIN IS Common AUTOCREATE MULTIDATABASE SAFEUPDATE NEEDLOCK OWNER IS Dbo
    DATABASE IS Main FETCH = 50
    USERFIELD DOCTOR
    STATE FIELD step {
      Opened = 1 READONLY (price, title) DEFAULT (price = "1", title = 'a') DISABLE ALL COLOR Red
        FOR OWNER (DOCTOR) ORDER BY ID CLASS BY "title"
      CLASSIFY = 2 WRITEONLY ALL ENABLE (Print, Send) COLOR Green FOR SELF (DOCTOR)
      Done = 3 COLOR Blue FOR ALL ORDER BY PRICE
    }
    PROFILE FIELD ward ( Heart < VALUE = 7 >, Lungs )
    USERGROUP { Doctors TO ALL (Opened, Done), Heart; Nurses TO Lungs (Opened, Unknown); }
    REPORT { Letter TO (Heart, Lungs) Label }
    GROUP Main {
      id AUTOINC NOT NULL ASC PROMPT '3" film' WIDTHINGRID 80,
      title VARCHAR(40) DEFAULT "O'Neil" ON PROFILE Heart DEFAULT "" PROMPT "Title" ON PROFILE Lungs
        PROMPT1 "a" PROMPT2 "b" PROMPT3 "c" PROMPT4 "d" PROMPT5 "e" HINT "h" ON PROFILE Heart
        VALUES ("x", 'y"') CAN QUERY AUTO REMMBER TREEFIELD READONLY BYNAME "Name" PICTUREMASK "99"
        CONTROL Edit WIDTHINGRID 10 ON "Opened" WIDTHINDIALOG 20 ON "Done" WIDTHINMASTER 0
        COLOR TABLE ("1" = Red, "2" = Blue),
      price MONEY MIN 1 MAXIMUM 9 DESCENDING,
      GROUP Inner {
        weight FLOAT, exact DECIMAL(10,3), small SMALLINT, flag BOOLEAN, born DATE, due TIME,
        moment TIMESTAMP, raw BYTES(4), picture BLOB(10,20), remark MEMO,
        city INTEGER LOOKUP code OF TABLE Cities ( CITIES ) {
          PLUGIN IS Common DATABASE IS Main USERGROUP { } REPORT { }
          GROUP Names { cityname CHAR(20) } PRIMARY KEY (code)
        } WHERE SAME_PROFILE BY "code" DISPLAY "cityname",
        country INTEGER LOOKUP code OF Countries WHERE "code>0" BY ""
      } LOOKUP city = code, country = land OF Countries WHERE SAME_PROFILE
    }
    GROUP Lines { amount INT NOT NULL, unit VARCHAR(8) }
      DETAIL < StudyLines ( STUDYLINES ) TO (Heart) KEY IS (id, amount) READONLY AFTER 2 >
      LOOKUP unit = name OF TABLE Units ( UNITS ) {
        PLUGIN IS Common DATABASE IS Main USERGROUP { } REPORT { }
        GROUP Names { name VARCHAR(8) NOT NULL } PRIMARY KEY (name)
      } WHERE 'name<>""'
    PRIMARY KEY (id)
    QUERY COMBIN ByTitle TO (Heart) (title, price) QUERY COMBIN All1 (id)
    ANALYZEFIELD { price (cost), title () }
    ANALYZE Sums TO ALL ROW GROUP BY title COL SPERATE ON price SUM (price) RANGE BY (id, born)
    ANALYZE Counts ROW SPERATE ON title COL GROUP BY born COUNT (id)
    ANALYZE Others CAL (id)
    TRIGGER { begin (* } *) x = '}';
      end }
    PROGRAM Start TO (Lungs) { KEY IS "F5" HINT IS "Go" IMAGEINDEX = 3 }
    PROGRAM Stop { KEY IS "" HINT IS "" }
  }
}
TASKGROUP Work { TASK Daily { PLUGIN IS P DATASET IS D MASTER (A BY x = y, z = w) MASTER (B BY q = r) } }
TABLEGROUP Other { TABLE Plain ( PLAIN ) { PLUGIN IS Common DATABASE IS Main USERGROUP { } REPORT { }
  GROUP G { A INT } PRIMARY KEY (A) } }
VIEWGROUP Views {
  VIEW Recent { PLUGIN IS P DATABASE IS D FETCH = 5 ID (Number) TITLE (Name) FROM "STUDIES" WHERE '"ID">1 or ID=7' }
}
VIEWGROUP Others { VIEW All2 { PLUGIN IS P DATABASE IS D ID (Number) FROM "STUDIES" WHERE "" } }
)";

// A table of a few fields, given with their types.
inline QString TableText(const QString &name, const QString &fields)
{
    // The name T with the fields "ID INT, A INT" gives TABLE T (T) with the group G { ID INT, A
    // INT } and PRIMARY KEY (ID). The key is fixed, so one of the fields has to be ID, and the
    // caller puts the commas between them. No TABLEGROUP surrounds the result, as one does in
    // FullSchema.
    return "TABLE " + name + " (" + name + ") { PLUGIN IS P DATABASE IS D USERGROUP { } REPORT { } GROUP G { "
           + fields + " } PRIMARY KEY (ID) }";
}
