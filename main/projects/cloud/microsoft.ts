/*
 * Reaches a OneDrive or SharePoint folder through a connector's tools. Resolving walks down the
 * path from the user's own drive or from a library, and ends with a drive id and an item id, since
 * an item is addressed by both. The remote built on that pair sends the drive id with its tool
 * calls. Listings and changes pass through the tools, whereas a download asks for a link and
 * fetches the bytes directly.
 */
import type { CloudFolderLocation } from '../../contracts/links/cloud-folder.ts';
import { fieldsOf, recordsOf, type PlainRecord } from '../../contracts/values/records.ts';
import { discardBody } from '../../support/response-body.ts';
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
import { dataOf, pagedItems, textOf } from './tool-results.ts';

const PAGE_SIZE = 50;
const SITE_SEARCH_SIZE = 25;
/**
 * The dot or start before the name refuses "notsharepoint.com", and the end anchor refuses
 * "acme.sharepoint.com.example.com"; "acme.sharepoint.com" passes.
 */
const SHAREPOINT_HOST = /(?:^|\.)sharepoint\.com$/;
const LIBRARY_SEPARATOR = ' - ';

interface Place {
  readonly driveId: string;
  readonly itemId: string;
}

/** The folder's ids at OneDrive or SharePoint; null when it is not there. */
export async function resolveMicrosoftIds(
  { container, path }: CloudFolderLocation,
  connector: CloudFolderConnector,
): Promise<Place | null> {
  const call = async (tool: string, input: PlainRecord) =>
    dataOf(await connector.call('sharepoint', tool, input));
  let isOwnDrive = container.kind !== 'sharepoint';
  let driveId = container.kind === 'sharepoint' ? await findLibrary(container.library, call) : '';
  let itemId = '';
  if (!isOwnDrive && driveId === '') return null;
  // With no names to walk, no listing would supply an item id, so the library's root is asked for
  // its own.
  if (!isOwnDrive && path.length === 0) {
    itemId = textOf(
      (await call('sharepoint_get_file_metadata', { drive_id: driveId, item_id: 'root' }))['id'],
    );
  }
  // Reads isOwnDrive, driveId and itemId at the time of each call, so every round of the loop
  // below lists the folder that the round before has found.
  const page = async (token: string | undefined) => {
    const input = {
      top: PAGE_SIZE,
      ...(itemId && { folder_id: itemId }),
      ...(token && { next_page_token: token }),
    };
    if (!isOwnDrive) return call('sharepoint_list_files', { drive_id: driveId, ...input });
    return dataOf(await connector.call('onedrive', 'onedrive_list_files', input));
  };
  for (const name of path) {
    const isNamed = (item: PlainRecord) => sameName(item['name'], name);
    const child = (await pagedItems(page, 'value', MAX_LOOKUP_PAGES, isNamed)).find(isNamed);
    if (!child) return null;
    // A shortcut leads into somebody else's drive.
    const target = fieldsOf(child['remoteItem']);
    const isShortcut = textOf(target['id']) !== '' && driveOf(target) !== '';
    const item = isShortcut ? target : child;
    // Once a shortcut has been followed this stays false, and deeper levels are listed by drive
    // id. A link whose remoteItem has id "shared" in drive "theirs" makes the next round list
    // folder "shared" there.
    isOwnDrive &&= !isShortcut;
    itemId = textOf(item['id']);
    // An item that names no drive lies in the one already known.
    driveId = driveOf(item) || driveId;
  }
  return driveId && itemId ? { driveId, itemId } : null;
}

const driveOf = (item: PlainRecord) => textOf(fieldsOf(item['parentReference'])['driveId']);

