import { expect, onTestFinished, test } from 'vitest';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

test('a first answer is celebrated once, and is still there after a kill', async () => {
  const mara = await Desktop.signedIn('mara');
  onTestFinished(() => mara.dispose());
  const shown = () => expect.poll(() => mara.page.evaluate('document.body.innerText'), { timeout: 30_000 });
  const chat = new ChatScreen(mara.page);
  await chat.openNew();
  await chat.ask('Hello');
  await shown().toContain('Achievement unlocked: First answer');
  await mara.page.click('button', 'Show');
  await shown().toContain('1 of 42 unlocked, 10 points');

  await mara.kill();
  await mara.start();
  await mara.page.click('button', /^Mara Lindqvist/);
  await mara.page.click('menuitem', 'Achievements');
  await mara.page.click('radio', 'Unlocked');
  await shown().toMatch(/First steps\s+First answer/);
  await shown().not.toContain('Achievement unlocked');
});
