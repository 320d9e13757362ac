"""Turns Debian's list of ISO 639-3 languages into the C++ table that language_codes.cpp includes.

language_table.py iso_639-3.json OUTPUT
"""
import json
import re
import sys

languages = json.load(open(sys.argv[1], encoding="utf-8"))["639-3"]
languages.sort(key=lambda language: language["alpha_3"])

# All names in one text: a pointer to each would have to be relocated at every start of the program.
names, rows = [], []
offset = 0
for language in languages:
    name = re.sub(r" \([^)]*\)", "", language["name"])
    length = len(name.encode())
    rows.append(f'{{ "{language["alpha_3"]}", "{language.get("alpha_2", "")}", {offset}, {length} }},')
    names.append('"' + name.replace("\\", "\\\\").replace('"', '\\"') + '"')
    offset += length

with open(sys.argv[2], "w", encoding="utf-8") as output:
    print("constexpr char language_names[] =", *names, sep="\n", file=output)
    print(";\nconstexpr LanguageRow language_rows[] = {", *rows, "};", sep="\n", file=output)
