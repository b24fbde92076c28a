/*
 * Checks two behaviours of the sign-in steps on a rendered page: the wording for an invalid
 * address and where the focus goes when a step changes. Callbacks do nothing, so only what the
 * step itself shows is tested.
 */
import { expect, test } from 'vitest';
import { click, showPage, value } from '../../testing/page.tsx';
import { RecoverPassword } from './account-steps.tsx';
import { UseInvitation } from './invitation.tsx';

const ignore = () => undefined;

test.each([
  ['a new password', RecoverPassword, 'Send the link'],
  ['an invitation', UseInvitation, 'Send the code'],
])('%s asks to look at an address without a domain, not at the connection', async (_step, Step, submit) => {
  // An email input accepts "jo@acme", as browsers ask for no dot in the domain, so the refusal has
  // to come from elsewhere. No answers are set up for the page.
  await showPage(<Step email="jo@acme" onEmail={ignore} onStep={ignore} />, {});
  await click(submit);
  const refusal = document.querySelector('[role=alert]')?.textContent;
  expect(refusal).toBe('Something you entered is not valid. Check it and try again.');
});

test('a step without a field takes the focus from the one that has gone', async () => {
  await showPage(<RecoverPassword email="jo@acme.example" onEmail={ignore} onStep={ignore} />, {
    'auth.recoverPassword': () => value(null),
  });
  // Makes sure the focus starts in the field, so the last check proves that it moved.
  expect(document.activeElement?.tagName).toBe('INPUT');
  await click('Send the link');
  expect(document.activeElement?.textContent).toBe('Check your email');
});
