/*
 * Checks that focusIfLost moves the focus once it has fallen to the body, and leaves it alone
 * while a control still holds it.
 */
import { expect, onTestFinished, test } from 'vitest';
import { focusIfLost } from './focus.ts';

const nextFrame = () => new Promise(requestAnimationFrame);

test.each([
  ['goes to the neighbour, however late its control is taken away', true, 'neighbour'],
  ['stays with whoever works elsewhere by then', false, 'control'],
])('a lost focus %s', async (_case, goes, expected) => {
  const [control, neighbour] = ['control', 'neighbour'].map((id) => {
    const button = Object.assign(document.createElement('button'), { id });
    document.body.append(button);
    onTestFinished(() => button.remove());
    return button;
  });
  control!.focus();
  focusIfLost(() => neighbour);
  // The control keeps the focus for three frames, so the first attempts find nothing lost and have
  // to schedule another.
  for (let frame = 0; frame < 3; frame += 1) await nextFrame();
  if (goes) control!.remove();
  await expect.poll(() => document.activeElement?.id).toBe(expected);
});