/** A synced library is named "site - library", and either part may hold the separator itself. */
async function findLibrary(name: string, call: (tool: string, input: PlainRecord) => Promise<PlainRecord>) {
  const parts = name.split(LIBRARY_SEPARATOR);
  // Tries every cut from the left: "A - B - C" is first site "A" with library "B - C", then site
  // "A - B" with library "C". A name without the separator has one part, so the loop does not run
  // and nothing is found.
  for (let cut = 1; cut < parts.length && parts[0] !== ''; cut += 1) {
    const siteName = parts.slice(0, cut).join(LIBRARY_SEPARATOR);
    const libraryName = parts.slice(cut).join(LIBRARY_SEPARATOR);
    if (libraryName === '') continue;
    const sites = await call('sharepoint_search_sites', { query: siteName, top: SITE_SEARCH_SIZE });
    for (const site of recordsOf(sites['value'])) {
      if (!textOf(site['id']) || !sameName(textOf(site['displayName']) || site['name'], siteName)) continue;
      const libraries = recordsOf(
        (await call('sharepoint_list_libraries', { site_id: site['id'] }))['value'],
      );
      const driveId = textOf(libraries.find((library) => sameName(library['name'], libraryName))?.['id']);
      // A site of the right name may lack the library, so the search goes on with the next site,
      // then with the next cut.
      if (driveId) return driveId;
    }
  }
  return '';
}

/** SharePoint's tools serve OneDrive folders too, by their drive's id. */
export function microsoftRemote(
  { driveId, itemId }: Place,
  connector: CloudFolderConnector,
  fetch: typeof globalThis.fetch,
): CloudFolderRemote {
  const call = async (tool: string, input: PlainRecord, signal: AbortSignal | undefined, file?: string) =>
    dataOf(await connector.call('sharepoint', tool, { drive_id: driveId, ...input }, signal), file);
  const change = async (...request: Parameters<typeof call>) => requireEntry(entryOf(await call(...request)));
  return {
    service: 'sharepoint',
    rootId: itemId,

    async children(folderId, signal) {
      const page = (token: string | undefined) =>
        call(
          'sharepoint_list_files',
          { folder_id: folderId, top: PAGE_SIZE, ...(token && { next_page_token: token }) },
          signal,
        );
      return (await pagedItems(page, 'value', MAX_LISTING_PAGES)).flatMap((item) => entryOf(item) ?? []);
    },

    async download({ id, name }, destination, signal) {
      const metadata = await call('sharepoint_get_file_metadata', { item_id: id }, signal);
      const link = safeDownloadLink(metadata['@microsoft.graph.downloadUrl']);
      if (link === null) throw new Error(`${name} has no download link`);
      // Only this link's host has been checked, so a redirect has to fail instead of being
      // followed to another one.
      const response = await fetch(link, { redirect: 'error', credentials: 'omit', signal: signal ?? null });
      // A response without a body still has to write a file, an empty one.
      if (response.ok) return writeAtomically(destination, response.body ?? new Uint8Array());
      discardBody(response);
      throw new Error(`${name} couldn't be downloaded (${response.status})`);
    },

    replace: ({ id, name, precondition }, path, signal) =>
      change(
        'sharepoint_replace_file',
        { item_id: id, file: { path, name }, if_match: precondition },
        signal,
        name,
      ),
    create: (parentId, path, name, signal) =>
      change('sharepoint_upload_file', { folder_id: parentId, file: { path, name } }, signal),
    createFolder: (parentId, name, signal) =>
      change('sharepoint_create_folder', { parent_id: parentId, name }, signal),
  };
}

/** The link comes from a connector, so it may lead nowhere but to SharePoint Online itself. */
function safeDownloadLink(value: unknown): string | null {
  const url = URL.parse(textOf(value));
  // URL.parse gives null for text that is no URL, and the first comparison already turns that
  // away. The search for "#" in href also finds an empty fragment, for which url.hash would be
  // empty. An explicit port 443 passes, because the parser drops the default port of https.
  if (url?.protocol !== 'https:' || url.username || url.password || url.port || url.href.includes('#'))
    return null;
  return SHAREPOINT_HOST.test(url.hostname) ? url.href : null;
}

function entryOf(item: PlainRecord): CloudFolderEntry | null {
  const { size, deleted, folder, remoteItem } = item;
  const [id, name, precondition] = [textOf(item['id']), textOf(item['name']), textOf(item['eTag'])];
  if (id === '' || name === '' || deleted) return null;
  // The cTag follows the content alone, while the eTag also changes with metadata such as the
  // name. Hence a rename does not look like new content, yet a replacement is sent with the
  // stricter eTag. A shortcut has its folder mark inside remoteItem.
  return {
    id,
    name,
    folder: Boolean(folder ?? fieldsOf(remoteItem)['folder']),
    size: typeof size === 'number' ? size : 0,
    version: textOf(item['cTag']) || precondition,
    precondition,
  };
}
