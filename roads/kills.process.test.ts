import { existsSync, readFileSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { setImmediate, setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { FileDesktopLocalePreferenceStore } from '../main/shell/member/locale-preference.ts';
import { FileDesktopWindowStateStore } from '../main/shell/window/placement.ts';
import { askInstance } from '../platform/host/local-socket.ts';
import { Desktop } from './testing/desktop.ts';

const FULL = process.env['OSTREL_TRIALS'] === 'full';
/** In each life the page, the browser and the runtime are killed, in the trials also the start that follows. */
const LIVES = FULL ? 13 : 1;
const WATCHED_CHOICES = 100;
const SCREEN = [{ x: 0, y: 0, width: 1920, height: 1080 }];

const someTime = (most: number) => wait(Math.random() * most);

/** Goes on writing the member's choice of language for as long as the page lives. */
const KEEP_CHOOSING = `void (async () => {
  for (let turn = 0; ; turn += 1) await ostrelDesktop.saveLocalePreference(['en', 'de'][turn % 2]);
})()`;

/** Everything that a start reads, by the code that reads it. */
async function readFiles({ dataFolder }: Desktop) {
  const own = (name: string) => path.join(dataFolder, 'private', name);
  const logs = path.join(dataFolder, 'logs');
  for (const name of (await readdir(logs)).filter((one) => one.includes('.jsonl'))) {
    const lines = readFileSync(path.join(logs, name), 'utf8').split('\n');
    expect(lines.pop(), name).toBe('');
    for (const line of lines) expect(() => JSON.parse(line), `${name}: ${line}`).not.toThrow();
  }
  return {
    locale: await new FileDesktopLocalePreferenceStore(own('locale-preference-v1.json')).load(),
    placement: await new FileDesktopWindowStateStore(own('product-window-state-v1.json')).load(SCREEN),
  };
}

/** What a file holds at any moment is what a kill at that moment would leave, and reading is far cheaper than killing. */
async function watchChoices({ dataFolder }: Desktop): Promise<void> {
  const file = path.join(dataFolder, 'private', 'locale-preference-v1.json');
  await expect.poll(() => existsSync(file), { timeout: 20_000 }).toBe(true);
  for (let changes = 0, last = ''; changes < WATCHED_CHOICES; await setImmediate()) {
    const text = readFileSync(file, 'utf8');
    if (text === last) continue;
    expect(() => JSON.parse(text), 'the preference file').not.toThrow();
    last = text;
    changes += 1;
  }
}

/** The browser that shows the product is the runtime's only child that has the protocol's pipe. */
function browserOf(runtime: number): number {
  const children = readFileSync(`/proc/${runtime}/task/${runtime}/children`, 'utf8').trim().split(' ');
  const browser = children.find((pid) =>
    readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes('--remote-debugging-pipe'),
  );
  if (browser === undefined) throw new Error('The runtime has no browser.');
  return Number(browser);
}

test(
  'whatever is killed at whatever moment, files stay readable, and the window comes back with its member',
  { timeout: LIVES * 180_000 },
  async () => {
    const mara = await Desktop.create();
    onTestFinished(() => mara.dispose());
    const { page } = mara;
    const ask = (command: string) => askInstance(mara.dataFolder, { command });
    for (let life = 0; life < LIVES; life += 1) {
      await mara.start();
      if (life === 0) {
        await mara.signInWithPassword('mara');
        await mara.chooseOrganization();
      }
      await page.evaluate(KEEP_CHOOSING);
      await watchChoices(mara);
      await someTime(1_000);
      page.send('Page.crash').catch(() => {});
      await page.find('main');

      await page.evaluate(KEEP_CHOOSING);
      await someTime(1_000);
      const { pid } = (await ask('life')) as { readonly pid: number };
      process.kill(browserOf(pid), 'SIGKILL');
      await expect.poll(() => ask('windows'), { timeout: 20_000 }).toEqual([]);
      expect(await mara.startAgain()).toBe(0);
      await page.find('main');

      await page.evaluate(KEEP_CHOOSING);
      page.askToClose().catch(() => {});
      await someTime(500);
      await mara.kill();
      expect(await readFiles(mara)).toMatchObject({ locale: expect.stringMatching(/en|de/) });

      if (!FULL) break;
      const started = mara.start().catch(() => 'killed');
      await someTime(3_000);
      await mara.kill();
      await started;
      await readFiles(mara);
    }
    await mara.start();
    await page.find('navigation', 'Navigation');
  },
);
