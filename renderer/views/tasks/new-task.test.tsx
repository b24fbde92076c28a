import { expect, test, vi } from 'vitest';
import { after, click, control, refusal, showPage, type, value } from '../../testing/page.tsx';
import { NewTask } from './new-task.tsx';

const ANSWERS = {
  'projects.list': () => value([]),
  'preferences.load': () => value({}),
  'itemNotes.load': () => value({}),
  'itemNotes.save': () => value(null),
};

test('a task that is made after its dialog was closed leads nobody away', async () => {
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

test('a refusal takes nothing back of what was typed while the task was on its way', async () => {
  const refused = Promise.withResolvers<void>();
  await showPage(<NewTask onCreated={() => undefined} onClose={() => undefined} />, {
    ...ANSWERS,
    'tasks.execute': () => refused.promise.then(() => refusal('conflict')),
  });
  await type('Title', 'Order bags');
  await click('Create task');
  await type('Description', 'The large ones');
  await after(refused.resolve);
  expect(control<HTMLTextAreaElement>('Description').value).toBe('The large ones');
});

test('a project that was put away meanwhile is named', async () => {
  let projects = [{ id: 'p1', name: 'Flue works', kind: 'shared', role: 'editor' }];
  await showPage(<NewTask projectId="p1" onCreated={() => undefined} onClose={() => undefined} />, {
    ...ANSWERS,
    'projects.list': () => value(projects),
    'tasks.execute'() {
      projects = [];
      return refusal('forbidden');
    },
  });
  await type('Title', 'Order the pipe');
  await click('Create task');
  expect(document.body.textContent).toContain('no longer add tasks to “Flue works”');
});
