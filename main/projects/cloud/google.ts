/*
 * Reaches a Google Drive folder through a connector's tools. A location is first turned into a
 * folder id by walking down its names, one listing for each; the remote built on that id then
 * lists, downloads, replaces and adds files. Both halves read their listings page by page through
 * the same helper, and the remote turns raw records into entries that can be compared by version.
 */
import type { CloudFolderLocation } from '../../contracts/links/cloud-folder.ts';
import { fieldsOf, recordsOf, type PlainRecord } from '../../contracts/values/records.ts';
import { writeAtomically } from '../atomic-write.ts';
import type { CloudFolderConnector } from './connector.ts';
import {
  MAX_LISTING_PAGES,
  MAX_LOOKUP_PAGES,
  requireEntry,
  sameName,
  type CloudFolderEntry,
  type CloudFolderRemote,
} from './remote.ts';
import { contentOf, dataOf, pagedItems, textOf } from './tool-results.ts';

/** Documents, sheets and the like have no bytes to download. */
const GOOGLE_NATIVE = 'application/vnd.google-apps.';
const GOOGLE_FOLDER = `${GOOGLE_NATIVE}folder`;
const GOOGLE_SHORTCUT = `${GOOGLE_NATIVE}shortcut`;

const LISTINGS = {
  drives: { tool: 'google_drive_list_shared_drives', pageSize: 100 },
  files: { tool: 'google_drive_list_folder_items', pageSize: 200 },
};

async function listAll(
  connector: CloudFolderConnector,
  list: keyof typeof LISTINGS,
  input: PlainRecord,
  maxPages: number,
  signal?: AbortSignal,
): Promise<PlainRecord[]> {
  const { tool, pageSize } = LISTINGS[list];
  const page = async (token: string | undefined) => {
    // The first request has no token, and spreading undefined adds no key, so page_token is left
    // out of it.
    const request = { ...input, page_size: pageSize, ...(token && { page_token: token }) };
    return dataOf(await connector.call('google-drive', tool, request, signal));
  };
  return pagedItems(page, list, maxPages);
}

/** The folder's id at Google Drive; null when it is not there, or its path is ambiguous. */
export async function resolveGoogleIds(
  { container, path, itemId }: CloudFolderLocation,
  connector: CloudFolderConnector,
): Promise<{ readonly itemId: string } | null> {
  if (itemId !== undefined) return { itemId };
  // An empty id means not found throughout the walk. In the user's own drive an empty path
  // therefore ends as null, while for a shared drive the drive's id replaces this start, so an
  // empty path there means the drive itself.
  let folderId = path.length > 0 ? 'root' : '';
  if (container.kind === 'google-shared-drive') {
    const drives = await listAll(connector, 'drives', { name: container.drive }, MAX_LOOKUP_PAGES);
    folderId = onlyNamed(drives, container.drive);
  }
  for (const name of path) {
    if (folderId === '') break;
    const items = await listAll(connector, 'files', { folder_id: folderId }, MAX_LOOKUP_PAGES);
    folderId = onlyNamed(items.flatMap(asFolder), name);
  }
  return folderId === '' ? null : { itemId: folderId };
}

/**
 * A shortcut to a folder keeps its own name but takes the target's id, so the walk goes on inside
 * the target. Other items become an empty array, which flatMap drops.
 */
function asFolder(item: PlainRecord): PlainRecord[] {
  if (item['mimeType'] === GOOGLE_FOLDER) return [item];
  const { targetId, targetMimeType } = fieldsOf(item['shortcutDetails']);
  return item['mimeType'] === GOOGLE_SHORTCUT && targetMimeType === GOOGLE_FOLDER
    ? [{ ...item, id: targetId }]
    : [];
}

/** Among several of one name, only an exact spelling decides. */
function onlyNamed(items: readonly PlainRecord[], name: string): string {
  const named = items.filter((item) => sameName(item['name'], name));
  const isExact = (item: PlainRecord) => textOf(item['name']).normalize('NFC') === name.normalize('NFC');
  // A single match counts even in another spelling. For "Plans" among "plans" and "Plans" the
  // exact filter leaves one; two folders spelled "Plans" leave another, and the result is empty.
  const [only, another] = named.length > 1 ? named.filter(isExact) : named;
  return another ? '' : textOf(only?.['id']);
}

export function googleRemote(rootId: string, connector: CloudFolderConnector): CloudFolderRemote {
  const change = async (tool: string, input: PlainRecord, signal: AbortSignal | undefined, name?: string) => {
    const data = dataOf(await connector.call('google-drive', tool, input, signal), name);
    const file = fieldsOf(data['file']);
    // The answer may hold the file under a key of its own or be the file itself; the presence of
    // an id decides.
    return requireEntry(entryOf(file['id'] ? file : data));
  };
  return {
    service: 'google-drive',
    rootId,

    async children(folderId, signal) {
      const items = await listAll(connector, 'files', { folder_id: folderId }, MAX_LISTING_PAGES, signal);
      return items.flatMap((item) => entryOf(item) ?? []);
    },

    async download({ id, name, size }, destination, signal) {
      const parts = contentOf(
        await connector.call('google-drive', 'google_drive_download_file', { fileId: id }, signal),
      );
      // The tool answers with a link, not with bytes; a second call reads that resource, whose
      // blob is base64 text.
      const uri = textOf(parts.find(({ type }) => type === 'resource_link')?.['uri']);
      if (uri === '') throw new Error(`${name} has no download link`);
      const { contents } = fieldsOf(await connector.read('google-drive', uri, signal));
      const blob = textOf(recordsOf(contents).find((part) => textOf(part['blob']))?.['blob']);
      if (blob === '' && size > 0) throw new Error(`${name} couldn't be downloaded`);
      await writeAtomically(destination, Buffer.from(blob, 'base64'));
    },

    replace: ({ id, name, precondition }, path, signal) =>
      change(
        'google_drive_update_file',
        { file_id: id, file: { path, name }, expected_version: precondition },
        signal,
        name,
      ),
    create: (folderId, path, name, signal) =>
      change('google_drive_upload_file', { folderId, file: { path, name } }, signal),
    createFolder: () => Promise.reject(new Error("New folders can't be created in Google Drive from here")),
  };
}

function entryOf(item: PlainRecord): CloudFolderEntry | null {
  const [id, name, type] = [textOf(item['id']), textOf(item['name']), textOf(item['mimeType'])];
  const folder = type === GOOGLE_FOLDER;
  // Folders carry the native prefix too, hence the exception. So do shortcuts, which listings
  // therefore leave out, although resolving a path follows them.
  if (id === '' || name === '' || item['trashed'] === true || (!folder && type.startsWith(GOOGLE_NATIVE)))
    return null;
  const precondition = textOf(item['version']);
  // Only the version field becomes the precondition: a record with just the checksum "x" gets
  // version "x" and an empty precondition.
  const version = precondition || textOf(item['md5Checksum']) || textOf(item['modifiedTime']);
  return { id, name, folder, size: Number(item['size']) || 0, version, precondition };
}
