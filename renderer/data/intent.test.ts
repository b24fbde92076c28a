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
  expect(ids[1]).toBe(ids[0]);
  expect(new Set(ids).size).toBe(3);
});
