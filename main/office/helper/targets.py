"""The texts of a file that an edit can name."""
import json
from dataclasses import dataclass
from pathlib import Path

from .package import A, FALLBACK, P, Package, W
from .results import write_new
from .runs import SlideText, WordText


@dataclass
class Target:
    """What an edit can name: a paragraph of a document, or a shape or table cell of a slide."""

    about: dict
    part: str
    paragraphs: list
    dialect: object

    def text_of(self, paragraph):
        return "".join(map(self.dialect.text, self.dialect.runs(paragraph)))

    @property
    def text(self):
        return "\n".join(map(self.text_of, self.paragraphs))

    def spans(self, paragraph):
        """The paragraph's text in pieces of equal formatting."""
        spans = []
        for run in filter(self.dialect.text, self.dialect.runs(paragraph)):
            look = self.dialect.format(paragraph, run)
            if not spans or spans[-1]["format"] != look:
                spans.append({"text": "", "format": look})
            spans[-1]["text"] += self.dialect.text(run)
        return spans

    def listing(self):
        details = [{"paragraph": self.dialect.paragraph_format(one), "runs": self.spans(one)} for one in self.paragraphs]
        is_word = isinstance(self.dialect, WordText)
        return {**self.about, "text": self.text, **(details[0] if is_word else {"paragraphs": details})}

    def isolate(self, paragraph, start, end):
        """Splits runs at both offsets, and returns the runs between them."""

        def placed():
            position = 0
            for run in self.dialect.runs(paragraph):
                yield run, position, (position := position + len(self.dialect.text(run)))

        for cut in (start, end):
            for run, first, last in list(placed()):
                if first < cut < last:
                    self.dialect.split(run, cut - first)
        return [run for run, first, last in placed() if start <= first < last <= end]


def document_targets(package):
    main = package.main_part(W + "document")
    dialect, targets = WordText(package, main), []
    for part in [main, *sorted(set(package.related(main, "header", "footer", "footnotes", "endnotes")))]:
        prefix = "" if part == main else f"{Path(part).stem}/"
        # A text box is stored twice, and readers show only the first copy.
        shown = [one for one in package.tree(part).iter(W + "p") if next(one.iterancestors(FALLBACK), None) is None]
        for number, paragraph in enumerate(shown, 1):
            holder = next(paragraph.iterancestors(W + "tc", W + "txbxContent"), None)
            place = {} if holder is None else {"in": "table" if holder.tag == W + "tc" else "text box"}
            targets.append(Target({"id": f"{prefix}p{number}", **place}, part, [paragraph], dialect))
    return targets


def presentation_targets(package):
    dialect, targets = SlideText(), []

    def add(part, key, body, **about):
        if body is not None:
            targets.append(Target({"id": key, **about}, part, body.findall(A + "p"), dialect))

    for slide, (_, part) in enumerate(package.listed(package.main_part(P + "presentation"), P + "sldId"), 1):
        for shape in package.tree(part).iter(P + "sp", P + "graphicFrame"):
            if next(shape.iterancestors(FALLBACK), None) is not None:
                continue
            identity, placeholder = shape.find(f"*/{P}cNvPr"), shape.find(f"*/{P}nvPr/{P}ph")
            key, about = f"s{slide}/{identity.get('id')}", {"slide": slide, "name": identity.get("name", "")}
            kind = "shape" if placeholder is None else placeholder.get("type", "body")
            add(part, key, shape.find(P + "txBody"), **about, type=kind)
            for row, cells in enumerate(shape.iter(A + "tr"), 1):
                for column, cell in enumerate(cells.iterchildren(A + "tc"), 1):
                    add(part, f"{key}/r{row}c{column}", cell.find(A + "txBody"), **about, type="cell")
        for notes in package.related(part, "notesSlide"):
            for body in package.tree(notes).iterfind(f".//{P}ph[@type='body']/../../../{P}txBody"):
                add(notes, f"s{slide}/notes", body, slide=slide, name="Notes", type="notes")
    return targets


def list_targets(find_targets, file, output):
    package = Package(file)
    listing = {"source_sha256": package.digest(), "targets": [one.listing() for one in find_targets(package)]}
    saved = write_new(output, json.dumps(listing, ensure_ascii=False, indent=1).encode())
    return {"ok": True, "output": saved, "source_sha256": listing["source_sha256"], "targets": len(listing["targets"])}
