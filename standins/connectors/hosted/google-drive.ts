/*
 * Translates Google-style tool arguments into calls on the shared drive store and shapes the
 * answers. Ids are resolved through find, and view turns stored items into file records. A
 * download takes two steps: the tool only hands out a resource link, and readResource later turns
 * that link into bytes. The version shown by view is what google_drive_update_file expects back,
 * so a client has to read an item before replacing it.
 */
import path from 'node:path';
import { z } from 'zod';
import { connectorOutgoingFileReferenceSchema as file } from '../../../main/contracts/agents/connector-files.ts';
import { includesFolded } from '../../../main/contracts/values/text.ts';
import { jsonResult, tool, type HostedConnector } from '../connector.ts';
import { DRIVE_ROOTS, DriveError, type DriveItem, type Drives } from '../drives/drives.ts';

/**
 * The folder above My Drive, given to drives.find as the place to look, so lookups by id are not
 * confined to My Drive.
 */
const ACCOUNT = path.dirname(DRIVE_ROOTS.myDrive);
/**
 * Written by the download tool and stripped again by readResource, so both must keep using the
 * same prefix.
 */
const FILE_URI = 'gdrive://files/';

const id = z.string().min(1);
const paging = { page_size: z.int().min(1).max(200).default(100), page_token: id.optional() };

/**
 * "root" is an alias and not an item id, so it has to be caught before the lookup by id.
 */
const find = (drives: Drives, itemId: string) =>
  itemId === 'root' ? drives.root('myDrive') : drives.find(itemId, ACCOUNT);

/** The sync client shows a native document as a ".gdoc" file. */
function view({ id: itemId, name, isFolder, size, version, modified }: DriveItem) {
  const common = { id: itemId, name, version, modifiedTime: modified };
  // Tested before the name, so a folder called "plans.gdoc" is still reported as a folder.
  if (isFolder) return { ...common, mimeType: 'application/vnd.google-apps.folder' };
  if (name.endsWith('.gdoc')) return { ...common, mimeType: 'application/vnd.google-apps.document' };
  // Only this case carries a size, and as a string: 2048 becomes "2048".
  return { ...common, mimeType: 'application/octet-stream', size: String(size) };
}

export const GOOGLE_DRIVE: HostedConnector = {
  key: 'google-drive',
  name: 'Google Drive',
  description: 'List, download and upload the files in your Drive and in shared drives.',
  signIn: 'browser',
  tools: [
    tool(
      {
        name: 'google_drive_list_shared_drives',
        description: 'Lists the shared drives, optionally by a part of their name.',
        risk: 'read',
        input: { name: z.string().default(''), ...paging },
      },
      ({ drives }, input) => {
        const { items, ...next } = drives.page(
          drives.root('sharedDrives'),
          input.page_size,
          input.page_token,
        );
        // The filter runs after the page is cut, so a page of 100 drives with 3 matches returns 3,
        // while the fields in next still belong to the unfiltered page.
        const found = items.filter(({ name }) => includesFolded(name, input.name));
        return jsonResult({ drives: found.map((drive) => ({ id: drive.id, name: drive.name })), ...next });
      },
    ),
    tool(
      {
        name: 'google_drive_list_folder_items',
        description: 'Lists a folder. Your own Drive is "root".',
        risk: 'read',
        input: { folder_id: id, ...paging },
      },
      ({ drives }, input) => {
        const { items, ...next } = drives.page(
          find(drives, input.folder_id),
          input.page_size,
          input.page_token,
        );
        return jsonResult({ files: items.map(view), ...next });
      },
    ),
    tool(
      {
        name: 'google_drive_download_file',
        description: 'Downloads a file.',
        risk: 'read',
        input: { fileId: id },
      },
      ({ drives }, { fileId }) => {
        // Looked up for its name and kind only; the content is not read until the link is
        // followed.
        const { name, isFolder } = find(drives, fileId);
        if (isFolder) throw new DriveError('not_a_file');
        return { content: [{ type: 'resource_link', uri: FILE_URI + fileId, name }] };
      },
    ),
    tool(
      {
        name: 'google_drive_upload_file',
        description: 'Uploads a new file, also beside another one of the same name.',
        risk: 'write',
        input: { folderId: id, file },
      },
      ({ drives, member }, input) =>
        jsonResult({
          file: view(drives.create(find(drives, input.folderId), member.userId, input.file, 'keep both')),
        }),
    ),
    tool(
      {
        name: 'google_drive_update_file',
        description: 'Replaces the content of a file, unless it has changed since the given version.',
        risk: 'write',
        input: { file_id: id, file, expected_version: id },
      },
      ({ drives, member }, input) =>
        jsonResult(
          view(
            drives.replace(find(drives, input.file_id), input.expected_version, member.userId, input.file),
          ),
        ),
    ),
  ],
  readResource({ drives }, uri) {
    try {
      const blob = drives.read(find(drives, uri.replace(FILE_URI, ''))).toString('base64');
      return [{ uri, mimeType: 'application/octet-stream', blob }];
    } catch {
      // A failed lookup and a failed read both end as undefined instead of an exception.
      return undefined;
    }
  },
};
