import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { HELPER_NAME } from '../../../updates/helper-protocol.ts';

const OWN_SIGNER = 'app.ostrel.runtime TEAM123456';

interface BundleFacts {
  readonly version: string;
  readonly signer?: string;
  /** The shell command that stands for opening the bundle. */
  readonly open?: string;
}

/** Makes "Ostrel.app" in the folder, as the stand-in tools read it. Returns the bundle's path. */
export function writeBundle(
  folder: string,
  { version, signer = OWN_SIGNER, open = '' }: BundleFacts,
): string {
  const bundle = path.join(folder, 'Ostrel.app');
  mkdirSync(path.join(bundle, 'Contents', 'MacOS'), { recursive: true });
  for (const [name, content] of Object.entries({ 'Info.plist': version, signer, 'open.sh': open })) {
    writeFileSync(path.join(bundle, 'Contents', name), content);
  }
  return bundle;
}

export function zipBundle(bundle: string): string {
  const archive = `${bundle}.zip`;
  execFileSync('zip', ['-qry0', archive, path.basename(bundle)], { cwd: path.dirname(bundle) });
  return archive;
}

/** Writes a helper into the folder that runs over the stand-in tools. Returns its path. */
export function writeTestHelper(folder: string): string {
  const helper = path.join(folder, HELPER_NAME);
  const entry = path.join(import.meta.dirname, 'entry.ts');
  mkdirSync(folder, { recursive: true });
  writeFileSync(helper, `#!/bin/sh\nexec '${process.execPath}' '${entry}' "$@"\n`, { mode: 0o755 });
  return helper;
}
