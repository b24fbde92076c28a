"""Runs of text. Word and PowerPoint differ in their elements, so each has a class with the same methods."""
import copy
import re

from .package import A, W, local
from .results import Failure

FORMAT_RULES = {
    **dict.fromkeys(["bold", "italic", "underline", "strike"], lambda value: isinstance(value, bool)),
    "color": lambda value: isinstance(value, str) and re.fullmatch("[0-9A-Fa-f]{6}", value),
    "highlight": lambda value: isinstance(value, str) and value in HIGHLIGHTS,
    "size": lambda value: type(value) in (int, float) and 1 <= value <= 1638,
    "font": lambda value: isinstance(value, str) and 0 < len(value) < 64,
}
HIGHLIGHTS = {"yellow": "FFFF00", "green": "00FF00", "cyan": "00FFFF", "magenta": "FF00FF", "red": "FF0000", "none": ""}


def put(parent, tag, order, **attributes):
    """Sets a child, at its place in the schema's order: Office refuses a file with another order."""
    for old in parent.findall(tag):
        parent.remove(old)
    later = order[order.index(local(tag)) + 1 :]
    child = parent.makeelement(tag, attributes)
    parent.insert(next((index for index, one in enumerate(parent) if local(one.tag) in later), len(parent)), child)
    return child


def described(element):
    """A property as plain data: its only value, or its attributes and children."""
    fields = {local(name): value for name, value in element.items()}
    for child in element.iterchildren("{*}*"):
        name = local(child.tag)
        fields[name] = [fields[name], described(child)] if name in fields else described(child)
    return fields["val"] if list(fields) == ["val"] else fields or True


def properties(element, without=()):
    found = {} if element is None else described(element)
    return {name: value for name, value in ({} if found is True else found).items() if name not in without}


def field_of(value, name):
    return value.get(name, value) if isinstance(value, dict) else value


class WordText:
    CHARACTERS = {W + "tab": "\t", W + "br": "\n", W + "cr": "\n", W + "noBreakHyphen": "\u2011"}
    SWITCHES = {"b": "bold", "i": "italic", "strike": "strike"}
    ORDER = """rStyle rFonts b bCs i iCs caps smallCaps strike dstrike outline shadow emboss imprint noProof
        snapToGrid vanish webHidden color spacing w kern position sz szCs highlight u effect bdr shd fitText
        vertAlign rtl cs em lang eastAsianLayout specVanish oMath rPrChange""".split()

    def __init__(self, package, main):
        styles = next((package.tree(part) for part in package.related(main, "styles")), None)
        found = [] if styles is None else styles.findall(W + "style")
        self._styles = {style.get(W + "styleId"): style for style in found}
        defaults = (one for one in found if one.get(W + "type") == "paragraph" and one.get(W + "default") in ("1", "true"))
        self._default_style = next((one.get(W + "styleId") for one in defaults), None)
        self._defaults = {} if styles is None else self._own(styles.find(f"{W}docDefaults/{W}rPrDefault/{W}rPr"))

    def runs(self, paragraph):
        owners = (W + "p", W + "del", W + "moveFrom")
        return [run for run in paragraph.iter(W + "r") if next(run.iterancestors(*owners)) is paragraph]

    def text(self, run):
        return "".join(map(self._text_of, run))

    def _text_of(self, child):
        return child.text or "" if child.tag == W + "t" else self.CHARACTERS.get(child.tag, "")

    def split(self, run, offset):
        right = copy.deepcopy(run)
        for child, twin in zip(list(run), list(right)):
            text = self._text_of(child)
            if 0 < offset < len(text):
                self._fill(child, text[:offset])
                self._fill(twin, text[offset:])
            elif child.tag != W + "rPr":
                right.remove(twin) if offset > 0 else run.remove(child)
            offset -= len(text)
        run.addnext(right)

    def set_text(self, run, text):
        """Pictures, note marks and field marks in the run stay. Returns the runs that hold the text."""
        old = [child for child in run if self._text_of(child)]
        for piece in filter(None, re.split(r"([\t\n])", text)):
            child = run.makeelement({"\t": W + "tab", "\n": W + "br"}.get(piece, W + "t"))
            old[0].addprevious(self._fill(child, piece) if child.tag == W + "t" else child)
        for child in old:
            run.remove(child)
        if all(child.tag == W + "rPr" for child in run):
            run.getparent().remove(run)
        return [run] if text else []

    def _fill(self, element, text):
        element.text = text
        element.set("{http://www.w3.org/XML/1998/namespace}space", "preserve")
        return element

    def apply(self, run, wanted):
        if run.find(W + "rPr") is None:
            run.insert(0, run.makeelement(W + "rPr"))
        for name, value in wanted.items():
            tag, setting = {
                "underline": ("u", "single" if value else "none"),
                "size": ("sz", name == "size" and round(value * 2)),
                "font": ("rFonts", value),
                **{known: (tag, int(value is True)) for tag, known in self.SWITCHES.items()},
            }.get(name, (name, value))
            names = ("ascii", "hAnsi", "cs") if name == "font" else ("val",)
            put(run.find(W + "rPr"), W + tag, self.ORDER, **{W + one: str(setting) for one in names})

    def paragraph_format(self, paragraph):
        return properties(paragraph.find(W + "pPr"), without=("rPr", "pPrChange"))

    def format(self, paragraph, run):
        direct = self._own(run.find(W + "rPr"))
        style = self.paragraph_format(paragraph).get("pStyle", self._default_style)
        outer, inner = self._style(style), self._style(direct.get("rStyle"))
        # Set in both the paragraph's and the run's style, a switch cancels itself out.
        toggled = {name: False for name in self.SWITCHES.values() if outer.get(name) and inner.get(name)}
        merged = {**self._defaults, **outer, **inner, **toggled, **direct}
        return {name: value for name, value in merged.items() if value is not False}

    def _style(self, key, seen=()):
        style = self._styles.get(key)
        if style is None or key in seen:
            return {}
        return {**self._style(properties(style).get("basedOn"), (*seen, key)), **self._own(style.find(W + "rPr"))}

    def _own(self, element):
        found = {}
        for name, value in properties(element, without=("lang", "noProof", "rPrChange", "bCs", "iCs", "szCs")).items():
            if name in self.SWITCHES:
                found[self.SWITCHES[name]] = value not in ("0", "false", "off")
            elif name == "u":
                found["underline"] = {"single": True, "none": False}.get(str(field_of(value, "val")), value)
            elif name == "sz" and str(value).isdigit():
                found["size"] = int(value) / 2
            elif name == "rFonts":
                if font := isinstance(value, dict) and (value.get("asciiTheme") or value.get("ascii")):
                    found["font"] = font
            else:
                found[name] = value != "none" and (field_of(value, "val") if name == "color" else value)
        return found


