/*
 * Drives the new-task dialog through its fields and buttons, with requests answered by functions
 * that each test supplies. Promises held back by a test decide when an answer arrives, so that
 * typing or closing can happen in between. Results are read from the commands sent, from onCreated
 * and from the page. Tests that need a filled-in dialog use createFrom, which plants a stored
 * draft instead of typing.
 */
import { expect, test, vi } from 'vitest';
import { after, click, control, refusal, showPage, type, value } from '../../testing/page.tsx';
import { NewTask } from './new-task.tsx';

/**
 * Spread first in a test's answers, so that a later entry of the same name replaces the one here.
 */
const ANSWERS = {
  'projects.list': () => value([]),
  'preferences.load': () => value({}),
  'itemNotes.load': () => value({}),
  'itemNotes.save': () => value(null),
};

test('a task that is made after its dialog was closed leads nobody away', async () => {
  // Holds the answer back until the dialog is gone. The creation still runs to its end, but
  // isShown keeps it from calling onCreated.
  const made = Promise.withResolvers<void>();
  const onCreated = vi.fn();
  const { show } = await showPage(<NewTask onCreated={onCreated} onClose={() => undefined} />, {
    ...ANSWERS,
    'tasks.execute': () => made.promise.then(() => value({ id: 't1' })),
  });
  await type('Title', 'Order bags');
  await click('Create task');
  await show(null);
  await after(made.resolve);
  expect(onCreated).not.toHaveBeenCalled();
});

test('a new task names its owner without a connection', async () => {
  await showPage(<NewTask onCreated={() => undefined} onClose={() => undefined} />, {
    ...ANSWERS,
    'people.resolve': () => refusal('offline'),
  });
  // The member is handed to the picker as `known`, so the name does not hang on people.resolve.
  expect(control('Owner').textContent).toBe('MMara');
});

test('a refusal takes nothing back of what was typed while the task was on its way', async () => {
  const refused = Promise.withResolvers<void>();
  await showPage(<NewTask onCreated={() => undefined} onClose={() => undefined} />, {
    ...ANSWERS,
    'tasks.execute': () => refused.promise.then(() => refusal('conflict')),
  });
  await type('Title', 'Order bags');
  await click('Create task');
  // Typed after create took its copy of the draft; the refusal may only merge into the current
  // one.
  await type('Description', 'The large ones');
  await after(refused.resolve);
  expect(control<HTMLTextAreaElement>('Description').value).toBe('The large ones');
});

test('a task whose answer was lost gets what was typed since', async () => {
  const sent: { readonly command: { readonly kind: string }; readonly id: string | undefined }[] = [];
  const onCreated = vi.fn();
  await showPage(<NewTask onCreated={onCreated} onClose={() => undefined} />, {
    ...ANSWERS,
    'tasks.execute'({ command }: { command: { readonly kind: string } }, id) {
      // Pushed before the length is looked at, so the first call sees 1 and is lost, and later
      // ones succeed.
      sent.push({ command, id });
      return sent.length === 1
        ? { ...refusal('offline'), retryable: true }
        : value({ id: 't1', revision: 4 });
    },
  });
  await type('Title', 'Order bags');
  await click('Create task');
  await type('Title', 'Order large bags');
  await click('Create task');
  // The second click first repeats the old content, to learn which task it made, and then edits
  // that task from revision 4 to the new title. A fourth command would fail the match.
  expect(sent.map(({ command }) => command)).toMatchObject([
    { kind: 'create', title: 'Order bags' },
    { kind: 'create', title: 'Order bags' },
    { kind: 'edit', taskId: 't1', expectedRevision: 4, title: 'Order large bags' },
  ]);
  // The same command id lets the repeated create count as the first one.
  expect(sent[1]?.id).toBe(sent[0]?.id);
  expect(onCreated).toHaveBeenCalledWith('t1');
});

