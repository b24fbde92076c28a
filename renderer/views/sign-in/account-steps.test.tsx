import { expect, test } from 'vitest';
import { click, showPage } from '../../testing/page.tsx';
import { RecoverPassword } from './account-steps.tsx';
import { UseInvitation } from './invitation.tsx';

const ignore = () => undefined;

test.each([
  ['a new password', RecoverPassword, 'Send the link'],
  ['an invitation', UseInvitation, 'Send the code'],
])('%s asks to look at an address without a domain, not at the connection', async (_step, Step, submit) => {
  await showPage(<Step email="jo@acme" onEmail={ignore} onStep={ignore} />, {});
  await click(submit);
  const refusal = document.querySelector('[role=alert]')?.textContent;
  expect(refusal).toBe('Something you entered is not valid. Check it and try again.');
});
