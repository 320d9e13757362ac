"""Writes lists of words as one C++ text, in order: word_list.py OUTPUT WORD_LIST..."""
import sys

words = set()
for path in sys.argv[2:]:
    with open(path, encoding="latin-1") as lines:
        words.update("".join(filter(str.isalnum, line)).lower() for line in lines)
with open(sys.argv[1], "w") as output:
    output.writelines(f'"\\n{word}"\n' for word in sorted(filter(str.isascii, words)))