class SlideText:
    FILLS = ["noFill", "solidFill", "gradFill", "blipFill", "pattFill", "grpFill"]
    ORDER = ["ln", *FILLS, *"effectLst effectDag highlight uLnTx uLn uFillTx uFill latin ea cs sym".split()]
    ORDER += ["hlinkClick", "hlinkMouseOver", "rtl", "extLst"]
    # The attribute, and its values for on and off.
    SWITCHES = {
        "bold": ("b", "1", "0"),
        "italic": ("i", "1", "0"),
        "underline": ("u", "sng", "none"),
        "strike": ("strike", "sngStrike", "noStrike"),
    }

    def runs(self, paragraph):
        return list(paragraph.iterchildren(A + "r", A + "br", A + "fld"))

    def text(self, run):
        return "\v" if run.tag == A + "br" else run.findtext(A + "t") or ""

    def split(self, run, offset):
        self._refuse_field(run)
        text, right = self.text(run), copy.deepcopy(run)
        run.find(A + "t").text, right.find(A + "t").text = text[:offset], text[offset:]
        run.addnext(right)

    def set_text(self, run, text):
        self._refuse_field(run)
        made = self.new_runs(run, run.find(A + "rPr"), text)
        for one in made:
            run.addprevious(one)
        run.getparent().remove(run)
        return made

    def new_runs(self, near, look, text):
        made = []
        for piece in filter(None, re.split(r"([\v\n])", text)):
            run = near.makeelement(A + ("br" if piece in "\v\n" else "r"))
            if look is not None:
                run.append(copy.deepcopy(look))
                run[0].tag = A + "rPr"
            if run.tag == A + "r":
                run.append(near.makeelement(A + "t"))
                run[-1].text = piece
            made.append(run)
        return made

    def _refuse_field(self, run):
        if run.tag == A + "fld":
            raise Failure("field_text", "That text is a field, such as a slide number, which PowerPoint fills in.")

    def apply(self, run, wanted):
        if run.find(A + "rPr") is None:
            run.insert(0, run.makeelement(A + "rPr"))
        look = run.find(A + "rPr")
        for name, value in wanted.items():
            if name in self.SWITCHES:
                attribute, on, off = self.SWITCHES[name]
                look.set(attribute, on if value else off)
            elif name == "size":
                look.set("sz", str(round(value * 100)))
            elif name == "font":
                put(look, A + "latin", self.ORDER, typeface=value)
            else:
                tags, color = (self.FILLS, value) if name == "color" else (["highlight"], HIGHLIGHTS[value])
                for old in [child for child in look if local(child.tag) in tags]:
                    look.remove(old)
                if color:
                    holder = put(look, A + ("solidFill" if name == "color" else "highlight"), self.ORDER)
                    holder.append(look.makeelement(A + "srgbClr", val=color))

    def paragraph_format(self, paragraph):
        return properties(paragraph.find(A + "pPr"))

    def format(self, paragraph, run):
        """What the run sets itself. The rest comes from the layout and the master."""
        found = properties(run.find(A + "rPr"), without=("lang", "altLang", "dirty", "err", "smtClean"))
        for name, (attribute, on, off) in self.SWITCHES.items():
            if (value := found.pop(attribute, None)) is not None:
                found[name] = {on: True, off: False, "true": True, "false": False}.get(value, value)
        if "sz" in found:
            found["size"] = int(found.pop("sz")) / 100
        for tag, name, field in (("latin", "font", "typeface"), ("solidFill", "color", "srgbClr")):
            if tag in found:
                found[name] = field_of(found.pop(tag), field)
        return found
