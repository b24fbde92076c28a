/*
 * Runs random mixtures of token requests, refreshes, organization choices, aborts and clock jumps
 * against a backend that fails on purpose. One seeded generator supplies both the faults and the
 * actions, so a seed fixes the whole run as long as the calls come in the same order. At the end
 * the faults stop, the clock moves on, and a last refresh must succeed with no earlier call still
 * unsettled.
 */
import { expect, test } from 'vitest';
import type { AuthPort } from './auth/cloud-session.ts';
import { CloudSupabaseError } from './errors.ts';
import { ACME, BOLT, MEMBER, memberPage, sessionFixture, unanswered } from './testing/session-fixture.ts';

const HOUR = 3_600_000;

/** The same row of numbers from 0 to 1 for the same seed. */
function numbersFrom(seed: number): () => number {
  let state = seed * 7919;
  return () => {
    // The mask keeps 31 bits, so the state is never negative and the quotient lies from 0 to 1,
    // both ends included.
    state = (state * 1_103_515_245 + 12_345) & 0x7fffffff;
    return state / 0x7fffffff;
  };
}

/** Answers as the backend does, or fails as networks do: before or after the work was done. */
async function unreliably<Result>(
  chance: number,
  signal: AbortSignal | undefined,
  work: () => Result,
): Promise<Result> {
  // The place of each check relative to `work()` matters: below 0.16 nothing was done, while from
  // 0.16 up to 0.34 the work was done and the caller does not hear of it.
  if (chance < 0.08) throw new CloudSupabaseError('unavailable', 'never sent', { requestNotSent: true });
  if (chance < 0.16) throw new CloudSupabaseError('rate_limited', 'busy', { retryAfterMilliseconds: 3000 });
  const result = work();
  if (chance < 0.26) throw new CloudSupabaseError('unavailable', 'reply lost');
  if (chance < 0.34) return unanswered(signal);
  return result;
}

async function runOnce(seed: number): Promise<void> {
  const next = numbersFrom(seed);
  let faulty = true;
  // A chance of 1 lies above every threshold in `unreliably`, so the backend then answers.
  const chance = () => (faulty ? next() : 1);
  // Of each refresh token only the live one and its direct parent are accepted.
  let accepted = ['stored-refresh-token'];
  const auth: AuthPort = {
    refreshTokenRecovery: 'supabase-parent',
    getUser: (_, signal) => unreliably(chance(), signal, () => ({ id: MEMBER, email: null })),
    refreshSession: (token, signal) =>
      unreliably(chance(), signal, () => {
        if (!accepted.includes(token)) throw new CloudSupabaseError('unauthenticated', 'spent');
        const session = cloudSession();
        // Once stored-refresh-token has given refresh-token-1, both are accepted, so a lost reply
        // can be made good with the parent. When refresh-token-1 is used in its turn, the stored
        // one counts as spent.
        accepted = [token, session.refreshToken];
        return session;
      }),
    signOut: async () => undefined,
  };
  const { cloudSession, controller, recovery, time } = sessionFixture(
    { minutesLeft: 60 },
    {
      auth,
      organizations: {
        bootstrapCurrentUser: (_, __, signal) => unreliably(chance(), signal, () => memberPage(ACME, BOLT)),
      },
    },
  );
  const waiting = new Set<Promise<unknown>>();
  const start = (work: Promise<unknown>) => {
    // Both outcomes remove the call, and handling the rejection here keeps an aborted or failed
    // call from surfacing as an unhandled one.
    const settled: Promise<unknown> = work.then(
      () => waiting.delete(settled),
      () => waiting.delete(settled),
    );
    waiting.add(settled);
  };
  for (let step = 0; step < 40; step += 1) {
    const caller = new AbortController();
    const { signal } = caller;
    const actions = [
      () => controller.waitForAccessToken(),
      () => recovery.withInteractiveAuthRecovery(() => controller.waitForAccessToken(signal)),
      () => controller.refresh(signal),
      () => controller.selectOrganization(next() < 0.5 ? ACME : BOLT),
    ];
    // `next()` can return exactly 1, which gives index 4, past the end of the list; the fallback
    // then starts nothing.
    start(actions[Math.floor(next() * actions.length)]?.() ?? Promise.resolve());
    if (next() < 0.2) caller.abort();
    await time.advance(next() < 0.1 ? HOUR / 3 : next() * 20_000);
  }
  faulty = false;
  await time.advance(2 * HOUR);
  const { errors, snapshot } = await controller.refresh();
  // The seed is part of the comparison so that a failure names the run to repeat.
  expect({ seed, errors, phase: snapshot.phase, waiting: waiting.size }).toEqual({
    seed,
    errors: [],
    phase: 'authenticated',
    waiting: 0,
  });
}

test('no fault and no race loses a session or leaves a call waiting', async () => {
  for (let seed = 1; seed <= 30; seed += 1) await runOnce(seed);
});
