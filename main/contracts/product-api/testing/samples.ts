/**
 * Builds the sample ids, person, task and page of tasks that contract tests share. `uuid` expects
 * a single hex digit and repeats it around fixed middle groups, so 'a' gives
 * aaaaaaaa-1111-4111-8111-aaaaaaaaaaaa and different digits give different ids. Those ids run
 * through `person` and `task`, and `taskPage` repeats the task.
 */
const uuid = (digit: string): string => `${digit.repeat(8)}-1111-4111-8111-${digit.repeat(12)}`;
export const ids = { task: uuid('a'), workflow: uuid('b'), user: uuid('c'), organization: uuid('d') };

export const person = { id: ids.user, name: 'Ann Lee', initials: 'AL', email: 'ann@example.org' };

/** A task as it crosses the boundary, with the fields that most tasks carry. */
export function task(change: Readonly<Record<string, unknown>> = {}): Record<string, unknown> {
  // `change` is spread last, so its fields replace the defaults whole, nested ones included.
  return {
    id: ids.task,
    code: 'T-12',
    title: 'Prepare the quarterly report',
    description: 'Collect the figures of all regions and compare them with the plan.',
    instructions: 'Use the shared sheet. '.repeat(20),
    workflowId: ids.workflow,
    workflowTitle: 'Quarterly close',
    owner: person,
    reviewer: person,
    execution: 'agent_review',
    priority: 'high',
    placement: 'automatic',
    status: 'in_progress',
    outcomeKey: null,
    scheduledFor: '2026-03-02T08:00:00.000000+00:00',
    dueOn: '2026-03-31',
    result: null,
    review: null,
    revision: 7,
    dependencies: [
      {
        id: uuid('e'),
        title: 'Close the books',
        status: 'completed',
        required: true,
        outcomeKey: 'completed',
      },
    ],
    allowedActions: ['edit', 'comment', 'cancel'],
    ...change,
  };
}

export function taskPage(size: number): { items: unknown[]; nextCursor: string } {
  // The items share one id, so a page suits tests of size, not of distinct tasks.
  return { items: Array.from({ length: size }, () => task()), nextCursor: 'tc2.next' };
}
