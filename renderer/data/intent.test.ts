/*
 * Checks how `Intent` hands out command ids, using senders that record each id and return prepared
 * outcomes. A retryable failure leaves the intent open, so its id must come back on the next try,
 * while success or a final refusal closes it. The tests of `create` change the content between
 * tries and follow the earlier creation being repeated before anything is revised or created anew.
 */
import { expect, test } from 'vitest';
import type { Outcome } from './outcome.ts';
import { Intent } from './intent.ts';

test('what is sent again is the same, and what is asked for again is another', async () => {
  const ids: string[] = [];
  const send = (outcome: Outcome<string>) => (id: string) => {
    ids.push(id);
    return Promise.resolve(outcome);
  };
  const done = send({ ok: true, value: 'share' });
  const lost = send({ ok: false, fault: 'unavailable', retryable: true });
  const intent = new Intent();
  await intent.carryOut('to Priya', lost);
  await intent.carryOut('to Priya', done);
  await intent.carryOut('to Priya', lost);
  await intent.carryOut('to Jonas', done);
  // The four sends use ids A, A, B, C: the failure keeps A for the repeat, success drops it, and
  // other content replaces the still open B.
  expect(ids[1]).toBe(ids[0]);
  expect(new Set(ids).size).toBe(3);
});

const LOST = { ok: false, fault: 'offline', retryable: true } as const;
const REFUSED = { ok: false, fault: 'conflict', retryable: false } as const;

test.each([
  ['was made unseen', { repeated: 'made', sent: ['Trip', 'Trip'], revised: true, ok: true }],
  ['is still unanswered', { repeated: 'lost', sent: ['Trip', 'Trip'], revised: false, ok: false }],
  [
    'was never made',
    { repeated: 'refused', sent: ['Trip', 'Trip', 'Trip to Köln'], revised: false, ok: true },
  ],
] as const)('content that changes after a creation that %s', async (_case, expected) => {
  const answers = { made: { ok: true, value: 'p1' }, lost: LOST, refused: REFUSED } as const;
  // The first reply fails 'Trip', the second answers its repeat, and the third is reached only
  // after a refusal, when the new name is sent.
  const replies: Outcome<string>[] = [LOST, answers[expected.repeated], answers.made];
  const sent: { readonly name: string; readonly id: string }[] = [];
  const revised: string[] = [];
  const intent = new Intent();
  const create = (name: string) =>
    intent.create(name, {
      async send(content, id) {
        sent.push({ name: content, id });
        return replies.shift() ?? LOST;
      },
      async revise(made) {
        revised.push(made);
        return { ok: true, value: made };
      },
    });
  await create('Trip');
  const { ok } = await create('Trip to Köln');
  expect(sent.map(({ name }) => name)).toEqual(expected.sent);
  // Each distinct content has one id, so a repeat under a fresh id would make this count too high.
  expect(new Set(sent.map(({ id }) => id)).size).toBe(new Set(expected.sent).size);
  expect({ ok, revised: revised.length > 0 }).toEqual({ ok: expected.ok, revised: expected.revised });
});

test('a revision that fails is made up for by the next try, not by another creation', async () => {
  const ids = new Set<string>();
  const answers: Outcome<string>[] = [LOST, { ok: true, value: 'p1' }, { ok: true, value: 'p1' }];
  const revisions: Outcome<string>[] = [LOST, { ok: true, value: 'p1' }];
  const intent = new Intent();
  const create = (name: string) =>
    intent.create(name, {
      async send(_content, id) {
        ids.add(id);
        return answers.shift() ?? LOST;
      },
      revise: async () => revisions.shift() ?? LOST,
    });
  // The second call finds 'p1' but its revision is lost, which reopens 'Trip' under its old id.
  // The third therefore repeats 'Trip' and revises again.
  const outcomes = [await create('Trip'), await create('Trip to Köln'), await create('Trip to Bonn')];
  expect(outcomes.map(({ ok }) => ok)).toEqual([false, false, true]);
  expect(ids.size).toBe(1);
});
