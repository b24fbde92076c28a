/*
 * Shows LastWords with a set result and set comments, and checks which text wins: the task's own
 * result, the agent's latest reply or the children. Each case also checks that no raw Markdown
 * marks show before the formatting code has loaded.
 */
import { expect, test } from 'vitest';
import { after, showPage, value } from '../../../testing/page.tsx';
import { ChatsProvider } from '../../chats/state/context.tsx';
import { TestRuntime } from '../../chats/testing/runtime.ts';
import type { Task } from '../task.ts';
import { LastWords } from './last-words.tsx';

const comment = (id: string, body: string, more: object) => ({
  id,
  body,
  author: null,
  attachments: [],
  createdAt: '2026-10-14T08:00:00Z',
  ...more,
});
const REPLY = { kind: 'automated', sessionName: 'Label copy' };
/**
 * Newest first, because LastWords takes the first agent reply that it finds. That is c3: c4 is by
 * a user, c2 is older, and c1 is automated but has no session name.
 */
const COMMENTS = [
  comment('c4', 'B reads best.', { kind: 'user' }),
  comment('c3', 'Version **A** or B?', REPLY),
  comment('c2', 'Let me see.', REPLY),
  comment('c1', 'The item moved on.', { kind: 'automated' }),
];

// The comments date from 08:00. The default start of 07:00 lets them count, while 09:00 in the
// last case makes the reply older than the run, so the children show.
test.each([
  ['a result is the task’s own', 'result', '**Three** versions.', COMMENTS, 'Three versions.'],
  ['or else the agent’s latest reply', 'result', null, COMMENTS, 'Version A or B?'],
  [
    'a question is the latest reply, whatever came out before',
    'question',
    'Old',
    COMMENTS,
    'Version A or B?',
  ],
  ['without any the card says what to do', 'result', null, [], 'Look at it.'],
  [
    'as it does after those of a run that was reset',
    'result',
    null,
    COMMENTS,
    'Look at it.',
    '2026-10-14T09:00:00Z',
  ],
] as const)('%s', async (_case, kind, result, items, shown, since: string = '2026-10-14T07:00:00Z') => {
  await showPage(
    <ChatsProvider>
      <LastWords task={{ id: 't1', result } as Task} kind={kind} since={since}>
        Look at it.
      </LastWords>
    </ChatsProvider>,
    { 'tasks.comments': () => value({ items, nextCursor: null }) },
    new TestRuntime().desktop,
  );
  // Until the code that formats a text has been loaded, its marks don't show.
  expect(document.body.textContent).not.toContain('**');
  await import('./reply.tsx');
  await after(() => undefined);
  expect(document.body.textContent).toContain(shown);
});
