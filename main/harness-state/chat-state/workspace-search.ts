/*
 * Searches a workspace for files whose path contains the query, and later turns a chosen result
 * back into a file. A search lists the files, ranks them and stores a row for each reference that
 * it returns. Resolving starts from such a row, so an id that was never stored is not found. The
 * file is then located again on disk and checked, because it may have changed since the search.
 */
import { readdir, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { z } from 'zod';
import type { PrivateWorkspaceReference } from '../../contracts/harness/private-records.ts';
import {
  HarnessWorkspaceReferenceSchema,
  type HarnessWorkspaceReference,
  type SearchHarnessWorkspaceReferencesRequest,
} from '../../contracts/harness/references.ts';
import { MAX_MEDIA_SOURCE_BYTES, mediaMimeForFile } from '../../contracts/media/types.ts';
import { foldCase } from '../../contracts/values/text.ts';
import { firstVersionCodec, OrganizationRecords, type DeviceData } from '../../local-data/device-records.ts';
import { guardAccess } from '../../local-data/member-guard.ts';
import { compareKeys } from '../../support/canonical-json.ts';
import { timestamp } from '../../support/clock.ts';
import { isInside } from '../../support/contained-path.ts';
import { sha256 } from '../../support/digest.ts';
import { activeAccess, isSameId } from '../active-access.ts';
import type { DeviceStateHarnessWorkspaceCatalogue } from '../resources/catalogue.ts';
import { referenceMimeType, UNKNOWN_MIME_TYPE } from '../resources/media-types.ts';
import { PROJECT_TEMP_FOLDER } from './stale-files.ts';

/**
 * Counts every entry met, including those that are skipped, so it limits the work and not just the
 * results.
 */
const MAX_SCANNED_ENTRIES = 20_000;
const MAX_LOCATION_LENGTH = 1024;
/**
 * Skipped by name at any depth, unlike the agents' temp folder, which is compared by its full path
 * from the workspace root.
 */
const SKIPPED_DIRECTORIES: ReadonlySet<string> = new Set(['.git', '.hg', '.svn', 'node_modules']);
const PROJECT_TEMP_LOCATION = PROJECT_TEMP_FOLDER.join('/');

export class HarnessWorkspaceFileSearchError extends Error {
  override readonly name = 'HarnessWorkspaceFileSearchError';
  readonly code: 'not_active' | 'permission_denied' | 'not_found' | 'invalid_reference';

  constructor(code: HarnessWorkspaceFileSearchError['code']) {
    // The text is the same for every failure; callers tell them apart by the code.
    super('The local workspace reference operation failed.');
    this.code = code;
  }
}

/**
 * The schema holds relativeLocation to the rules of isSafeLocation, since resolving joins it to
 * the workspace root.
 */
const references = new OrganizationRecords(
  'harness-workspace-references',
  firstVersionCodec(
    z.object({
      organizationId: z.string(),
      reference: HarnessWorkspaceReferenceSchema,
      relativeLocation: z.string().refine(isSafeLocation),
    }),
    'Unsupported workspace reference state.',
  ),
);

interface ReferenceRequest {
  readonly organizationId: string;
  readonly workspaceHandleId: string;
  readonly referenceId: string;
}

/** Finds the files that a member mentions with "@", and turns a mention back into its file. */
export class DeviceStateHarnessWorkspaceFileSearch {
  readonly #catalogue: DeviceStateHarnessWorkspaceCatalogue;
  readonly #localData: DeviceData;

  constructor(catalogue: DeviceStateHarnessWorkspaceCatalogue, localData: DeviceData) {
    this.#catalogue = catalogue;
    this.#localData = localData;
  }

  async search(
    request: SearchHarnessWorkspaceReferencesRequest,
  ): Promise<readonly HarnessWorkspaceReference[]> {
    const access = activeAccess(this.#localData, HarnessWorkspaceFileSearchError, request.organizationId);
    const { organizationId } = access.scope;
    // Query and paths are folded alike, so case does not affect a match.
    const query = foldCase(request.query);
    const refusal = () => new HarnessWorkspaceFileSearchError('not_active');
    const { after } = guardAccess(this.#localData, access, refusal);
    // Listing takes time, so its result passes through the guard for the access that the search
    // began with. An earlier match ranks first, then a shorter path: for "app", "app.ts" scores 0
    // and comes before "src/app.ts" with 4. Key order settles ties, which keeps the ranking
    // stable.
    const matches = (await after(this.#catalogue.resolve(request).then(listFiles)))
      .map((location) => ({ location, score: foldCase(location).indexOf(query) }))
      .filter(({ score }) => score !== -1)
      .toSorted(
        (left, right) =>
          left.score - right.score ||
          left.location.length - right.location.length ||
          compareKeys(left.location, right.location),
      );
    const found: HarnessWorkspaceReference[] = [];
    access.deviceState.transaction(() => {
      for (const { location: relativeLocation } of matches) {
        const reference = referenceTo(organizationId, request.workspaceHandleId, relativeLocation);
        // A file that cannot be shown does not use up a place in the limit.
        if (reference === undefined) continue;
        references.set(
          access,
          rowKey(reference.id),
          { organizationId, reference, relativeLocation },
          timestamp(),
        );
        // push returns the new length, so the loop ends as soon as the list reaches the limit, and
        // no rows are written for the remaining matches.
        if (found.push(reference) === request.limit) break;
      }
    });
    return Object.freeze(found);
  }

  async resolve(request: ReferenceRequest): Promise<PrivateWorkspaceReference> {
    const access = activeAccess(this.#localData, HarnessWorkspaceFileSearchError, request.organizationId);
    const row = references.get(access, rowKey(request.referenceId));
    if (row === null) throw new HarnessWorkspaceFileSearchError('not_found');
    const { id, workspaceHandleId, mimeType, displayName } = row.reference;
    // Different ids can share a row, because the row key drops punctuation: "reference_ab" and
    // "reference-ab" both become "reference_referenceab". The full id therefore has to match as
    // well, and so does the workspace.
    const isAsked = id === request.referenceId && workspaceHandleId === request.workspaceHandleId;
    if (!isAsked || !isSameId(row.organizationId, request.organizationId)) {
      throw new HarnessWorkspaceFileSearchError('permission_denied');
    }
    // Root and file are both resolved to real paths before they are compared. A link inside the
    // workspace that leads out of it thus fails the isInside test below.
    const root = await realpath(await this.#catalogue.resolve(request));
    const file = await realpath(path.join(root, row.relativeLocation));
    const facts = await stat(file);
    // The size limit concerns media only; other files pass at any size.
    const isTooLarge = mediaMimeForFile(mimeType ?? '', displayName) && facts.size > MAX_MEDIA_SOURCE_BYTES;
    if (!isInside(root, file) || !facts.isFile() || isTooLarge) {
      throw new HarnessWorkspaceFileSearchError('invalid_reference');
    }
    const uri = pathToFileURL(file).href;
    return {
      referenceId: id,
      uri,
      mimeType: mimeType ?? UNKNOWN_MIME_TYPE,
      displayName,
      byteSize: facts.size,
    };
  }
}

/** Breadth first, so that a huge workspace still offers what lies near its top. Links are never followed. */
async function listFiles(root: string): Promise<string[]> {
  const files: string[] = [];
  // Folders found during the loop are appended and visited later, level by level.
  const folders = [''];
  let scanned = 0;
  for (const folder of folders) {
    // A folder that cannot be read adds nothing, and the search goes on with the others.
    const entries = await readdir(path.join(root, folder), { withFileTypes: true }).catch(() => []);
    // Sorting makes the result repeatable, above all which files are reached before the limit cuts
    // the scan off.
    for (const entry of entries.toSorted((left, right) => compareKeys(left.name, right.name))) {
      scanned += 1;
      // What was found so far is still returned.
      if (scanned > MAX_SCANNED_ENTRIES) return files;
      const location = folder === '' ? entry.name : `${folder}/${entry.name}`;
      // A folder with an unsafe name is dropped here too, together with everything below it.
      if (!isSafeLocation(location)) continue;
      // These entries describe a link as a link, so it is neither a file nor a directory here and
      // falls through both branches.
      if (entry.isFile()) files.push(location);
      else if (
        entry.isDirectory() &&
        !SKIPPED_DIRECTORIES.has(entry.name) &&
        location !== PROJECT_TEMP_LOCATION
      ) {
        folders.push(location);
      }
    }
  }
  return files;
}

/** A backslash in a name would read as a separator elsewhere. */
function isSafeLocation(location: string): boolean {
  // Only whole ".." segments are refused, so "a..b/c" passes while "a/../c" does not. The last
  // test also refuses forms that are absolute on the current platform without a leading slash.
  return (
    location !== '' &&
    location.length <= MAX_LOCATION_LENGTH &&
    !/^\/|[\\\0]/.test(location) &&
    !location.split('/').includes('..') &&
    !path.isAbsolute(location)
  );
}

/** The same file always gets the same id. Undefined for a name that may not be shown to a page. */
function referenceTo(organizationId: string, workspaceHandleId: string, location: string) {
  // The NUL between the parts keeps them apart: "ab" with "c" and "a" with "bc" would otherwise
  // hash alike. A listed location cannot contain NUL itself.
  const digest = sha256(
    ['ostrel-workspace-reference', organizationId, workspaceHandleId, location].join('\0'),
  );
  return HarnessWorkspaceReferenceSchema.safeParse({
    schemaVersion: 1,
    id: `reference_${digest}`,
    workspaceHandleId,
    kind: 'file',
    displayName: path.posix.basename(location),
    displayLocation: location,
    mimeType: referenceMimeType(location),
  }).data;
}

function rowKey(referenceId: string): string {
  // Must stay the same for storing and resolving, or stored references could no longer be found.
  return `reference_${referenceId.replace(/[^A-Za-z0-9]/g, '')}`;
}
