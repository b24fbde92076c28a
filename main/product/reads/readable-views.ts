import { CloudSupabaseError } from '../../cloud/errors.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { isAbortError } from '../../contracts/values/errors.ts';
import { reportUnreadable } from '../../support/readable-entries.ts';

/**
 * The entries of a list as the window shows them, each made with further reads. One whose data cannot be read is left
 * out; a failure that has nothing to do with the entry fails the list.
 */
export async function readableViews<Entry extends { readonly id: string }, View>(
  list: string,
  entries: readonly Entry[],
  view: (entry: Entry) => Promise<View>,
): Promise<View[]> {
  const views = entries.map(async (entry): Promise<View[]> => {
    try {
      return [await view(entry)];
    } catch (error) {
      if (!isOwnFault(error)) throw error;
      reportUnreadable({ list, id: entry.id, error });
      return [];
    }
  });
  return (await Promise.all(views)).flat();
}

function isOwnFault(error: unknown): boolean {
  if (error instanceof ProductBoundaryError) return error.issue === 'unavailable';
  return !(error instanceof CloudSupabaseError) && !isAbortError(error);
}
