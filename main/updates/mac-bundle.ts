import path from 'node:path';

/** The folder beside the bundle in which the helper stages an update. */
export const STAGING_PREFIX = '.ostrel-update-';

/** The application bundle of "Name.app/Contents/MacOS/program", or null for a program that lies in none. */
export function bundleOf(executable: string): string | null {
  const bundle = path.resolve(executable, '../../..');
  return bundle.endsWith('.app') ? bundle : null;
}
