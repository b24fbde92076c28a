import path from 'node:path';

const PROTECTED_FOLDERS = [
  ['Library', 'Keychains'],
  ['Library', 'Application Support', 'Google', 'Chrome'],
  ['Library', 'Application Support', 'Firefox'],
  ['Library', 'Safari'],
  ['.config', 'gcloud'],
  ['.config', 'gh'],
  ['Library', 'Application Support', 'Microsoft Edge'],
  ['Library', 'Application Support', 'BraveSoftware'],
  ['AppData', 'Local', 'Microsoft', 'Edge', 'User Data'],
  ['AppData', 'Local', 'Google', 'Chrome', 'User Data'],
  ['AppData', 'Roaming', 'Mozilla', 'Firefox'],
] as const;

/** Where keychains, browsers and command-line tools keep credentials: an agent needs approval to touch them. */
export function userProtectedRoots(homePath: string): string[] {
  return PROTECTED_FOLDERS.map((segments) => path.join(homePath, ...segments));
}
