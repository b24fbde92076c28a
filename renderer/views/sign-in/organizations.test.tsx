/*
 * Checks the title of the organization list before, during and after a selection that is refused,
 * and that the first organization has the focus at the start.
 */
import { expect, test } from 'vitest';
import { after, click, control, refusal, showPage } from '../../testing/page.tsx';
import { ChooseOrganization } from './organizations.tsx';

const ACME = { id: 'o1', name: 'Acme', websiteDomain: null, creatorEmailDomain: null };
const state = { kind: 'organization_required', organizations: [ACME] } as never;

test('an organization says that it is being opened, until that has failed', async () => {
  // Settled by hand, so the title can be read between the click and the answer.
  const opening = Promise.withResolvers<unknown>();
  await showPage(<ChooseOrganization state={state} />, {
    'auth.selectOrganization': () => opening.promise,
  });
  const title = () => document.querySelector('h1')?.textContent;
  expect(title()).toBe('Choose an organization');
  expect(document.activeElement).toBe(control('Acme'));
  await click('Acme');
  expect(title()).toBe('Opening Acme');
  await after(() => opening.resolve(refusal('unavailable')));
  expect(title()).toBe('Choose an organization');
});
