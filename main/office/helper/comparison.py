"""Lists the differences of text and formatting between two files."""
import difflib
import re

from .package import Package
from .results import paged


def changed_fields(before, after):
    names = [name for name in {**before, **after} if before.get(name) != after.get(name)]
    return {name: {"before": before.get(name), "after": after.get(name)} for name in names}


def paragraph_differences(first, second):
    """Each side is a target and one of its paragraphs."""
    (old_target, old), (new_target, new) = first, second
    key, before, after = {"id": new_target.about["id"]}, old_target.text_of(old), new_target.text_of(new)
    if before != after:
        yield {**key, "kind": "text", "before": before, "after": after}
    if fields := changed_fields(old_target.dialect.paragraph_format(old), new_target.dialect.paragraph_format(new)):
        yield {**key, "kind": "paragraph_format", "changes": fields}
    old_looks, new_looks = (
        [span["format"] for span in target.spans(paragraph) for _ in span["text"]] for target, paragraph in (first, second)
    )
    # New words are held against the first character that they replace, or against the one before them.
    old_words, new_words = (re.findall(r"\w+|\W", text) for text in (before, after))
    twins = []
    for kind, a, _, c, d in difflib.SequenceMatcher(None, old_words, new_words, autojunk=False).get_opcodes():
        start, length = len("".join(old_words[:a])), len("".join(new_words[c:d]))
        twins += range(start, start + length) if kind == "equal" else [max(0, start - (kind == "insert"))] * length
    pieces = []
    for character, look, twin in zip(after, new_looks, twins):
        fields = changed_fields(old_looks[twin] if old_looks else {}, look)
        if not pieces or pieces[-1]["changes"] != fields:
            pieces.append({**key, "kind": "format", "text": "", "changes": fields})
        pieces[-1]["text"] += character
    yield from (piece for piece in pieces if piece["changes"])


def compare_files(find_targets, first, second, offset=0, limit=100):
    packages, differences = (Package(first), Package(second)), []
    old, new = ([(target, one) for target in find_targets(package) for one in target.paragraphs] for package in packages)
    texts = ([target.text_of(paragraph) for target, paragraph in side] for side in (old, new))
    for _, a, b, c, d in difflib.SequenceMatcher(None, *texts, autojunk=False).get_opcodes():
        paired = min(b - a, d - c)
        for pair in zip(old[a:b], new[c:d]):
            differences += paragraph_differences(*pair)
        for kind, rest in (("removed", old[a + paired : b]), ("added", new[c + paired : d])):
            differences += ({"id": target.about["id"], "kind": kind, "text": target.text_of(one)} for target, one in rest)
    checksums = ({entry.filename: entry.CRC for entry in package.archive.infolist()} for package in packages)
    parts = sorted(changed_fields(*checksums))
    counts = {"differences": len(differences), "changed_parts": len(parts)}
    return {"ok": True, "counts": counts, **paged({"differences": differences, "changed_parts": parts}, offset, limit)}
