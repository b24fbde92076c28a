/*
 * Pins down three readers of outside text: the sign-in callback parser, the cloud folder reader
 * and the catalogue icon address. The callback cases are built from shared pieces that are valid
 * as they stand, so a refused row differs from an accepted link by what that row changes. Bad
 * callbacks throw, while bad folders and icons give null.
 */
import { expect, test } from 'vitest';
import { catalogueIconUrl } from './catalogue-icon.ts';
import { parseCloudFolderLocation, sameCloudFolderLocation } from './cloud-folder.ts';
import { isDesktopOpenUrl, parseRuntimeDesktopAuthCallback } from './sign-in-callback.ts';

/**
 * The state and the code have exactly the shortest accepted lengths, 32 and 16, so cutting one
 * character, as the rows with 31 and 15 do, must cause a refusal.
 */
const state = 's'.repeat(32);
const code = 'c'.repeat(16);
const organization = '0190aaaa-bbbb-7ccc-8ddd-eeeeffff0001';
const success = `code=${code}&organization_id=${organization}&state=${state}`;
const callback = (query: string) => `ostrel://auth/callback?${query}`;

test('a sign-in callback gives the code or the error', () => {
  // The URL parser lowercases the scheme and reports a bare # as an empty hash, so this spelling
  // still counts as the plain callback.
  expect(parseRuntimeDesktopAuthCallback(`OSTREL://auth/callback?${success}#`)).toEqual({
    outcome: 'success',
    code,
    organizationId: organization,
    state,
  });
  // The plus sign in the query is decoded to a space, hence "Not now".
  expect(
    parseRuntimeDesktopAuthCallback(callback(`error=access_denied&error_description=Not+now&state=${state}`)),
  ).toEqual({ outcome: 'error', error: 'access_denied', errorDescription: 'Not now', state });
  const staging = `ostrel-staging://auth/callback?${success}`;
  expect(parseRuntimeDesktopAuthCallback(staging, 'ostrel-staging://auth/callback').outcome).toBe('success');
});

// The host of a custom scheme keeps its case, so AUTH is not auth. The padded link is 8193
// characters, one over the limit. The last two rows give a bad expected address: one has a query,
// the other a scheme of a single letter.
test.each([
  [''],
  [`ostrel-staging://auth/callback?${success}`],
  [`ostrel://AUTH/callback?${success}`],
  [`ostrel://auth/callback/?${success}`],
  [`ostrel://auth:1/callback?${success}`],
  [`ostrel://me@auth/callback?${success}`],
  [callback(`${success}#token`)],
  [callback(`${success}&next=https://example.com`)],
  [callback(`${success}&state=${state}`)],
  [callback(`${success}&error=x`)],
  [callback(`state=${state}`)],
  [callback(`code=${code}&state=${state}`)],
  [callback(`code=${code}&organization_id=${organization}`)],
  [callback(success.replace(state, 's'.repeat(31)))],
  [callback(success.replace(code, 'c'.repeat(15)))],
  [callback(`error=x&state=${state}&organization_id=${organization}`)],
  [callback(`error=x&state=${state}&error_description=`)],
  [callback(success).padEnd(8193, 'x')],
  [callback(success), 'ostrel://auth/callback?x=1'],
  [`o://auth/callback?${success}`, 'o://auth/callback'],
])('refuses the callback %s', (link, expected?: string) => {
  // No error type is named, because a refusal may be the parser's own TypeError or an error of the
  // schema, as for the code of 15 characters.
  expect(() => parseRuntimeDesktopAuthCallback(link, expected)).toThrow();
});

test('only the exact open link opens the window', () => {
  const links = ['ostrel://app/open', 'ostrel://app/open/', 'ostrel://app/open?x', 'ostrel://app/open#'];
  expect(links.map((link) => isDesktopOpenUrl(link))).toEqual([true, false, false, false]);
});

const drive = { container: { kind: 'google-drive' }, path: ['Team', 'Offers'] };

// Unknown keys are dropped at both levels, token inside the container and local beside it, and do
// not make the folder invalid.
test('a cloud folder is read without anything that is not its own', () => {
  const shared = { kind: 'sharepoint', library: 'Documents' };
  expect(
    parseCloudFolderLocation({
      container: { ...shared, token: 'x' },
      path: [],
      driveId: 'b!1',
      local: '/home',
    }),
  ).toEqual({ container: shared, path: [], driveId: 'b!1' });
});

// The name constructor is a property that plain objects inherit, so this row makes sure that it is
// not taken for a known kind.
test.each([
  [null],
  [[]],
  [{ ...drive, path: ['..'] }],
  [{ ...drive, path: ['a/b'] }],
  [{ ...drive, path: ['x'.repeat(256)] }],
  [{ ...drive, path: Array.from({ length: 65 }, () => 'x') }],
  [{ ...drive, itemId: null }],
  [{ ...drive, container: { kind: 'sharepoint' } }],
  [{ ...drive, container: { kind: 'google-shared-drive', drive: '..' } }],
  [{ ...drive, container: { kind: 'constructor' } }],
])('no cloud folder: %j', (value) => {
  expect(parseCloudFolderLocation(value)).toBeNull();
});

// Case counts in a path, and an item id that is there on one side only makes the two differ.
test('two cloud folders are the same only when every part is', () => {
  const location = { container: { kind: 'sharepoint', library: 'A' }, path: ['x'], itemId: '1' } as const;
  const others = [
    { ...location },
    { ...location, path: ['X'] },
    { ...location, itemId: '2' },
    { ...location, container: { kind: 'sharepoint', library: 'B' } } as const,
    { container: location.container, path: location.path },
  ];
  expect(others.map((other) => sameCloudFolderLocation(location, other))).toEqual([
    true,
    false,
    false,
    false,
    false,
  ]);
});

// The first row shows that an asset name may be replaced by a newer one and that the path and
// query of the origin are not carried over. Plain http is accepted for localhost but not for
// example.com.
test.each([
  [
    'google-docs.v1.png',
    'https://app.example.com/a?b',
    'https://app.example.com/catalogue-icons/google-docs.v2.svg',
  ],
  ['docx.v1.png', 'http://localhost:3000', 'http://localhost:3000/catalogue-icons/docx.v1.png'],
  ['docx.v1.png', 'http://example.com', null],
  ['docx.v1.png', 'https://me:pw@example.com', null],
  ['docx.v1.png', null, null],
  ['../secret', 'https://example.com', null],
])('the icon %s on %s', (asset, origin, expected) => {
  expect(catalogueIconUrl(asset, origin)).toBe(expected);
});
