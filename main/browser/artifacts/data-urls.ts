const DELIMITERS = String.raw`\s<>"'\x60()[\]`;
/** Matches a header without its comma too, so that the search never returns to what it has passed. */
const DATA_URL = new RegExp(
  String.raw`data:(?:(?:image|audio)/[a-z0-9.+-]+(?![a-z0-9.+-])|application/pdf|text/csv)` +
    `(?=[;,])[^,${DELIMITERS}]*(,[^${DELIMITERS}]*)?`,
  'gi',
);

export function replaceDataUrls(text: string, replace: (url: string) => string): string {
  return text.replace(DATA_URL, (url, body?: string) => (body === undefined ? url : replace(url)));
}

export function dataUrlType(url: string): string {
  return url.slice('data:'.length, url.search(/[;,]/)).toLowerCase();
}

/** Null when the data is malformed or beyond the limit. */
export function decodeDataUrl(url: string, maxBytes: number): Buffer | null {
  const comma = url.indexOf(',');
  const body = url.slice(comma + 1);
  const isBase64 = url.slice(0, comma).toLowerCase().endsWith(';base64');
  if (body.length > (isBase64 ? Math.ceil(maxBytes / 3) * 4 : 3 * maxBytes)) return null;
  const bytes = isBase64 ? decodeBase64(body) : decodePercents(body);
  return bytes && bytes.length <= maxBytes ? bytes : null;
}

function decodeBase64(body: string): Buffer | null {
  return body.length % 4 === 0 && /^[A-Za-z0-9+/]+={0,2}$/.test(body) ? Buffer.from(body, 'base64') : null;
}

function decodePercents(body: string): Buffer | null {
  try {
    return Buffer.from(decodeURIComponent(body));
  } catch {
    return null;
  }
}
