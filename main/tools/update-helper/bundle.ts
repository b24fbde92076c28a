import { mkdir, readdir } from 'node:fs/promises';
import path from 'node:path';
import { bundleOf } from '../../updates/mac-bundle.ts';
import type { HelperTools } from './system-tools.ts';

const CODESIGN = '/usr/bin/codesign';

export interface Update {
  readonly archive: string;
  /** Of the installed application. */
  readonly executable: string;
  readonly version: string;
}

export function installedBundle({ executable }: Update): string {
  const bundle = bundleOf(executable);
  if (bundle === null) throw new Error('Not an application bundle');
  return bundle;
}

export async function unpack(
  update: Update,
  folder: string,
  tools: HelperTools,
  signal: AbortSignal,
): Promise<void> {
  await mkdir(folder, { recursive: true });
  await tools.run('/usr/bin/ditto', ['-x', '-k', update.archive, folder], signal);
}

/**
 * Returns the one bundle in the folder, if the installed application's own team signed it as this application in this
 * version. The digest of the download proves nothing of that: it came from the same feed as the file.
 */
export async function verifiedBundle(
  update: Update,
  folder: string,
  tools: HelperTools,
  signal: AbortSignal,
): Promise<string> {
  const [entry, ...others] = (await readdir(folder, { withFileTypes: true })).filter(({ name }) =>
    name.endsWith('.app'),
  );
  if (!entry?.isDirectory() || others.length > 0) throw new Error('No single bundle');
  const candidate = path.join(folder, entry.name);

  const own = await tools
    .run(CODESIGN, ['--display', '--verbose=2', installedBundle(update)], signal)
    .catch(() => '');
  const identifier = /^Identifier=([\w.-]+)$/m.exec(own)?.[1];
  const team = /^TeamIdentifier=([A-Z0-9]+)$/m.exec(own)?.[1];
  if (!identifier || !team) throw new Error('Installed application unsigned');
  const requirement = `-R=anchor apple generic and identifier "${identifier}" and certificate leaf[subject.OU] = "${team}"`;
  await tools
    .run(CODESIGN, ['--verify', '--deep', '--strict', requirement, candidate], signal)
    .catch((cause: unknown) => {
      throw new Error('Foreign signature', { cause });
    });

  // An old release has a good signature too.
  const facts = path.join(candidate, 'Contents', 'Info.plist');
  const version = await tools.run(
    '/usr/bin/plutil',
    ['-extract', 'CFBundleShortVersionString', 'raw', facts],
    signal,
  );
  if (version.trim() !== update.version) throw new Error('Other version');
  return candidate;
}
