import { z } from 'zod';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { CacheCursor } from '../../contracts/cloud/local-data.ts';

const CursorSchema = z.object({ id: z.string(), value: z.string() });

/** The text by which the window, and the cloud, know the last record of a page. */
export function encodeCursorText(cursor: { readonly id: string; readonly value: string }): string {
  const { id, value } = cursor;
  return Buffer.from(JSON.stringify({ id, value })).toString('base64url');
}

export function encodeCachedProductCursor(cursor: CacheCursor | null): string | null {
  return cursor && encodeCursorText({ id: cursor.id, value: cursor.updatedAt });
}

export function decodeCachedProductCursor(text: string | null): CacheCursor | null {
  if (text === null) return null;
  try {
    const { id, value } = CursorSchema.parse(JSON.parse(Buffer.from(text, 'base64url').toString('utf8')));
    return { id, updatedAt: value };
  } catch {
    throw new ProductBoundaryError('invalid_argument', 'Invalid page cursor.');
  }
}
