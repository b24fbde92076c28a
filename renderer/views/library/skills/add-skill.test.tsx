/*
 * Drives the form for a new skill through a page whose 'library.execute' is answered from a
 * prepared list. The commands and ids that reach it are recorded, and the tests judge the form by
 * them. Both begin with a create whose answer is lost.
 */
import { expect, test } from 'vitest';
import { click, control, refusal, showPage, type, value } from '../../../testing/page.tsx';
import AddSkill from './add-skill.tsx';

const LOST = { ...refusal('offline'), retryable: true };
const SKILL = {
  id: 's1',
  componentType: 'skill',
  revision: 1,
  contentHash: 'a'.repeat(64),
  files: [],
  diagnostics: [],
};

/** Answers the Library's commands in turn, and keeps what was sent. */
async function openForm(...answers: unknown[]) {
  const sent: { readonly command: any; readonly id: string | undefined }[] = [];
  const form = <AddSkill source="write" onAdded={() => undefined} onClose={() => undefined} />;
  const { show } = await showPage(form, {
    'library.execute'({ command }: { command: unknown }, id) {
      sent.push({ command, id });
      // The answers are used up in order, so a test has to supply one for each command it causes,
      // those of the first submit included.
      return answers.shift();
    },
  });
  await type('Name', 'roast');
  await type('When should an agent use it?', 'To roast.');
  await type('Instructions', 'Roast it.');
  await click('Create');
  const reopen = async () => {
    // Showing nothing unmounts the form, so what it held in state and refs starts anew.
    await show(null);
    await show(form);
  };
  return { sent, reopen };
}

test('a skill whose answer was lost gets the text typed since, which stays in the form if it is refused', async () => {
  const finding = { severity: 'error', path: 'SKILL.md', message: 'Its text is no good.' };
  const refused = { ...SKILL, diagnostics: [finding] };
  // In order: the create is lost, its repeat succeeds, the package loads, the edit comes back with
  // a finding.
  const { sent } = await openForm(LOST, value(SKILL), value(SKILL), value(refused));
  await type('Instructions', 'Roast it gently.');
  await click('Create');
  // The repeat has the old text and the old id. The new text follows as an edit.
  expect(sent[1]).toEqual(sent[0]);
  expect(sent.slice(2).map(({ command }) => command)).toMatchObject([
    { kind: 'load_skill_package', branchId: 's1' },
    {
      kind: 'update_skill_file',
      branchId: 's1',
      content: '---\nname: "roast"\ndescription: "To roast."\n---\n\nRoast it gently.\n',
    },
  ]);
  expect(document.body.textContent).toContain('Its text is no good.');
  expect(control<HTMLTextAreaElement>('Instructions').value).toBe('Roast it gently.');
});

test('another skill that is written after the form was closed takes no place of the first', async () => {
  const { sent, reopen } = await openForm(LOST, value(SKILL));
  await reopen();
  await type('Name', 'grind');
  await type('When should an agent use it?', 'To grind.');
  await type('Instructions', 'Grind it.');
  await click('Create');
  expect(sent.map(({ command }) => command)).toMatchObject([{ title: 'roast' }, { title: 'grind' }]);
  expect(sent[1]!.id).not.toBe(sent[0]!.id);
});
