"""Formatted text for scripts that use python-docx or python-pptx."""
import re

from .package import A
from .runs import SlideText

MARKDOWN_MARKS = {"**": "bold", "*": "italic", "~~": "strike", "<u>": "underline", "</u>": "underline"}


def add_markdown_runs(paragraph, text):
    r"""Appends text with *italic*, **bold**, <u>underline</u> and ~~strikethrough~~ as runs, and returns them.

    Takes a paragraph of python-docx or python-pptx. \* is an asterisk; a mark that is never closed stays text.
    """
    pieces, active, runs = re.split(r"(\\[*~<\\]|\*\*|\*|~~|</?u>)", text), set(), []
    for index, piece in enumerate(pieces):
        name, closer = MARKDOWN_MARKS.get(piece), "</u>" if piece == "<u>" else piece
        if name in active and piece != "<u>":
            active.remove(name)
        elif name and piece != "</u>" and closer in pieces[index + 1 :] and not pieces[index + 1][:1].isspace():
            active.add(name)
        elif piece:
            run = paragraph.add_run()
            run.text = piece[1:] if index % 2 and piece[0] == "\\" else piece
            for mark in active:
                if mark == "strike" and run._r.tag == A + "r":
                    # python-pptx has no property for it.
                    SlideText().apply(run._r, {mark: True})
                else:
                    setattr(run.font, mark, True)
            runs.append(run)
    return runs
