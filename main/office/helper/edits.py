"""Checks a patch and applies it."""
import copy
import json
import re

from .package import A, CHOICE, FALLBACK, Package, W
from .results import Failure, existing_file
from .runs import FORMAT_RULES
from .targets import presentation_targets

EDIT_FIELDS = {"id": str, "type": str, "text": str, "new_text": str, "find": str, "replace": str, "format": dict}
EDIT_FIELDS["occurrence"] = (int, str)
NOT_IN_XML = re.compile(r"[\x00-\x08\x0b\x0c\x0e-\x1f\ud800-\udfff\ufffe\uffff]")


def read_patch(name):
    try:
        patch = json.loads(existing_file(name).read_text("utf-8-sig"))
    except ValueError as error:
        raise Failure("invalid_patch", f"The patch is not JSON: {error}") from None
    if not (isinstance(patch, dict) and isinstance(patch.get("edits"), list) and patch["edits"]):
        raise Failure("invalid_patch", 'The patch must be an object with a list "edits" that is not empty.')
    return patch


def check_edit(edit, targets, is_presentation):
    """Returns the targets that the edit may touch."""
    if not isinstance(edit, dict):
        raise Failure("invalid_patch", "An edit must be an object.")
    wrong = [name for name, value in edit.items() if not isinstance(value, EDIT_FIELDS.get(name, ()))]
    wrong = wrong or [name for name, value in edit.get("format", {}).items() if not FORMAT_RULES.get(name, lambda _: 0)(value)]
    if wrong:
        raise Failure("invalid_patch", f"Unknown, or of the wrong form: {', '.join(wrong)}.")
    written = edit.get("new_text", edit.get("replace", ""))
    # In a presentation, a vertical tab stands for a line break.
    if found := NOT_IN_XML.search(written.replace("\v", "") if is_presentation else written):
        raise Failure("invalid_patch", f"The new text has U+{ord(found[0]):04X}, which an Office file cannot hold.")
    if "new_text" in edit:
        if not is_presentation or set(edit) != {"id", "type", "text", "new_text"}:
            raise Failure("invalid_patch", "new_text is for presentations, and goes with exactly id, type and text.")
    elif not edit.get("find") or not ("replace" in edit or edit.get("format")):
        raise Failure("invalid_patch", "An edit needs find, and replace or format.")
    if "id" not in edit:
        return targets
    named = [target for target in targets if target.about["id"] == edit["id"]]
    if len(named) != 1:
        raise Failure("target_not_found", f"{len(named)} targets have the id {edit['id']}. Inspect the file again.")
    actual = {"type": named[0].about.get("type"), "text": named[0].text}
    if any(edit.get(name, value) != value for name, value in actual.items()):
        raise Failure("target_changed", f"{edit['id']} has another type or text.", actual_text=actual["text"][:300])
    return named


def edit_found_text(edit, targets):
    """Returns the targets that changed, one for each match."""
    pattern = re.compile(re.escape(edit["find"]))
    matches = [
        (target, paragraph, match)
        for target in targets
        for paragraph in target.paragraphs
        for match in pattern.finditer(target.text_of(paragraph))
    ]
    occurrence, where = edit.get("occurrence"), [target.about["id"] for target, _, _ in matches[:10]]
    if not matches:
        raise Failure("text_not_found", "The text to find does not stand in any one paragraph. It must match exactly.")
    if occurrence is None and len(matches) > 1:
        raise Failure("text_ambiguous", f"The text stands {len(matches)} times. Give id or occurrence.", found_in=where)
    if occurrence not in (None, "all"):
        if occurrence not in range(1, len(matches) + 1):
            raise Failure("invalid_patch", f'occurrence must be "all" or a number from 1 to {len(matches)}.')
        matches = [matches[occurrence - 1]]
    # From the end, so that the offsets of the earlier matches stay true.
    for target, paragraph, match in reversed(matches):
        runs = target.isolate(paragraph, *match.span())
        if "replace" in edit:
            for run in runs[1:]:
                target.dialect.set_text(run, "")
            runs = target.dialect.set_text(runs[0], edit["replace"])
        for run in runs if edit.get("format") else []:
            target.dialect.apply(run, edit["format"])
    return [target for target, _, _ in matches]


def replace_whole_text(target, text):
    """Each new line looks like the old one in its place, or like the last old one."""
    old, made = target.paragraphs, []
    for index, line in enumerate(text.split("\n")):
        model = old[min(index, len(old) - 1)]
        paragraph = copy.deepcopy(model)
        if line != target.text_of(model):
            runs, end = target.dialect.runs(paragraph), paragraph.find(A + "endParaRPr")
            look = runs[0].find(A + "rPr") if runs else end
            for run in runs:
                paragraph.remove(run)
            for run in target.dialect.new_runs(paragraph, look, line):
                paragraph.append(run) if end is None else end.addprevious(run)
        old[0].addprevious(paragraph)
        made.append(paragraph)
    for paragraph in old:
        paragraph.getparent().remove(paragraph)
    target.paragraphs = made
    return [target]


def update_fallback(paragraph):
    """Word stores a text box twice. Without this, older readers and previews would still show the old text."""
    for box in paragraph.iterancestors(W + "txbxContent"):
        choice = next(box.iterancestors(CHOICE), None)
        fallback = None if choice is None else choice.getparent().find(FALLBACK)
        if fallback is not None:
            boxes, twins = (list(side.iter(box.tag)) for side in (choice, fallback))
            if len(boxes) == len(twins):
                twins[boxes.index(box)][:] = [copy.deepcopy(child) for child in box]


def edit_file(find_targets, file, patch, output):
    package, patch = Package(file), read_patch(patch)
    targets, is_presentation = find_targets(package), find_targets is presentation_targets
    if patch.get("source_sha256", None if is_presentation else package.digest()) != package.digest():
        raise Failure("source_changed", "source_sha256 is missing or is not this file's. Inspect the file again.")
    number, scopes, changed = 0, [], []
    try:
        # All are checked against the file as it was inspected, before the first is applied.
        for number, edit in enumerate(patch["edits"], 1):
            scopes.append(check_edit(edit, targets, is_presentation))
        for number, (edit, scope) in enumerate(zip(patch["edits"], scopes), 1):
            changed += replace_whole_text(scope[0], edit["new_text"]) if "new_text" in edit else edit_found_text(edit, scope)
    except Failure as failure:
        failure.result["edit"] = number
        raise
    for target in changed:
        update_fallback(target.paragraphs[0])
    package.changed.update(target.part for target in changed)
    ids = list(dict.fromkeys(target.about["id"] for target in changed))
    return {"ok": True, "output": package.save_as(output), "changes": len(changed), "changed_targets": ids[:50]}
