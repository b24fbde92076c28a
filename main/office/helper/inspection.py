"""The inspect command."""
import posixpath
import re
import zipfile

from .package import Package, SAFE_XML, local
from .results import Failure, need, paged


def cell_name(title, cell):
    is_plain = re.fullmatch(r"[^\W\d][\w.]*", title) and not re.fullmatch(r"[A-Za-z]{1,3}\d+|[RrCc]\d*", title)
    return f"{title}!{cell}" if is_plain else "'" + title.replace("'", "''") + f"'!{cell}"


def stream_cells(package, part):
    """Reads an XML part to its end in little memory, and yields its spreadsheet cells."""
    with package.archive.open(part) as stream:
        for _, element in need("lxml.etree").iterparse(stream, **SAFE_XML):
            parent = element.getparent()
            if parent is None and element.getroottree().docinfo.doctype:
                raise ValueError("it declares a document type")
            if local(element.tag) == "c":
                yield element
            if parent is not None and local(parent.tag) != "c":
                element.clear()
                while element.getprevious() is not None:
                    del parent[0]


def inspect(name, offset=0, limit=10):
    package, formulas = Package(name), 0
    errors = [f"The part {part} is missing." for part in ("[Content_Types].xml", "_rels/.rels") if part not in package.names]
    uncached, error_cells, external, sheets = [], [], [], {}
    try:
        main = package.main_part()
        sheets = {part: sheet.get("name") for sheet, part in package.listed(main, "{*}sheet")}
    except Failure as failure:
        errors.append(str(failure))
    for part in sorted(package.names):
        try:
            if part.endswith(".rels"):
                folder, listing = posixpath.split(part)
                owner = posixpath.join(posixpath.dirname(folder), listing[: -len(".rels")])
                for _, _, target, is_external in package.relationships(owner):
                    if is_external:
                        external.append({"part": owner, "target": target[:200]})
                    elif target not in package.names:
                        errors.append(f"{part} points to {target}, which is missing.")
            elif part.endswith(".xml"):
                for cell in filter(lambda _: part in sheets, stream_cells(package, part)):
                    value, has_formula = cell.findtext("{*}v"), cell.find("{*}f") is not None
                    formulas += has_formula
                    if cell.get("t") == "e":
                        error_cells.append({"cell": cell_name(sheets[part], cell.get("r")), "error": value})
                    elif has_formula and not value and (value is None or cell.get("t") != "str"):
                        uncached.append(cell_name(sheets[part], cell.get("r")))
            elif not part.endswith("/"):
                with package.archive.open(part) as stream:
                    while stream.read(1 << 20):
                        pass
        except (Failure, SyntaxError, ValueError, zipfile.BadZipFile) as error:
            errors.append(f"{part}: {str(error)[:200]}")
    found = {
        "errors": errors,
        "missing_formula_caches": uncached,
        "error_cells": error_cells,
        "external_relationships": external,
    }
    counts = {"parts": len(package.names), "sheets": len(sheets), "formulas": formulas}
    counts.update({name: len(items) for name, items in found.items()})
    return {"ok": not errors, "errors": [], "counts": counts, **paged(found, offset, limit)}
