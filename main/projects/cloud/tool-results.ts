import { parseJson } from '../../contracts/values/json.ts';
import { fieldsOf, recordsOf, type PlainRecord } from '../../contracts/values/records.ts';

export class CloudFolderChangedError extends Error {
  override readonly name = 'CloudFolderChangedError';

  constructor(file: string) {
    super(`${file} changed in the cloud`);
  }
}

/** Providers' answers are read leniently: what is missing or of another type is empty. */
export const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** The parts of a tool's result. Throws for a failed one; `file` names what a refused precondition was about. */
export function contentOf(result: unknown, file = 'file'): PlainRecord[] {
  const { isError, content } = fieldsOf(result);
  const parts = recordsOf(content);
  if (isError !== true) return parts;
  if (JSON.stringify(result).includes('file_changed')) throw new CloudFolderChangedError(file);
  throw new Error(parts.map(({ text }) => textOf(text)).find(Boolean) ?? 'The cloud folder service failed');
}

/** The data in a tool's result, wherever the connector has put it. */
export function dataOf(result: unknown, file?: string): PlainRecord {
  const parts = contentOf(result, file);
  const structured = fieldsOf(fieldsOf(result)['structuredContent']);
  if (Object.keys(structured).length > 0)
    return 'data' in structured ? fieldsOf(structured['data']) : structured;
  for (const { type, text } of parts) {
    const value = type === 'text' ? parseJson(textOf(text)) : undefined;
    if (value !== undefined) return fieldsOf(value);
  }
  return fieldsOf(result);
}

/** The items of a paged listing, up to the page that has an item to stop at. Never passes a part off as the whole. */
export async function pagedItems(
  page: (token: string | undefined) => Promise<PlainRecord>,
  listName: string,
  maxPages: number,
  stopAt: (item: PlainRecord) => boolean = () => false,
): Promise<PlainRecord[]> {
  const items: PlainRecord[] = [];
  let token: string | undefined;
  for (let count = 0; count < maxPages; count += 1) {
    const data = await page(token);
    // Taken for an empty folder, such an answer would delete the project's files here.
    if (!Array.isArray(data[listName])) throw new Error('The cloud folder service answered without its list');
    const found = recordsOf(data[listName]);
    items.push(...found);
    token = textOf(data['nextPageToken']);
    if (token === '' || found.some(stopAt)) return items;
  }
  throw new Error('The cloud folder has too many items to list');
}
