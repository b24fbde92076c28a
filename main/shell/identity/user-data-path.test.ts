/*
 * Pins down which folder a run gets for its data and which options are refused. The rows of both
 * tables spread one of two valid bases, so each shows just the fields that matter to its case. The
 * expected folders are POSIX paths.
 */
import { expect, test } from 'vitest';
import { resolveRuntimeUserDataPath, type UserDataPathOptions } from './user-data-path.ts';

const development = { appDataPath: '/data', packaged: false, packagedStartupSmoke: false };
const smoke = { appDataPath: '/data', packaged: true, packagedStartupSmoke: true };

test.each<[UserDataPathOptions, string]>([
  [development, '/data/Ostrel Runtime'],
  [{ ...development, directoryName: 'Ostrel Staging' }, '/data/Ostrel Staging'],
  [{ ...development, developmentTestUserDataPath: '/tmp/x/../y' }, '/tmp/y'],
  [{ ...smoke, packagedStartupSmokeUserDataPath: '/tmp/smoke' }, '/tmp/smoke'],
])('%j keeps its data in %s', (options, expected) => {
  expect(resolveRuntimeUserDataPath(options)).toBe(expected);
});

// The text is looked for within the message, so a part of it will do. The first row would also be
// refused for a test folder in a packaged build, but the clash is reported first. "/a/.." is
// absolute and still resolves to the root.
test.each<[UserDataPathOptions, string]>([
  [
    { ...smoke, developmentTestUserDataPath: '/a', packagedStartupSmokeUserDataPath: '/b' },
    'Only one disposable user-data override may be set',
  ],
  [{ ...smoke, developmentTestUserDataPath: '/a' }, 'unavailable in packaged builds'],
  [{ ...development, packagedStartupSmokeUserDataPath: '/a' }, 'requires packaged smoke mode'],
  [
    { ...smoke, packagedStartupSmokeUserDataPath: 'a' },
    'The packaged startup smoke user-data path must be absolute',
  ],
  [
    { ...development, developmentTestUserDataPath: '/a/..' },
    'test user-data path cannot be a filesystem root',
  ],
])('%j is refused: %s', (options, message) => {
  expect(() => resolveRuntimeUserDataPath(options)).toThrow(message);
});
