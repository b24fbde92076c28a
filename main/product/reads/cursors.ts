import { z } from 'zod';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { CacheCursor } from '../../contracts/cloud/local-data.ts';

const CursorSchema = z.object({ id: z.string(), value: z.string() });
/** The last record of a page, by its identity and the value that the page is ordered by. */
type Cursor = z.infer<typeof CursorSchema>;

/** The text by which the window, and the cloud, know a cursor. */
export function encodeCursorText({ id, value }: Cursor): string {
  return Buffer.from(JSON.stringify({ id, value })).toString('base64url');
}

export function decodeCursorText(text: string): Cursor {
  try {
    return CursorSchema.parse(JSON.parse(Buffer.from(text, 'base64url').toString('utf8')));
  } catch {
    throw invalidCursor();
  }
}

export function encodeCachedProductCursor(cursor: CacheCursor | null): string | null {
  return cursor && encodeCursorText({ id: cursor.id, value: cursor.updatedAt });
}

export function decodeCachedProductCursor(text: string | null): CacheCursor | null {
  if (text === null) return null;
  const { id, value } = decodeCursorText(text);
  return { id, updatedAt: savedTime(value) };
}

/** The local copy knows times to the millisecond. A page that came from the cloud names its last one more exactly. */
export function savedTime(text: string): string {
  const time = new Date(text);
  if (Number.isNaN(time.getTime())) throw invalidCursor();
  return time.toISOString();
}

function invalidCursor(): ProductBoundaryError {
  return new ProductBoundaryError('invalid_argument', 'Invalid page cursor.');
}
