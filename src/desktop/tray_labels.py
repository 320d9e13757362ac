"""Turns the tray's texts into the C++ table that tray_labels.cpp includes.

tray_labels.py tray_labels.json OUTPUT
"""
import json
import sys

languages = json.load(open(sys.argv[1], encoding="utf-8"))
with open(sys.argv[2], "w", encoding="utf-8") as output:
    for code, labels in languages.items():
        if labels.keys() != languages["en"].keys() or not all(labels.values()):
            sys.exit(f"{sys.argv[1]}: {code} lacks a text, or has one that English hasn't")
        # "auto" is a word of C++.
        texts = [f".{key if key != 'auto' else 'automatic'} = {json.dumps(labels[key], ensure_ascii=False)}"
                 for key in sorted(labels)]
        print(f'{{ "{code}", {{ {", ".join(texts)} }} }},', file=output)
