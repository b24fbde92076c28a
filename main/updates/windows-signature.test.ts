/*
 * Tests the Windows signature verdict with made-up PowerShell answers, and the comparison of
 * publisher and subject on its own. No real signature is read.
 */
import { expect, test, vi } from 'vitest';
import { publisherMatches } from './signature/distinguished-name.ts';
import { createWindowsSignatureVerifier, WindowsSignatureCheckError } from './windows-signature.ts';

const FILE = String.raw`C:\Users\Ann\Setup.exe`;
const answer = (change: object = {}) =>
  JSON.stringify({ status: 0, subject: 'CN=Ostrel', path: FILE, ...change });

// The first case has a warning before the answer and a path that differs only in case and slashes.
test.for([
  [`WARNING: slow\r\n${answer({ path: 'c:/users/ann/SETUP.exe' })}\r\n\r\n`, null],
  [answer({ status: 2 }), 'Authenticode status 2'],
  [answer({ path: String.raw`C:\Windows\notepad.exe` }), 'Authenticode checked a different file'],
  [answer({ subject: null }), 'Authenticode signer is missing'],
  [answer({ subject: 'CN=Other' }), 'Unexpected Authenticode signer: CN=Other'],
] as const)('the answer %j gives %j, also on the second run', async ([output, problem]) => {
  // The first run fails, so each verdict comes from the retry.
  const run = vi.fn(async () => output).mockRejectedValueOnce(new Error('timeout'));
  expect(await createWindowsSignatureVerifier(run)(['Ostrel'], FILE)).toBe(problem);
});

test('two unreadable answers are no verdict', async () => {
  // An undefined path vanishes from the JSON, and the schema accepts null but not a missing field.
  const verify = createWindowsSignatureVerifier(async () => answer({ path: undefined }));
  await expect(verify(['Ostrel'], FILE)).rejects.toThrow(WindowsSignatureCheckError);
});

// Commas within quotes or after a backslash start no new attribute, and a repeated type makes the
// whole subject invalid.
test.for([
  ['Ostrel', 'O=Other, cn=Ostrel', true],
  ['Ostrel', 'CN=Other, O=Ostrel', false],
  ['Ostrel', 'CN=Ostrel, CN=Ostrel', false],
  ['Ostrel', 'O="x, CN=Ostrel"', false],
  ['Ostrel', String.raw`O=x\, CN=Ostrel`, false],
  ['Ostrel', 'CN=Ostrel, O="open', false],
  ['Ostrel', 'CN="Ostrel" Ltd', false],
  ['Ostrel "A+B", Ltd', 'CN="Ostrel ""A+B"", Ltd" + C=GB', true],
  ['CN=Ostrel, O=Ostrel Ltd', 'C=GB, O=Ostrel Ltd, CN=Ostrel', true],
  ['CN=Ostrel, O=Ostrel Ltd', 'O=OSTREL LTD, CN=Ostrel', false],
] as const)('the publisher %j and the subject %j match: %s', ([publisher, subject, matches]) => {
  expect(publisherMatches(publisher, subject)).toBe(matches);
});
