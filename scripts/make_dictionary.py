#!/usr/bin/env python3
"""Writes src/dicom/dictionary/dictionary_table.inc from the tables in scripts/dictionary/.

standard_elements.tsv  the published data elements; replace it by a newer edition at will
own_elements.tsv       private and retired elements, and where this system's VR, name or
                       ID differs from the published one; these rows win

IDs below 2000 are fixed because code refers to them; the others are 2000 plus the position in the table.
"""
import csv
from pathlib import Path

ROOT = Path(__file__).resolve().parent.parent
FIRST_POSITION_ID = 2000
OVERLAY_GROUPS = (0x6002, 0x6004, 0x6006, 0x6008, 0x6010, 0x6012, 0x6014)
OWN_GROUPS = (0x2809, 0x2811, 0x2813, 0x2815, 0x2817)
# One code for the VRs that depend on the pixels. A VR that is missing here has no
# code in this system: its values stay raw bytes.
VR_CODES = {vr: 'vr' + vr for vr in
            'UL UI US AE AT LO SH OB CS SQ DA TM ST PN IS DS AS LT SL FD SS OW FL UT DT'.split()}
VR_CODES |= {'NONE': 'vrNone', 'US_SS': 'vrUS_SS', 'US or SS': 'vrUS_SS', 'OB or OW': 'vrOW_OB',
             'US or OW': 'vrUS', 'US or SS or OW': 'vrUS',
             'UC': 'vrUT', 'UR': 'vrUT'}
TEXT_VRS = ('LO', 'SH', 'CS', 'ST', 'LT', 'UT', 'PN', 'AE', 'UI')


def is_private_creator(tag):
    """Other makers' groups name the owners of their blocks in elements 0010 and up. Some makers'
    lists say numbers there: read as such, the name would be lost when a file is saved."""
    group = tag >> 16
    return group % 2 == 1 and group not in OWN_GROUPS and 0x10 <= tag & 0xFFFF <= 0x1F


def rows(name):
    with open(ROOT / 'scripts/dictionary' / name, encoding='utf-8', newline='') as file:
        yield from csv.DictReader(file, delimiter='\t', quoting=csv.QUOTE_NONE)


def read_elements():
    elements = {}
    for row in rows('standard_elements.tsv'):
        group = row['group'].replace('50xx', '5000')
        if 'x' not in group + row['element']:  # the other repeating groups are not supported
            tag = int(group + row['element'], 16)
            elements[tag] = (row['vr'], row['keyword'], row['vm'], '')
    for row in rows('own_elements.tsv'):
        tag = int(row['group'] + row['element'], 16)
        vr = 'LO' if is_private_creator(tag) and row['vr'] not in TEXT_VRS else row['vr']
        elements[tag] = (vr, row['description'], row['vm'], row['id'])
        if tag >> 16 == 0x6000:
            for group in OVERLAY_GROUPS:
                elements[group << 16 | tag & 0xFFFF] = elements[tag]
    return elements


def main():
    with open(ROOT / 'src/dicom/dictionary/dictionary_table.inc', 'w', encoding='utf-8') as out:
        out.write('// Written by scripts/make_dictionary.py: change its tables, not this file.\n')
        for position, (tag, row) in enumerate(sorted(read_elements().items())):
            vr, description, vm, fixed_id = row
            code = VR_CODES.get(vr, 'vrUnknown')
            out.write(f'{{0x{tag >> 16:04X}, 0x{tag & 0xFFFF:04X}, {code}, "{description}", "{vm}", '
                      f'{fixed_id or FIRST_POSITION_ID + position}}},\n')


if __name__ == '__main__':
    main()
