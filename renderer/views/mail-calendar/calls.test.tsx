/*
 * Checks what a member gets to read when a service reading fails, and that an expired sign-in is
 * named. A small component prints either the failure's text or the number of accounts, so the
 * body's text shows which way the reading went.
 */
import { expect, test } from 'vitest';
import { PRODUCT_DATA_UNAVAILABLE } from '../../../main/contracts/product/messages.ts';
import { useTexts } from '../../i18n/context.tsx';
import { refusal, showPage, value } from '../../testing/page.tsx';
import { failureText, useServiceReading } from './calls.ts';
import { AccountNotice } from './page.tsx';

function Accounts() {
  const { t } = useTexts();
  const { value: accounts, failure } = useServiceReading('mail', 'mailAccounts');
  return failure ? failureText(failure, t) : accounts?.length;
}

test.each([
  ['once', 1, '0'],
  ['for good', 9, 'That did not work. Try again.'],
])('a reading that fails %s over damaged data', async (_, failures, shown) => {
  // One attempt of useLoaded reads a second time after damaged data. A single failure is thus
  // hidden and the empty list shows "0", while nine outlast both reads.
  let left = failures;
  const damaged = { ok: false, issue: 'unknown', message: PRODUCT_DATA_UNAVAILABLE, retryable: false };
  await showPage(<Accounts />, { 'mail.mailAccounts': () => (left-- > 0 ? damaged : value([])) });
  await expect.poll(() => document.body.textContent).toBe(shown);
});

// A message that starts with "<" or "{" is not shown to the member; plain words are quoted.
test.each([
  ['Quota exceeded.', 'That did not work: Quota exceeded.'],
  ['<html><title>502 Bad Gateway</title></html>', 'That did not work. Try again.'],
  ['{"error":{"code":429}}', 'That did not work. Try again.'],
])('of a refusal with %s the member reads "%s"', async (message, shown) => {
  const refused = { ...refusal('unknown'), message };
  await showPage(<Accounts />, { 'mail.mailAccounts': () => refused });
  await expect.poll(() => document.body.textContent).toBe(shown);
});

test('an account that is missing beside others because its sign-in has expired is named', async () => {
  await showPage(<AccountNotice scope="mail" />, {
    'integrations.list': () =>
      value([
        { serverKey: 'google-gmail', status: 'connected', name: 'Gmail' },
        { serverKey: 'outlook-mail', status: 'error', name: 'Outlook Mail' },
      ]),
  });
  // Gmail is connected and therefore not mentioned.
  expect(document.body.textContent).toBe('Sign in to Outlook Mail again');
});
