"""Enlarges a region of a picture or a PDF page."""
import base64
import io

from .results import Failure, ZOOM_SIDE, existing_file, need


def zoom(file, region):
    source = existing_file(file)
    try:
        left, top, right, bottom = map(float, region.split(","))
        if not (0 <= left < right <= 1 and 0 <= top < bottom <= 1):
            raise ValueError
    except ValueError:
        raise Failure("invalid_region", "The region must be four fractions: left, top, right, bottom.") from None
    images = need("PIL.Image")
    with open(source, "rb") as stream:
        is_pdf = stream.read(5) == b"%PDF-"
    if is_pdf:
        page = need("pypdfium2").PdfDocument(str(source))[0]
        width, height = page.get_size()
        margins = (left * width, (1 - bottom) * height, (1 - right) * width, top * height)
        scale = ZOOM_SIDE / max((right - left) * width, (bottom - top) * height)
        image = page.render(scale=scale, crop=margins).to_pil()
    else:
        image = need("PIL.ImageOps").exif_transpose(images.open(source))
        x, y = int(left * image.width), int(top * image.height)
        image = image.crop((x, y, max(x + 1, round(right * image.width)), max(y + 1, round(bottom * image.height))))
    image, scale = image.convert("RGBA"), ZOOM_SIDE / max(image.size)
    image = image.resize([max(1, round(side * scale)) for side in image.size], images.Resampling.LANCZOS)
    output = io.BytesIO()
    images.alpha_composite(images.new("RGBA", image.size, "white"), image).convert("RGB").save(output, "JPEG", quality=88)
    return {"data": base64.b64encode(output.getvalue()).decode()}
