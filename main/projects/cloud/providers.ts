/*
 * Chooses between Google and Microsoft by a folder's location. A location is first resolved to the
 * provider's ids, and a remote can be made only from a location that already holds them.
 */
import type { CloudFolderLocation } from '../../contracts/links/cloud-folder.ts';
import { isGoogleLocation } from '../drives/locations.ts';
import { CloudFolderUnavailableError, type CloudFolderConnector } from './connector.ts';
import { googleRemote, resolveGoogleIds } from './google.ts';
import { microsoftRemote, resolveMicrosoftIds } from './microsoft.ts';
import type { CloudFolderRemote } from './remote.ts';

/** The provider's ids of a folder; null when it cannot be found, for whatever reason. */
export async function resolveCloudFolderIds(
  location: CloudFolderLocation,
  connector: CloudFolderConnector,
  onFailure?: (error: unknown) => void,
): Promise<Pick<CloudFolderLocation, 'itemId' | 'driveId'> | null> {
  try {
    // The await keeps a rejection inside this try; a bare return would hand it to the caller.
    return await (isGoogleLocation(location) ? resolveGoogleIds : resolveMicrosoftIds)(location, connector);
  } catch (error) {
    // An unavailable connector gives null without a report, while other errors also reach
    // onFailure.
    if (!(error instanceof CloudFolderUnavailableError)) onFailure?.(error);
    return null;
  }
}

/** Null for a location that lacks its provider's ids. */
export function cloudFolderRemote(
  location: CloudFolderLocation,
  connector: CloudFolderConnector,
  fetch: typeof globalThis.fetch,
): CloudFolderRemote | null {
  const { itemId, driveId } = location;
  if (itemId === undefined) return null;
  if (isGoogleLocation(location)) return googleRemote(itemId, connector);
  // Microsoft needs both ids, whereas Google's item id is enough by itself.
  return driveId === undefined ? null : microsoftRemote({ driveId, itemId }, connector, fetch);
}
