/*
 * Presents the shared drive store as two connectors, one for the personal drive and one for team
 * sites. Handlers that touch files first call openDrive, which checks the drive id and returns
 * helpers bound to that drive: find resolves an item, view shapes it, and list pages through a
 * folder. Sites are not stored as such; librariesOf derives them from folder names. The eTag in an
 * answer is the version a later replacement must present.
 */
import { z } from 'zod';
import { connectorOutgoingFileReferenceSchema as file } from '../../../main/contracts/agents/connector-files.ts';
import { includesFolded } from '../../../main/contracts/values/text.ts';
import { jsonResult, tool, type HostedConnector } from '../connector.ts';
import { DriveError, type DriveItem, type Drives } from '../drives/drives.ts';

const id = z.string().min(1);
/**
 * Shared by the folder listings of both connectors; the SharePoint one adds drive_id.
 */
const paging = {
  folder_id: id.optional(),
  top: z.int().min(1).max(50).default(50),
  next_page_token: id.optional(),
};

/** A library's folder is named "site - library". */
function librariesOf(drives: Drives) {
  return drives.children(drives.root('libraries')).map((drive) => {
    // The last separator counts, so a site name may contain one itself: "North - South - Plans" is
    // cut at 13, giving the site "North - South" and, from 16 on, the library "Plans".
    const cut = drive.name.lastIndexOf(' - ');
    return { drive, site: drive.name.slice(0, Math.max(cut, 0)), name: drive.name.slice(cut + 3) };
  });
}

function openDrive(drives: Drives, driveId: string) {
  // Only the personal drive and the libraries can be opened; the id of an ordinary folder is
  // refused even if that folder exists.
  const all = [drives.root('oneDrive'), ...librariesOf(drives).map(({ drive }) => drive)];
  const drive = all.find((one) => one.id === driveId);
  if (!drive) throw new DriveError('drive_not_found');
  // Stamps items with the driveId that was asked for. A version "v7" yields the eTag "v7" and the
  // cTag "c:v7"; the eTag is what sharepoint_replace_file takes as if_match.
  const view = ({ id: itemId, name, isFolder, size, version, modified }: DriveItem) => ({
    id: itemId,
    name,
    size,
    eTag: version,
    cTag: `c:${version}`,
    lastModifiedDateTime: modified,
    parentReference: { driveId },
    ...(isFolder ? { folder: {} } : { file: {} }),
  });
  // No id and "root" both mean the drive itself; other ids are looked up with the drive's own
  // place as the scope.
  const find = (itemId = 'root') => (itemId === 'root' ? drive : drives.find(itemId, drive.place));
  const list = (input: z.output<z.ZodObject<typeof paging>>) => {
    // The two connectors' own input names, top and next_page_token, are mapped here to the page
    // size and token the store takes.
    const { items, ...next } = drives.page(find(input.folder_id), input.top, input.next_page_token);
    return jsonResult({ value: items.map(view), ...next });
  };
  return { view, find, list };
}

export const ONEDRIVE: HostedConnector = {
  key: 'onedrive',
  name: 'OneDrive',
  description: 'List the files in your OneDrive.',
  signIn: 'browser',
  tools: [
    tool(
      {
        name: 'onedrive_list_files',
        description: 'Lists a folder of your OneDrive.',
        risk: 'read',
        input: paging,
      },
      ({ drives }, input) => openDrive(drives, drives.root('oneDrive').id).list(input),
    ),
  ],
};

export const SHAREPOINT: HostedConnector = {
  key: 'sharepoint',
  name: 'SharePoint',
  description: 'Find, download and upload the files in your team sites.',
  signIn: 'browser',
  tools: [
    tool(
      {
        name: 'sharepoint_search_sites',
        description: 'Finds sites by a part of their name.',
        risk: 'read',
        input: { query: z.string(), top: z.int().min(1).max(50).default(25) },
      },
      ({ drives }, { query, top }) => {
        // A site with three libraries appears three times in the list, so the Set reduces it to
        // one entry and keeps the order of first appearance.
        const sites = [...new Set(librariesOf(drives).map(({ site }) => site))];
        // Cut after filtering, so top limits the matches and not the sites examined.
        const found = sites.filter((site) => includesFolded(site, query)).slice(0, top);
        return jsonResult({ value: found.map((site) => ({ id: `site:${site}`, displayName: site })) });
      },
    ),
    tool(
      {
        name: 'sharepoint_list_libraries',
        description: 'Lists the document libraries of a site.',
        risk: 'read',
        input: { site_id: id },
      },
      ({ drives }, input) => {
        // The id is rebuilt exactly as sharepoint_search_sites builds it, so the two templates
        // must stay alike. An unknown site gives an empty list, not an error.
        const libraries = librariesOf(drives).filter(({ site }) => `site:${site}` === input.site_id);
        return jsonResult({ value: libraries.map(({ drive, name }) => ({ id: drive.id, name })) });
      },
    ),
    tool(
      {
        name: 'sharepoint_list_files',
        description: 'Lists a folder of a library.',
        risk: 'read',
        input: { drive_id: id, ...paging },
      },
      ({ drives }, input) => openDrive(drives, input.drive_id).list(input),
    ),
    tool(
      {
        name: 'sharepoint_get_file_metadata',
        description: 'Describes a file or folder, and gives a download link for a file.',
        risk: 'read',
        input: { drive_id: id, item_id: id },
      },
      ({ drives }, input) => {
        const { view, find } = openDrive(drives, input.drive_id);
        const item = find(input.item_id);
        // For a folder the second spread receives false, which adds no key, so only files get a
        // download link.
        return jsonResult({
          ...view(item),
          ...(!item.isFolder && { '@microsoft.graph.downloadUrl': drives.downloadLink(item) }),
        });
      },
    ),
    tool(
      {
        name: 'sharepoint_upload_file',
        description: 'Uploads a new file to a folder.',
        risk: 'write',
        input: { drive_id: id, folder_id: id, file },
      },
      ({ drives, member }, input) => {
        const { view, find } = openDrive(drives, input.drive_id);
        // Passes 'refuse' where the Google Drive upload passes 'keep both', so the two connectors
        // treat an existing name differently.
        return jsonResult(view(drives.create(find(input.folder_id), member.userId, input.file, 'refuse')));
      },
    ),
    tool(
      {
        name: 'sharepoint_replace_file',
        description: 'Replaces the content of a file, unless it has changed since the given eTag.',
        risk: 'write',
        input: { drive_id: id, item_id: id, file, if_match: id },
      },
      ({ drives, member }, input) => {
        const { view, find } = openDrive(drives, input.drive_id);
        // The comparison with if_match is left to the store. The answer shows the item that
        // replace returns, whose eTag serves for the next replacement.
        return jsonResult(
          view(drives.replace(find(input.item_id), input.if_match, member.userId, input.file)),
        );
      },
    ),
    tool(
      {
        name: 'sharepoint_create_folder',
        description: 'Creates a folder.',
        risk: 'write',
        input: { drive_id: id, parent_id: id, name: id },
      },
      ({ drives }, input) => {
        const { view, find } = openDrive(drives, input.drive_id);
        return jsonResult(view(drives.createFolder(find(input.parent_id), input.name)));
      },
    ),
  ],
};
