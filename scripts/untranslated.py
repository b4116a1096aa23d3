#!/usr/bin/env python3
"""Lists the Russian texts that people see and that libs/text/phrases has no English for, and fails when there are any."""
import pathlib
import re
import sys

SHOWN = ["apps/desktop", "libs/channel/program", "libs/ui", "libs/screen/hidden.cpp", "libs/proto/policy.cpp", "libs/platform/linux/errors.cpp", "apps/service/main.cpp"]

# In the service, only what is given to one of these reaches people.
SERVICE = ["libs/host", "libs/channel", "libs/transfer", "libs/tunnel"]
TELLS = re.compile("notify|notice|fanout|say$|warn$|tell|disk_fail|to_client|to_admin|card$")
# Elsewhere, all but what is given to one of these: names of tasks and threads are for the log too.
UNSEEN = {"diag", "spawn", "start_thread", "any_of", "find", "starts_with", "ends_with", "contains"}

NEWS = pathlib.Path("apps/desktop/screens/texts/news.md")  # each item is a text

TOKEN = re.compile(r"""//.*|'(?:\\.|[^'\\])'|"((?:\\.|[^"\\\n])*)"|[()]|fmt::format|\w+|[^\w\s]""")


def texts(file):
    """Each text of a source file: its line, the text, the calls that it is given to. Adjacent literals are one text."""
    code = file.read_text()
    calls, word, text, line = [], "", "", 0
    for token in TOKEN.finditer(code):
        if token[1] is not None:
            line = line or code.count("\n", 0, token.start()) + 1
            text += token[1]
            continue
        if line:
            yield line, text, calls
            text, line = "", 0
        if token[0] == "(":
            calls.append(word)
        elif token[0] == ")" and calls:
            calls.pop()
        word = token[0]


def untranslated(place):
    files = [place] if place.suffix else sorted(place.rglob("*.cpp")) + sorted(place.rglob("*.h"))
    for file in files:
        if file.stem.endswith("_test"):
            continue
        for line, text, calls in texts(file):
            shown = any(map(TELLS.match, calls)) if str(place) in SERVICE else not UNSEEN & set(calls)
            for part in [text] if text in english else text.split(r"\n"):
                # What has its values in it already is looked up in messages.inc. A value may also be put behind its text.
                known = messages if "{}" in part and calls[-1:] == ["fmt::format"] else english
                if shown and re.search("[а-яё]", part, re.I) and not known & {part, part + "{}"}:
                    yield f"{file}:{line}: {part}"


if __name__ == "__main__":
    tables = {table.stem: {text for _, text, _ in texts(table)} for table in pathlib.Path("libs/text/phrases").iterdir()}
    english, messages = set.union(*tables.values()), tables["messages"]
    missing = [line for place in SHOWN + SERVICE for line in untranslated(pathlib.Path(place))]
    items = [line[2:] for line in NEWS.read_text().splitlines() if line.startswith("- ")]
    missing += [f"{NEWS}: {item}" for item in items if item not in english]
    for line in missing:
        print("No English for", line)
    sys.exit(bool(missing))
