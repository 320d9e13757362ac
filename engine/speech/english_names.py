"""Writes the names that the recogniser knows as one C++ text, each on a line of its own, sorted as if in lower case.

english_names.py OUTPUT WORD_LIST MODEL_WORDS

A name is what the word list has with a capital only.
"""
import sys

# Of two letters only these are more often the name than a piece of something else.
short = {"CD", "Dr", "EU", "TV"}
hardly_ever_names = set(
    "Armour ASAP DAT Del Eco Frisbee Geo Gothic Hon ING Mac Mani Mon Mongol Moro Neo Noe PAC POW REM ROM Sian Smokey "
    "Styrofoam Teddy Tut Velcro".split())
# These have a small form too, but it is rare.
mostly_names = (
    "Afghan August China Congress Democrats French Harry Japan John Pacific Republicans Roman Senate Shanghai Smith Soviet "
    "Tom Tony Wales Welsh".split())

output, word_list, model_words = sys.argv[1:]
listed = set(open(word_list, encoding="utf-8").read().split())
known = {line.split(" ")[0] for line in open(model_words, encoding="utf-8")}

names = {name.lower(): name for stem in mostly_names for name in (stem, stem + "'s")}
for name in sorted(listed, key=lambda name: sum(map(str.isupper, name)), reverse=True): # "Aida" rather than "AIDA"
    stem = name.removesuffix("'s")
    if name.lower() not in listed and stem not in hardly_ever_names and (len(stem) > 2 or stem in short):
        names[name.lower()] = name

with open(output, "w", encoding="utf-8") as file:
    file.writelines(f'"{names[name]}\\n"\n' for name in sorted(names.keys() & known))
