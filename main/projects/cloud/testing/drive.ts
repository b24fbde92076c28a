// The practice drives' own tools, called without the gateway in between.
import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { ConnectorCall } from '../../../../standins/connectors/connector.ts';
import { DRIVE_ROOTS, Drives } from '../../../../standins/connectors/drives/drives.ts';
import { GOOGLE_DRIVE } from '../../../../standins/connectors/hosted/google-drive.ts';
import { ONEDRIVE, SHAREPOINT } from '../../../../standins/connectors/hosted/microsoft-drives.ts';
import type { CloudFolderLocation } from '../../../contracts/links/cloud-folder.ts';
import type { DeviceAccess } from '../../../local-data/device-records.ts';
import { SqliteDeviceStateRepository } from '../../../local-data/device-state.ts';
import { NAMESPACE_LIMITS } from '../../../local-data/runtime/open-scope.ts';
import { applyLocalDataMigrations } from '../../../local-data/schema/cache-migrations.ts';
import { SqliteConnection } from '../../../local-data/sqlite.ts';
import { sha256 } from '../../../support/digest.ts';
import type { CloudFolderConnector } from '../connector.ts';
import { cloudFolderRemote, resolveCloudFolderIds } from '../providers.ts';

export const PROJECT_ID = '5d1c0a52-6a0e-4b8f-9c41-2e5a8d90b713';

/**
 * Each place is given twice: as a folder on disk below the drives, and as the location that a
 * project would store. The OneDrive location says `work` where the disk has `Work`, so resolving
 * it has to cope with a difference in case.
 */
const PLACES = {
  sharepoint: {
    folder: `${DRIVE_ROOTS.libraries}/Team - Sales - Docs/Plans`,
    location: { container: { kind: 'sharepoint', library: 'Team - Sales - Docs' }, path: ['Plans'] },
  },
  onedrive: {
    folder: `${DRIVE_ROOTS.oneDrive}/Work/Plans`,
    location: { container: { kind: 'onedrive' }, path: ['work', 'Plans'] },
  },
  google: {
    folder: `${DRIVE_ROOTS.sharedDrives}/Sales/Plans`,
    location: { container: { kind: 'google-shared-drive', drive: 'Sales' }, path: ['Plans'] },
  },
} satisfies Record<string, { folder: string; location: CloudFolderLocation }>;
export type Provider = keyof typeof PLACES;

export const cloudFolderIn = (drivesFolder: string, provider: Provider) =>
  path.join(drivesFolder, PLACES[provider].folder);

export async function practiceDrive(drivesFolder: string, provider: Provider) {
  // Uploaded bytes wait here under their file ID until a tool asks the drives for them through the
  // callback below.
  const uploads = new Map<string, Buffer>();
  const drives = new Drives(drivesFolder, (_user, { fileId }) => uploads.get(fileId));
  const caller = { drives, member: { userId: 'member' } } as ConnectorCall;
  // Looked up anew at every step, so a test can replace `around` after this function has returned.
  // If it throws at `before`, the work is not done; if it throws at `after`, the work is done but
  // the caller sees a failure, as when a connection breaks before the answer arrives.
  const hooks = { around: (_step: string, _when: 'before' | 'after'): void => undefined };
  const watched = async <Value>(step: string, work: () => Value | Promise<Value>) => {
    hooks.around(step, 'before');
    const value = await work();
    hooks.around(step, 'after');
    return value;
  };
  // Reads the whole source at the time of the call, so an edit made to it later does not change
  // what is sent.
  const upload = ({ path: source, name }: { path: string; name: string }) => {
    const [fileId, bytes] = [randomUUID(), readFileSync(source)];
    uploads.set(fileId, bytes);
    return { fileId, name, mimeType: 'text/plain', size: bytes.length, sha256: sha256(bytes) };
  };
  const connector: CloudFolderConnector = {
    call: (service, name, input) =>
      watched(name, () => {
        const tool = [ONEDRIVE, SHAREPOINT, GOOGLE_DRIVE]
          .find(({ key }) => key === service)!
          .tools.find((one) => one.name === name)!;
        // A tool takes a reference to an upload where the connector's caller gives a path and a
        // name, so `file` is swapped here and the other inputs pass through as they are.
        return tool.run(caller, {
          ...input,
          ...('file' in input && { file: upload(input['file'] as never) }),
        });
      }),
    read: (_service, uri) =>
      watched('download', () => ({ contents: GOOGLE_DRIVE.readResource!(caller, uri) })),
  };
  // Both ways to download, this one and `read`, report the same step name, so a hook need not know
  // which one the provider uses.
  const fetch: typeof globalThis.fetch = (link) =>
    watched('download', () => {
      const { status, stream } = drives.download(new URL(link as string).pathname.slice(1));
      return new Response(stream as never, { status });
    });
  const folder = cloudFolderIn(drivesFolder, provider);
  // Made before the location is resolved below, which is handed the same connector while `around`
  // still does nothing.
  mkdirSync(folder, { recursive: true });
  const { location: place } = PLACES[provider];
  const location = { ...place, ...(await resolveCloudFolderIds(place, connector)) };
  return {
    folder,
    hooks,
    connector,
    fetch,
    location,
    remote: cloudFolderRemote(location, connector, fetch)!,
  };
}

/**
 * Without a file the database lives in memory and is gone with its connection. Given the same file
 * again, a second call finds what the first one stored, which is how tests imitate a restart.
 */
export function deviceAccess(file = ':memory:'): DeviceAccess {
  const connection = SqliteConnection.open(file);
  applyLocalDataMigrations(connection);
  const deviceState = new SqliteDeviceStateRepository(connection, undefined, NAMESPACE_LIMITS);
  return { scope: { accountId: PROJECT_ID, organizationId: PROJECT_ID }, deviceState };
}

/**
 * Creates missing parent folders and overwrites existing files; files that are not named stay as
 * they are.
 */
export function writeFiles(folder: string, files: Readonly<Record<string, string>>): void {
  for (const [name, content] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(folder, name)), { recursive: true });
    writeFileSync(path.join(folder, name), content);
  }
}

/**
 * Keys are paths relative to `folder`, with the platform's separator. Empty folders leave no trace
 * in the result, and a `folder` that does not exist makes it throw.
 */
export function filesIn(folder: string): Record<string, string> {
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) =>
    entry.isFile(),
  );
  const files = entries.map(({ parentPath, name }) => path.join(parentPath, name));
  return Object.fromEntries(files.map((file) => [path.relative(folder, file), readFileSync(file, 'utf8')]));
}
