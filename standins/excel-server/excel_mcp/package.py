import io


def apply(workbook, written):
    """Returns the bytes of the saved workbook."""
    stream = io.BytesIO()
    workbook.save(stream)
    return stream.getvalue()
