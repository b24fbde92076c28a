/*
 * Drives useTaskSteps through a component that renders nothing and hands the hook's result out to
 * the test. Answers to tasks.execute are faked, so that the tests can check what is sent, what
 * each call resolves to and which notice the page shows.
 */
import { expect, test } from 'vitest';
import { after, refusal, showPage, value } from '../../testing/page.tsx';
import { useTaskSteps, type TaskSteps } from './commands.ts';

test('each step gets its own answer, and a double click is one step', async () => {
  const sent: string[] = [];
  // Holds the first start open, so that the second one arrives while it is still on its way.
  const first = Promise.withResolvers<void>();
  let steps: TaskSteps | undefined;
  const Task = () => {
    steps = useTaskSteps();
    return null;
  };
  await showPage(<Task />, {
    async 'tasks.execute'({ command }: { readonly command: { readonly kind: string } }) {
      sent.push(command.kind);
      if (command.kind !== 'start') return refusal('conflict');
      await first.promise;
      return value({ id: 't1' });
    },
    'tasks.load': () => value({ id: 't1' }),
  });
  const target = { taskId: 't1', expectedRevision: 1 };
  const answers: (string | null)[] = [];
  await after(() => {
    for (const kind of ['start', 'start', 'cancel'] as const) {
      void steps?.run({ kind, ...target }).then((text) => answers.push(text));
    }
  });
  await after(first.resolve);
  expect(sent).toEqual(['start', 'cancel']);
  // Answers are added as they settle: the doubled start also resolves to null, and the refused
  // cancel comes last with its text.
  expect(answers).toEqual([null, null, expect.stringContaining('changed')]);
});

test('a notice names the task that it is about, and goes once the next step is taken', async () => {
  let steps: TaskSteps | undefined;
  const Row = () => {
    steps = useTaskSteps();
    return null;
  };
  let answer: unknown = refusal('conflict');
  await showPage(<Row />, {
    'tasks.execute': () => answer,
    'tasks.load': () => value({ id: 't1' }),
  });
  const notices = () => document.querySelector('[role=region]')?.textContent;
  const accept = { kind: 'accept_share', taskId: 't1', expectedRevision: 1 } as const;
  await after(() => void steps?.runAndTell({ ...accept, kind: 'decline_share' }, 'Visit the shop'));
  expect(notices()).toMatch(/^“Visit the shop”: Somebody else has just changed this task/);
  // The fake reads this variable at each call, so the next step succeeds.
  answer = value({ id: 't1' });
  await after(() => void steps?.runAndTell(accept));
  // An empty string, not undefined: the region stays in the page without a notice.
  expect(notices()).toBe('');
});
