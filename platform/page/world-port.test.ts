/*
 * Joins two ports over one event target, where calls return synchronously, and checks that ending
 * a subscription frees both sides.
 */
import { expect, test } from 'vitest';
import { WorldPort } from './world-port.ts';

type Listener = (value: string) => void;

test('the end of a subscription lets go of its listener, in both worlds', () => {
  const node = new EventTarget();
  const listeners = new Set<Listener>();
  new WorldPort(node, 'bridge', 'page', (listener: Listener) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  });
  const page = new WorldPort(node, 'page', 'bridge', () => undefined);
  const heard: string[] = [];
  const end = page.callRoot((value: string) => heard.push(value)) as () => void;
  const [listener] = listeners;
  listener!('first');
  end();
  expect(listeners.size).toBe(0);
  // The page port has already dropped this function's number, so the call returns undefined and
  // does not throw.
  listener!('late');
  expect(heard).toEqual(['first']);
});
