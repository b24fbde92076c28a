/*
 * Tests the two dialogs that make a task or start a workflow from a template, by rendering them
 * against faked product calls. Making is answered with a refusal where it is tried, because the
 * tests look at the input that was sent and not at what follows a success. The cases cover a
 * failed read, dates derived from the template, the selected title, the length limit and a
 * workflow without tasks.
 */
import { expect, test, vi } from 'vitest';
import { click, control, refusal, showPage, type, value } from '../../testing/page.tsx';
import { MakeTask, StartWorkflow } from './make-dialog.tsx';

test.each([
  ['task', MakeTask, 'library.taskTemplate.load'],
  ['workflow', StartWorkflow, 'library.workflowTemplate.load'],
])('a %s whose template cannot be read says so, and tries again', async (_kind, Make, load) => {
  const read = vi.fn(() => refusal('unavailable'));
  await showPage(<Make branchId="b1" onMade={() => undefined} onClose={() => undefined} />, {
    [load]: read,
    'library.workflowTemplate.localLoad': () => ({ ok: true, value: null }),
  });
  expect(control('Close')).toBeTruthy();
  await click('Try again');
  // The first call comes from opening the dialog, the second from the click.
  expect(read).toHaveBeenCalledTimes(2);
});

const TASK = {
  templateId: 't1',
  branchId: 'b1',
  title: 'Answer: {{complaint}}',
  description: '',
  instructions: '',
  execution: 'user',
  agentConfiguration: null,
  revision: 1,
  contentHash: 'f'.repeat(64),
  editable: true,
};

test('a task starts and is due when its template says so', async () => {
  // The start lies one day ahead at 09:00 and the deadline two calendar days ahead, both in UTC,
  // so the expected gap does not depend on the day the test runs.
  const agentConfiguration = {
    template_delay: { days: 1, time: '09:00', time_zone: 'UTC' },
    template_deadline: { days: 2, day_kind: 'calendar', time_zone: 'UTC' },
  };
  const make = vi.fn(
    (_payload: { readonly input: { readonly scheduledFor: string; readonly dueOn: string } }) =>
      refusal('unavailable'),
  );
  await showPage(<MakeTask branchId="b1" onMade={() => undefined} onClose={() => undefined} />, {
    'library.taskTemplate.load': () =>
      value({ ...TASK, title: 'Remind them', execution: 'agent', agentConfiguration }),
    'library.taskTemplate.materialize': make,
  });
  await click('Create task');
  const { scheduledFor = '', dueOn = '' } = make.mock.lastCall?.[0].input ?? {};
  expect(scheduledFor).toMatch(/T09:00:00\.000Z$/);
  // A date without a time is parsed as midnight UTC, so cutting scheduledFor to its first 10
  // characters compares whole days: 2 - 1 = 1 day, or 86,400,000 ms.
  expect(Date.parse(dueOn) - Date.parse(scheduledFor.slice(0, 10))).toBe(86_400_000);
});

test('what is typed first replaces the title of the template', async () => {
  await showPage(<MakeTask branchId="b1" onMade={() => undefined} onClose={() => undefined} />, {
    'library.taskTemplate.load': () => value(TASK),
  });
  const { selectionStart, selectionEnd } = control<HTMLTextAreaElement>('Title');
  // The title takes the focus on opening and selects its text then, so the selection has to run
  // from 0 to the full length.
  expect([selectionStart, selectionEnd]).toEqual([0, TASK.title.length]);
});

test('a long text for a variable makes no title that is refused', async () => {
  const make = vi.fn((_payload: { readonly input: { readonly title: string } }) => refusal('unavailable'));
  await showPage(<MakeTask branchId="b1" onMade={() => undefined} onClose={() => undefined} />, {
    'library.taskTemplate.load': () => value(TASK),
    'library.taskTemplate.materialize': make,
  });
  // The sentence with its space has 21 characters, so 20 of them make 420. With 'Answer: ' in
  // front this is far above 240, and the cut has to leave exactly 240, ellipsis included.
  await type('Complaint', 'The coffee was cold. '.repeat(20));
  await click('Create task');
  const title = make.mock.lastCall?.[0].input.title;
  expect(title).toMatch(/^Answer: The coffee was cold\. .*…$/);
  expect(title).toHaveLength(240);
});

test('a template without tasks cannot be started', async () => {
  const template = {
    templateId: 't1',
    branchId: 'b1',
    title: 'Returns',
    nodes: [],
    connections: [],
    settings: {},
  };
  await showPage(<StartWorkflow branchId="b1" onMade={() => undefined} onClose={() => undefined} />, {
    'library.workflowTemplate.load': () => value(template),
    'library.workflowTemplate.localLoad': () => value(null),
  });
  expect(control('Close')).toBeTruthy();
  // The control lookup throws when nothing matches, which is how the absence of the start button
  // is shown.
  expect(() => control('Start a workflow')).toThrow();
});
