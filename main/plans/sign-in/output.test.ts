/*
 * Pins down how the tools' printed text becomes a status, a sign-in page, a device code or a
 * failure reason. Each table feeds raw output to one reader and compares only the fields it names.
 */
import { expect, test } from 'vitest';
import { PLAN_AUTH_HOSTS } from '../../contracts/ipc/plan-sign-in-pages.ts';
import { readLoginLine, readStatus, signInFailure } from './output.ts';

const PAGE = `https://${PLAN_AUTH_HOSTS.codex[0]}`;
/**
 * The exit code defaults to 1, so the status cases show that the text decides there, not the code.
 */
const result = (stdout: string, code = 1) => ({ exit: { code, signal: null }, stdout, stderr: '' });

test.each([
  [
    'claude-code',
    '{"loggedIn":true,"authMethod":"OAuth","subscriptionType":"max"}',
    { method: 'subscription', plan: 'max' },
  ],
  [
    'claude-code',
    '{"loggedIn":true,"authMethod":"api_key","subscriptionType":"<b>"}',
    { method: 'api-key', plan: null },
  ],
  ['claude-code', '{"loggedIn":"true"}', { state: 'signed-out' }],
  ['claude-code', 'Segmentation fault', { state: 'error', failure: 'failed' }],
  ['codex', 'Not Logged In', { state: 'signed-out' }],
  ['codex', 'Logged in using ChatGPT', { state: 'signed-in', method: 'subscription' }],
  ['codex', 'unknown option', { state: 'error' }],
] as const)('the status of %s is read from %s', (id, output, patch) => {
  expect(readStatus(id, result(output))).toMatchObject(patch);
});

// Covers color sequences, a hyperlink whose target is hidden from view, and a code-like part
// inside an address. A host that merely begins like the vendor's, an added port and an overlong
// address yield null.
test.each([
  [`Open (\u001b[94m${PAGE}/device\u001b[0m).`, `${PAGE}/device`, null],
  [`\u001b]8;id=1;${PAGE}/a\u0007here\u001b]8;;\u0007`, `${PAGE}/a`, null],
  [`${PAGE}/?state=ABCD-1234`, `${PAGE}/?state=ABCD-1234`, null],
  ['  \u001b[1mABCD-12345\u001b[0m', null, 'ABCD-12345'],
  [`${PAGE}.evil.test/`, null, null],
  [`${PAGE}:8443/`, null, null],
  [`${PAGE}/${'a'.repeat(5000)}`, null, null],
])('login line %# yields only a vendor’s page or a device code', (line, address, deviceCode) => {
  expect(readLoginLine('codex', line)).toMatchObject({ address, deviceCode });
});

// The last case has no output at all, so the exit code alone must give the reason.
test.each([
  ['codex', result('Port 1455 is already in use'), 'port-busy'],
  ['claude-code', result('requires git-bash'), 'shell-missing'],
  ['claude-code', result('getaddrinfo ENOTFOUND'), 'network'],
  ['codex', result('', -1073741795), 'cpu-unsupported'],
] as const)('a sign-in of %s that ends with %j is explained', (id, ended, failure) => {
  expect(signInFailure(id, ended)).toBe(failure);
});
