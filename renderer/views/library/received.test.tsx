import { expect, test, vi } from 'vitest';
import { after, click, refusal, showPage, value } from '../../testing/page.tsx';
import { ReceivedShares } from './received.tsx';

const OFFER = {
  id: 's1',
  revision: 1,
  status: 'pending',
  title: 'Letter',
  sender: { id: 'jo', name: 'Jo', initials: 'J' },
  family: { matches: [{ branchId: 'b1' }], sourceRevision: 1, sourceContentHash: 'f'.repeat(64) },
};

test.each([
  ['opens', 1],
  ['opens for nobody who has closed the question', 0],
])('a template of which the member has a version %s, once it is accepted', async (_case, opened) => {
  let items = [OFFER];
  const accepted = Promise.withResolvers<void>();
  const onOpen = vi.fn();
  await showPage(<ReceivedShares type={null} onOpen={onOpen} />, {
    'library.sharesPage': () => value({ items, nextCursor: null }),
    async 'library.execute'() {
      await accepted.promise;
      return value({ id: 'b2', componentType: 'workflow_template' });
    },
  });
  await click('Accept');
  const acceptVersion = [...document.querySelectorAll('button')].findLast(
    ({ textContent }) => textContent === 'Accept',
  );
  await after(() => acceptVersion?.click());
  if (opened === 0) await click('Cancel');
  items = [];
  await after(accepted.resolve);
  expect(onOpen).toHaveBeenCalledTimes(opened);
});

test('an offer goes once it turns out that its template was deleted', async () => {
  let items = [{ ...OFFER, family: null }];
  await showPage(<ReceivedShares type={null} onOpen={() => undefined} />, {
    'library.sharesPage': () => value({ items, nextCursor: null }),
    'library.execute'({ command }: { readonly command: { readonly kind: string } }) {
      if (command.kind === 'accept_share') return refusal('not_found');
      items = [];
      return value({ id: 's1' });
    },
    'dependencies.execute': () => refusal('not_found'),
  });
  await click('Accept');
  await after(() => undefined);
  expect(document.body.textContent).toContain('It is no longer there.');
  expect(document.body.textContent).not.toContain('Letter');
});

test('an offer stays when only the member’s own version was deleted', async () => {
  const sent: string[] = [];
  await showPage(<ReceivedShares type={null} onOpen={() => undefined} />, {
    'library.sharesPage': () =>
      value({
        items: [
          {
            ...OFFER,
            family: {
              ...OFFER.family,
              matches: [{ branchId: 'b1', title: 'Mine', revision: 1, contentHash: 'e'.repeat(64) }],
            },
          },
        ],
        nextCursor: null,
      }),
    'library.execute'({ command }: { readonly command: { readonly kind: string } }) {
      sent.push(command.kind);
      return refusal('not_found');
    },
  });
  await click('Accept');
  await click('What happens');
  const options = () => Array.from(document.querySelectorAll<HTMLElement>('[role=option]'));
  await after(() =>
    options()
      .find(({ textContent }) => textContent === 'Replace mine')
      ?.click(),
  );
  const accept = [...document.querySelectorAll('button')].findLast(
    ({ textContent }) => textContent === 'Accept',
  );
  await after(() => accept?.click());
  expect(sent).toEqual(['resolve_workflow_share']);
});

test('each offer is named as in the Library, also for who hears only its buttons', async () => {
  const titles = ['Letter to {{customer}}', 'Invoice'];
  await showPage(<ReceivedShares type={null} onOpen={() => undefined} />, {
    'library.sharesPage': () =>
      value({ items: titles.map((title, id) => ({ ...OFFER, id, title })), nextCursor: null }),
  });
  const described = Array.from(document.querySelectorAll('button'), (button) =>
    button.getAttribute('aria-description'),
  );
  const [letter, invoice] = ['Letter to Customer', 'Invoice'];
  expect(described).toEqual([letter, letter, invoice, invoice]);
  expect(document.querySelector('li b')?.textContent).toBe(letter);
});
