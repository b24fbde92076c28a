/*
 * Opens the person picker on a page with pretend answers. One test presses Enter before the
 * delayed search can have caught up with the typing, the other refuses the lookup of a name.
 */
import { expect, test, vi } from 'vitest';
import { after, click, control, refusal, showPage, type, value } from '../testing/page.tsx';
import { PersonPicker } from './person-picker.tsx';

const PEOPLE = ['Anna', 'Jonas', 'Jonna'].map((name) => ({
  id: name.toLowerCase(),
  name,
  initials: name[0],
}));
const pressEnter = () =>
  after(() => control('Search').dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true })));

test('Enter right after typing never takes somebody from before the search', async () => {
  const onChoose = vi.fn();
  const found = ({ query }: { readonly query: { readonly search: string } }) =>
    value({ items: PEOPLE.filter(({ name }) => name.toLowerCase().includes(query.search)) });
  // The list is put in a portal inside the nearest dialog, `nav` or `main`, so the page needs one
  // of them.
  await showPage(
    <main>
      <PersonPicker label="Owner" personId={null} onChoose={onChoose} />
    </main>,
    {
      'people.search': found,
    },
  );
  await click('Owner');
  await after(() => undefined);
  expect(document.querySelectorAll('[role=option]')).toHaveLength(3);
  await type('Search', 'jonn');
  // Of the three people already read, only Jonna has "jonn" in her name. Unfiltered, Anna would
  // stand first and be taken.
  await pressEnter();
  expect(onChoose.mock.calls).toEqual([['jonna']]);
});

test('a name that cannot be read is left open', async () => {
  await showPage(<PersonPicker label="Owner" personId="anna" onChoose={() => undefined} />, {
    'people.resolve': () => refusal('offline'),
  });
  // A refusal is no answer, so the button must not say that there is nobody.
  expect(control('Owner').textContent).toBe('…');
});
