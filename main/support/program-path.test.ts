/*
 * Pins which folders of a search path survive the filter, and that the system folders replace a
 * result with none left.
 */
import { expect, test } from 'vitest';
import { programPath } from './program-path.ts';

test.each([
  ['/usr/local/bin:/home/ann/bin::bin:/tmp/node_modules/.bin:/data/ann/bin:/sbin', '/usr/local/bin:/sbin'],
  ['/home/ann/bin', '/usr/bin:/bin'],
  ['', '/usr/bin:/bin'],
])('of "%s", the programs that the application runs come only from %s', (PATH, safe) => {
  // Replaces the real permission check, so no folder need exist.
  const isOpen = (folder: string) => folder.startsWith('/data');
  expect(programPath({ HOME: '/home/ann', PATH }, isOpen)).toBe(safe);
});
