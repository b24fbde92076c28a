/*
 * Checks what the form tells a member before anything is saved, and what it sends when a save is
 * repeated. Each test renders the form with handlers that answer its requests, then picks the
 * first template offered. Two tests read the text of the page; the last one records the save
 * requests and compares them.
 */
import { expect, test } from 'vitest';
import { after, click, refusal, showPage, value } from '../../testing/page.tsx';
import { AutomationForm } from './form.tsx';

const TEMPLATE = {
  id: 'branch',
  componentType: 'workflow_template',
  title: 'Supplier onboarding',
  revision: 1,
};

/** Opens a new automation of a board whose template has this field, and returns what it says. */
async function choose(required: boolean, editable = true): Promise<string> {
  // With no nodes on the board, this field is all that the form can warn of.
  const field = { id: 'origin', name: 'Origin', type: 'text', required };
  const board = { states: [], nodes: [], edges: [], entity: { name: 'Supplier', fields: [field] } };
  const { show } = await showPage(<AutomationForm projectId="p1" onClose={() => undefined} />, {
    'library.list': () => value({ items: [TEMPLATE], nextCursor: null }),
    'library.workflowTemplate.load': () =>
      value({ ...TEMPLATE, editable, nodes: [], settings: { workflow_board: board } }),
  });
  await click('Template');
  await after(() => document.querySelector<HTMLElement>('[role=option]')!.click());
  // The text is read before the form is taken away, which leaves the page free for the next call
  // within the same test.
  const { textContent } = document.body;
  await show(null);
  return textContent;
}

test('a new automation warns of a field that its template needs, and of none that it only shows', async () => {
  expect(await choose(true)).toContain(
    '“Origin” needs a value, and a schedule cannot give one. “Required” can be switched off in the template.',
  );
  // The template is not editable here, so the advice points to a copy.
  expect(await choose(true, false)).toContain('in a copy of your own.');
  expect(await choose(false)).not.toContain('Origin');
});

test('a new automation warns of a variable that nobody would fill in', async () => {
  const template = { id: 'branch', componentType: 'task_template', title: 'Answer a complaint', revision: 1 };
  // The placeholder is written in lower case, while the warning is expected to show its label,
  // “Customer”.
  const instructions = 'Read the message of {{customer}}.';
  await showPage(<AutomationForm projectId="p1" onClose={() => undefined} />, {
    'library.list': () => value({ items: [template], nextCursor: null }),
    'library.taskTemplate.load': () => value({ ...template, description: '', instructions }),
  });
  await click('Template');
  await after(() => document.querySelector<HTMLElement>('[role=option]')!.click());
  expect(document.body.textContent).toContain('The template asks for “Customer”');
});

test('an automation whose answer was lost gets the days chosen since, and stays as others have set it', async () => {
  const sent: { readonly command: any; readonly id: string | undefined }[] = [];
  // The first save is refused but may be retried, and the second is answered with revision 1.
  // Later saves get the automation below.
  const answers = [{ ...refusal('offline'), retryable: true }, value({ id: 'a1', revision: 1 })];
  // What the list says by then: revision 2, switched off, due after 3 business days. These differ
  // from what the form sends for a new automation (active, no due days), so a save that fell back
  // to those values would fail the test.
  const made = { id: 'a1', revision: 2, active: false, dueAfterDays: 3, dueDayKind: 'business' };
  await showPage(<AutomationForm projectId="p1" onClose={() => undefined} />, {
    'library.list': () => value({ items: [TEMPLATE], nextCursor: null }),
    'projects.automations': () => value([made]),
    'tasks.saveRecurrence'({ command }: { command: unknown }, id) {
      sent.push({ command, id });
      return answers.shift() ?? value(made);
    },
  });
  await click('Template');
  await after(() => document.querySelector<HTMLElement>('[role=option]')!.click());
  await click('Save');
  await click('Fri');
  await click('Save');
  // Although Friday was added in between, the second click first repeats the original request,
  // with the same command and the same id.
  expect(sent[1]).toEqual(sent[0]);
  // The third request carries the change. Revision 2 comes from the list and not from the repeated
  // answer, which said 1, and day 5 is the added Friday.
  expect(sent[2]!.command).toMatchObject({
    automationId: 'a1',
    expectedRevision: 2,
    templateBranchId: 'branch',
    schedule: { days: [1, 5] },
    active: false,
    dueAfterDays: 3,
  });
  expect(sent).toHaveLength(3);
});
