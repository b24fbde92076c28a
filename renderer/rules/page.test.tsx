/*
 * Checks the motion query and the scroll ownership rule against a real document. Both tests change
 * that shared document, so it is emptied and its attribute removed after each one.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { REDUCED_MOTION_EVENT } from '../theme/appearance.tsx';
import { reducedMotionQuery } from './motion.ts';
import { isScrollOwnedByContainer } from './scrolling.ts';

afterEach(() => {
  document.body.replaceChildren();
  document.documentElement.removeAttribute('data-reduced-motion');
});

test('the member can ask for less motion where the computer does not', () => {
  const query = reducedMotionQuery();
  const listener = vi.fn();
  query.addEventListener('change', listener);
  expect(query.matches).toBe(false);
  document.documentElement.toggleAttribute('data-reduced-motion', true);
  document.dispatchEvent(new Event(REDUCED_MOTION_EVENT));
  expect(query.matches).toBe(true);
  query.removeEventListener('change', listener);
  // This second event comes after the removal, so a listener still attached to the document would
  // be called twice.
  document.dispatchEvent(new Event(REDUCED_MOTION_EVENT));
  expect(listener).toHaveBeenCalledOnce();
});

test('a panel moves unless something between it and the pointer scrolls first', () => {
  document.body.innerHTML = `
    <div id="panel"><p id="plain"></p><div id="list" style="overflow-y: auto"><p id="row"></p></div>
    <div data-own-scrolling><p id="map"></p></div></div><p id="outside"></p>`;
  const find = (id: string) => document.getElementById(id)!;
  const panel = find('panel');
  const owned = (target: EventTarget) => isScrollOwnedByContainer(target, panel);
  // The list has the overflow style but nothing to scroll yet, so the row still belongs to the
  // panel.
  expect([panel, find('plain'), find('row')].map(owned)).toEqual([true, true, true]);
  Object.defineProperty(find('list'), 'scrollHeight', { value: 500 });
  // The row now meets a scrolling list, the map lies in an element that keeps its scrolling,
  // outside is not in the panel, and window is no Element.
  expect([find('row'), find('map'), find('outside'), window].map(owned)).toEqual([
    false,
    false,
    false,
    false,
  ]);
});