test('a task that exists already, and may not be changed any more, is named', async () => {
  // Taken in order: the first create is lost, the second is answered with the task, and the edit
  // finds the array empty and is refused as forbidden.
  const answers = [{ ...refusal('offline'), retryable: true }, value({ id: 't1', revision: 4 })];
  await showPage(<NewTask projectId="p1" onCreated={() => undefined} onClose={() => undefined} />, {
    ...ANSWERS,
    'projects.list': () => value([FLUE]),
    'tasks.execute': () => answers.shift() ?? refusal('forbidden'),
  });
  await type('Title', 'Order bags');
  await click('Create task');
  await type('Title', 'Order large bags');
  await click('Create task');
  expect(document.body.textContent).toContain('“Order bags” already exists.');
  expect(control<HTMLInputElement>('Title').value).toBe('Order large bags');
});

test('a project that was put away meanwhile is named', async () => {
  let projects = [{ id: 'p1', name: 'Flue works', kind: 'shared', role: 'editor', members: [] }];
  await showPage(<NewTask projectId="p1" onCreated={() => undefined} onClose={() => undefined} />, {
    ...ANSWERS,
    'projects.list': () => value(projects),
    'tasks.execute'() {
      // Emptied before the refusal returns, so a list read afterwards lacks the project. Its name
      // in the message comes from what create held when it began.
      projects = [];
      return refusal('forbidden');
    },
  });
  await type('Title', 'Order the pipe');
  await click('Create task');
  expect(document.body.textContent).toContain('no longer add tasks to “Flue works”');
});

const ANN = { id: 'ann', name: 'Ann', initials: 'A', role: 'editor' };
const FLUE = { id: 'p1', name: 'Flue works', kind: 'shared', role: 'editor', members: [ANN] };

/** Creates the task that was left in the dialog. Returns what was sent for it, and what the page then says. */
async function createFrom(left: object, answerToOffer: unknown = value({ id: 't1' })) {
  // ownerId is left out unless the test gives one; the schema then fills in null.
  const draft = {
    id: crypto.randomUUID(),
    projectId: 'p1',
    title: 'Order the pipe',
    description: '',
    instructions: '',
    execution: 'user',
    priority: 'medium',
    dueOn: null,
    ...left,
  };
  const commands: { readonly kind: string }[] = [];
  const { show } = await showPage(<NewTask onCreated={() => undefined} onClose={() => undefined} />, {
    ...ANSWERS,
    'projects.list': () => value([FLUE]),
    'projects.load': () => value(FLUE),
    'itemNotes.load': ({ workflowIds: [id = ''] }: { workflowIds: string[] }) =>
      value({ [id]: JSON.stringify(draft) }),
    'tasks.execute'({ command }: { command: { readonly kind: string } }) {
      commands.push(command);
      return command.kind === 'create' ? value({ id: 't1', revision: 4 }) : answerToOffer;
    },
    'tasks.load': () => value({ id: 't1', revision: 4 }),
  });
  await click('Create task');
  // With the dialog taken away, the text that remains is what stands outside it, such as a toast.
  await show(null);
  return { commands, text: document.body.textContent };
}

test('an agent that was told nothing else follows the description', async () => {
  const description = 'Compare the offers';
  const alone = await createFrom({ execution: 'agent', description });
  expect(alone.commands).toMatchObject([{ description: '', instructions: description }]);
  const instructions = 'Ask for the price of each';
  const both = await createFrom({ execution: 'agent', description, instructions });
  expect(both.commands).toMatchObject([{ description, instructions }]);
});

test('a new task is offered to its owner, and stays with a word when that fails', async () => {
  const create = { kind: 'create' };
  const offer = { kind: 'reassign', taskId: 't1', expectedRevision: 4, ownerId: 'ann' };
  const offered = await createFrom({ ownerId: 'ann' });
  expect(offered.commands).toMatchObject([create, offer]);
  expect(offered.text).toBe('');
  const refused = await createFrom({ ownerId: 'ann' }, refusal('forbidden'));
  expect(refused.commands).toMatchObject([create, offer]);
  expect(refused.text).toContain('could not be offered and is still yours');
  // ownerIn does not find `bo` among the members of the project and falls back to the member, so
  // no reassign follows the create.
  const leftTheProject = await createFrom({ ownerId: 'bo' });
  expect(leftTheProject.commands).toMatchObject([create]);
});
