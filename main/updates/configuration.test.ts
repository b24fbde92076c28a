/*
 * Pins which feed settings, versions and version policies are accepted. The tables hold one case
 * per row, and the feed cases pass a flag and an address to the configuration reader as its two
 * environment variables. A refused setting is recognised by its code, which is also the error's
 * message.
 */
import { expect, test } from 'vitest';
import { isNewerVersion, meetsMinimumVersion } from '../contracts/desktop/versions.ts';
import { desktopInstallerUrl, readDesktopUpdaterConfiguration } from './configuration.ts';
import { parseMinimumVersionPolicy } from './minimum-version.ts';

function read(
  flag: string | undefined,
  feed: string | undefined,
  mode: 'development' | 'production' = 'production',
) {
  const environment = { OSTREL_UPDATER_ENABLED: flag, OSTREL_UPDATE_FEED_BASE_URL: feed };
  return readDesktopUpdaterConfiguration({ environment, mode });
}

// Two rows guard the check that comes before parsing: a URL parser drops a trailing space and an
// inner line break by itself, so "feed.exa\nmple" would otherwise pass as "feed.example".
test.for([
  ['0', 'https://feed.example', 'production', 'unexpected_feed_url'],
  ['1 ', 'https://feed.example', 'production', 'invalid_enabled_flag'],
  ['1', '', 'production', 'missing_feed_url'],
  ['1', 'https://feed.example ', 'production', 'invalid_feed_url'],
  ['1', 'https://feed.exa\nmple', 'production', 'invalid_feed_url'],
  ['1', 'https://me@feed.example', 'production', 'invalid_feed_url'],
  ['1', 'https://feed.example/?a', 'production', 'invalid_feed_url'],
  ['1', 'file:///feed', 'production', 'invalid_feed_url'],
  ['1', 'http://127.0.0.1/feed', 'production', 'unsafe_feed_url'],
  ['1', 'https://feed.example', 'development', 'unsafe_feed_url'],
] as const)('switch %j with feed %j in %s is refused as %s', ([flag, feed, mode, code]) => {
  expect(() => read(flag, feed, mode)).toThrow(code);
});

test('the feed address is normalised, and the installer lies at the root of its origin', () => {
  expect(read(undefined, '')).toEqual({ enabled: false, feedUrl: null });
  expect(read('1', 'http://LOCALHOST:81/feed/#', 'development').feedUrl).toBe('http://localhost:81/feed');
  const configuration = read('1', 'https://Feed.example:443/desktop/stable//?');
  expect(configuration.feedUrl).toBe('https://feed.example/desktop/stable');
  expect(desktopInstallerUrl(configuration, 'win32')).toBe(
    'https://feed.example/desktop/install/windows/Ostrel.exe',
  );
});

// The last row needs exact integers: 9007199254740992 is 2^53, and as a floating-point number its
// successor would equal it, which would turn "meets" into true.
test.for([
  ['1.4.0', '1.4.0', true, false],
  ['1.4.0-beta.2', '1.4.0', false, false],
  ['1.4.0-beta.2', '1.3.9', true, true],
  ['1.10.0', '1.9.9', true, true],
  ['2.0.0+build.7', '2.0.0', true, false],
  ['9007199254740992.0.0', '9007199254740993.0.0', false, false],
] as const)('%s against %s: meets %s, newer %s', ([version, other, meets, isNewer]) => {
  expect([meetsMinimumVersion(version, other), isNewerVersion(version, other)]).toEqual([meets, isNewer]);
});

// The two functions differ on a text they cannot read: isNewerVersion answers false to "v2.0.0",
// while meetsMinimumVersion throws on the leading zero of "01.4.0".
test('a release is newer than its pre-releases, and an unreadable version meets nothing', () => {
  expect(isNewerVersion('1.2.3', '1.2.3-beta')).toBe(true);
  expect(isNewerVersion('v2.0.0', '1.2.3')).toBe(false);
  expect(() => meetsMinimumVersion('01.4.0', '1.0.0')).toThrow('Invalid desktop version');
});

// An extra key and a text in place of the number 1 fail on the shape; a pre-release as minimum has
// the right shape and gets a message of its own.
test.for([
  [{ schemaVersion: 1, minimumVersion: null, more: 1 }, 'Invalid desktop version policy'],
  [{ schemaVersion: '1', minimumVersion: null }, 'Invalid desktop version policy'],
  [{ schemaVersion: 1, minimumVersion: '1.2.3-rc.1' }, 'Invalid minimum desktop version'],
] as const)('the policy %j is refused', ([policy, message]) => {
  expect(() => parseMinimumVersionPolicy(policy)).toThrow(message);
});
