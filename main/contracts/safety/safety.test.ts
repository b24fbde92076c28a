import { expect, test } from 'vitest';
import {
  containsCredentialLikeValue,
  CREDENTIAL_REDACTION,
  redactCredentialLikeContent,
  redactCredentialLikeValues,
} from './credentials.ts';
import { findProhibitedContent, isSidecarEndpoint, type ContentProfile } from './prohibited-content.ts';

const letters = (count: number) => 'aB3'.repeat(count).slice(0, count);
const token = `eyJ${letters(8)}.${letters(8)}.${letters(12)}`;
const begin = '-----BEGIN RSA PRIVATE KEY-----';
const end = '-----END RSA PRIVATE KEY-----';

test.each([
  [`Authorization: bearer ${letters(12)}`, 'Authorization: #'],
  [`bearer ${letters(11)}`, undefined],
  ['Add bearer authentication, or Bearer authorization.', undefined],
  ['The bearer acknowledges receipt. Office-bearer responsibilities follow.', undefined],
  ['Die Datei sk-preisliste-2026-final.xlsx, danke', undefined],
  ['Poproszę o sk-cennik-2026-final.xlsx', undefined],
  ['{"Authorization":"Bearer mysecretpassword"}', '{"Authorization":"#"}'],
  ['Bearer 2026-0045b6-0123 and sk-proj-abcdEfghijkl', undefined],
  ['Bearer abcdefgh1jkl or sk-proj-abcdEfghIjkl', '# or #'],
  [`Bearer ${token}, then`, '#, then'],
  [`(${token})`, '(#)'],
  [`x-${token}-`, 'x-#-'],
  [`a.${token}`, 'a.#'],
  [`eyJ${letters(7)}.${letters(8)}.${letters(12)}`, undefined],
  [`eyJ-${token}`, '#'],
  [`key sk-${letters(16)}.`, 'key #.'],
  [`task-${letters(16)}`, undefined],
  [`ghp_${letters(16)} github_pat-${letters(20)}`, '# #'],
  [`sb_secret_${letters(16)}`, '#'],
  [`AIza${letters(30)}`, '#'],
  [`AKIA${'A1'.repeat(8)}`, '#'],
  [`AKIA${'A1'.repeat(8)}B`, undefined],
  [`xoxb-${letters(16)}`, '#'],
  [`a\n${begin}\nMII\n${end}\nb`, 'a\n#\nb'],
  // Cut texts are the usual case: what is left of the key is still the secret.
  [`${begin}\nDEK-Info: AES,1F\n\n${letters(64)}\r\n${letters(9)}…`, '#'],
  [`${begin}\n${letters(64)}\n\nPlease keep this key.`, '#\nPlease keep this key.'],
  [`{"key":"${begin}\\n${letters(64)}\\n${letters(9)}"}`, '{"key":"#"}'],
  [`${begin}\n${letters(9)}\n${end}\n${begin} is how it starts`, '#\n# is how it starts'],
])('%j is redacted to %j', (text, expected) => {
  expect(containsCredentialLikeValue(text)).toBe(expected !== undefined);
  expect(redactCredentialLikeValues(text)).toBe((expected ?? text).replaceAll('#', CREDENTIAL_REDACTION));
});

test('texts made to be slow are read as fast as any other', () => {
  const parts = [
    `${begin}\n`,
    '-----BEGIN ',
    'eyJ-',
    `eyJ${letters(8)}.`,
    'sk-',
    'xoxb-',
    'Bearer ',
    'AIza-',
    '-',
    '\n',
  ];
  for (const part of [...parts, `${begin}\n${' '.repeat(99)}`]) {
    const text = part.repeat(1_000_000 / part.length);
    for (const whole of [text, `${begin}${text}_`, `eyJ${text}`]) redactCredentialLikeValues(whole);
  }
  redactCredentialLikeValues(`${begin}\nA:${' '.repeat(1_000_000)}\\x`);
});

test('redaction copies only what leads to a changed text', () => {
  const clean = { list: [{ name: 'plain' }, 1, null], at: new Date(0) };
  expect(redactCredentialLikeContent(clean)).toBe(clean);
  const hostile: unknown = JSON.parse(`{"__proto__":["sk-${letters(16)}"],"clean":{"a":[]}}`);
  const redacted = redactCredentialLikeContent({ hostile, clean });
  expect(redacted.clean).toBe(clean);
  expect(JSON.stringify(redacted.hostile)).toBe('{"__proto__":["[credential redacted]"],"clean":{"a":[]}}');
});

const nested = (depth: number): unknown => JSON.parse('['.repeat(depth) + ']'.repeat(depth));

test('what is nested without end is refused, not followed', () => {
  const cyclic: unknown[] = [];
  cyclic.push(cyclic, cyclic);
  expect(() => redactCredentialLikeContent(cyclic)).toThrow('nested too deeply');
  expect(() => redactCredentialLikeContent(nested(50_000))).toThrow('nested too deeply');
  expect(findProhibitedContent(cyclic, 'telemetry').map(({ path }) => path)).toEqual([[0], [1]]);
  expect(findProhibitedContent(nested(50_000), 'telemetry')).toMatchObject([
    { reason: 'non_cloneable_value' },
  ]);
});

test.each<[ContentProfile, unknown, string[]]>([
  ['renderer_ipc', { list: [], record: {}, none: null, count: 1, constructor: 'a' }, []],
  [
    'renderer_ipc',
    { workspace_path: '/home/a' },
    ['prohibited_field workspace_path', 'filesystem_path workspace_path'],
  ],
  ['telemetry', { 'Workspace-Path': 'C:\\a' }, ['prohibited_field Workspace-Path']],
  ['renderer_ipc', { serverUrl: 'HTTP://localhost:4096' }, ['sidecar_endpoint serverUrl']],
  ['renderer_ipc', { urls: ['http://127.0.0.1/'], serverUrl: 'http://localhost.example' }, []],
  ['renderer_ipc', [{ ENV: 1 }], ['prohibited_field 0.ENV']],
  ['telemetry', [{ ENV: 1 }], []],
  [
    'telemetry',
    { a: undefined, b: new Date(0), c: Symbol.iterator },
    ['non_cloneable_value a', 'non_plain_object b', 'non_cloneable_value c'],
  ],
  ['telemetry', `Bearer ${letters(12)}`, ['credential_like_value ']],
])('%s: %j', (profile, value, expected) => {
  const found = findProhibitedContent(value, profile);
  expect(found.map(({ reason, path }) => `${reason} ${path.join('.')}`)).toEqual(expected);
});

test('a record met twice is reported where it comes back, and the rest is still examined', () => {
  const shared = { token: `sk-${letters(16)}` };
  expect(findProhibitedContent({ first: shared, again: shared, last: undefined }, 'telemetry')).toEqual([
    { path: ['first', 'token'], reason: 'credential_like_value' },
    { path: ['again'], reason: 'non_cloneable_value' },
    { path: ['last'], reason: 'non_cloneable_value' },
  ]);
});

test('an address counts as the engine only with exactly a loopback host', () => {
  expect(['http://[::1]:80/x', 'https://127.0.0.1'].every(isSidecarEndpoint)).toBe(true);
  expect(['http://localhost:', 'http://127.0.0.10/', 'ws://localhost/'].some(isSidecarEndpoint)).toBe(false);
});
