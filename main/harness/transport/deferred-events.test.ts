/*
 * Checks when and in what order `deferSteps` hands events on, and what becomes of a failing
 * source. The timing cases run a scripted source on fake timers and look at what a reader has
 * received at a given moment. The failure cases use sources that throw after one event.
 */
import process from 'node:process';
import { setImmediate } from 'node:timers/promises';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { EngineEvent } from '../../contracts/engine/events.ts';
import { deferSteps } from './deferred-events.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const event = (type: EngineEvent['type']) => ({ type, properties: {} }) as EngineEvent;

/** What a reader has got of events that come at these times, at the given one. */
async function heardAt(ms: number, events: readonly (readonly [number, EngineEvent['type']])[]) {
  async function* source() {
    let now = 0;
    for (const [at, type] of events) {
      // Times are counted from the start, so the wait is the gap: from 30 to 31 it is 1 ms.
      if (at > now) await new Promise((resolve) => setTimeout(resolve, at - now));
      now = at;
      yield event(type);
    }
    // The source stays open, so that its end cannot be what releases the held events.
    await new Promise(() => undefined);
  }
  const heard: string[] = [];
  void (async () => {
    for await (const { type } of deferSteps(source())) heard.push(type);
  })();
  await vi.advanceTimersByTimeAsync(ms);
  return heard;
}

/**
 * The first event sets the deadline at 50 ms and the second does not move it. At 40 nothing has
 * come out. At 55 both have, while an event from 54 is held anew.
 */
const STEP = [
  [0, 'message.part.updated'],
  [30, 'message.updated'],
] as const;

it.each([
  ['nothing of a step at first', 40, STEP, []],
  [
    'all of it soon, however much follows',
    55,
    [...STEP, [54, 'message.updated']],
    STEP.map(([, type]) => type),
  ],
  [
    'all of it, in order, as soon as text comes',
    32,
    [...STEP, [31, 'message.part.delta']],
    [...STEP.map(([, type]) => type), 'message.part.delta'],
  ],
] as const)('hears %s', async (_what, ms, events, expected) => {
  expect(await heardAt(ms, events)).toEqual(expected);
});

it('hands on what it holds before the stream fails', async () => {
  async function* source() {
    yield event('message.updated');
    throw new Error('The engine is gone.');
  }
  const heard: string[] = [];
  const reading = (async () => {
    for await (const { type } of deferSteps(source())) heard.push(type);
  })();
  await expect(reading).rejects.toThrow('gone');
  expect(heard).toEqual(['message.updated']);
});

it('keeps a failure for a reader that is busy with an event', async () => {
  async function* source() {
    yield event('message.part.delta');
    throw new Error('The engine is gone.');
  }
  const unhandled = vi.fn<(error: unknown) => void>();
  process.on('unhandledRejection', unhandled);
  const events = deferSteps(source());
  // When this event arrives, the next read is already open, and it fails while nobody awaits it.
  await events.next();
  vi.useRealTimers();
  // Node reports an unhandled rejection once the microtasks have drained, so a real turn of the
  // event loop has to pass before the check means anything.
  await setImmediate();
  // Removed before the assertions, so that a failing one does not leave the listener behind.
  process.off('unhandledRejection', unhandled);
  expect(unhandled).not.toHaveBeenCalled();
  await expect(events.next()).rejects.toThrow('gone');
});
