// The application on a real screen, with the real keyboard and mouse: nothing of the browser shows, and it can be ended.
import process from 'node:process';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { askInstance } from '../platform/host/local-socket.ts';
import { Desk } from '../platform/testing/desk.ts';
import { startDisplay } from '../platform/testing/display.ts';
import { driveInstance, type PageDriver } from '../platform/testing/driver.ts';
import { Desktop } from './testing/desktop.ts';

const eventually = (read: () => unknown) => expect.poll(read, { timeout: 30_000 });
const SUN = 0xffeea23a;
const display = await startDisplay();
const desk = new Desk(display?.name ?? '');
let mara: Desktop;

const ask = (command: string, values = {}) => askInstance(mara.dataFolder, { command, ...values });
const running = async () => (await mara.processes()).map(({ command }) => command);
const click = async (page: PageDriver, role: string, name: string | RegExp, button?: 'right') =>
  desk.click(await page.locateOnScreen(role, name), button);

/** A window is listed before the window manager has activated it. Until then keys go elsewhere. */
async function active(title: string, page?: PageDriver): Promise<void> {
  await eventually(() => desk.activeTitle()).toBe(title);
  if (page) await eventually(() => page.evaluate('document.hasFocus()')).toBe(true);
}

async function start(): Promise<void> {
  await mara.start();
  await mara.page.send('Emulation.clearDeviceMetricsOverride');
}

async function panel(): Promise<PageDriver> {
  await eventually(() => desk.titles()).toContain('Ostrel Runtime');
  const page = driveInstance(mara.dataFolder, (await ask('panel')) as number);
  await page.find('button', 'Quit Ostrel Runtime');
  await active('Ostrel Runtime', page);
  return page;
}

describe.skipIf(display === null)('on a screen', () => {
  beforeAll(async () => {
    vi.stubEnv('DISPLAY', display?.name);
    mara = await Desktop.create();
    await start();
  });
  afterAll(async () => {
    await mara.dispose();
    vi.unstubAllEnvs();
    display?.stop();
  });

  test('the window has the mark as its icon, and a field can be cut and pasted with the mouse', async () => {
    const { page } = mara;
    await active('Ostrel', page);
    await eventually(() => desk.icon()).toContain(SUN);
    await click(page, 'textbox', /mail/i);
    await desk.press('shift+Escape', 'a', 'b', 'ctrl+a');
    const typed = () => page.evaluate('document.activeElement.value');
    await eventually(typed).toBe('ab');

    await click(page, 'textbox', /mail/i, 'right');
    await page.find('menuitem', 'Paste');
    await desk.press('Escape');
    await eventually(() => page.findAll('menu')).toEqual([]);
    await desk.press('ctrl+a', 'Menu');
    await click(page, 'menuitem', 'Cut');
    await eventually(typed).toBe('');
    await click(page, 'textbox', 'Password', 'right');
    await page.find('menuitem', 'Paste');
    await desk.press('Down', 'Return');
    await eventually(typed).toBe('ab');
    await eventually(() => page.findAll('menu')).toEqual([]);
    expect(await desk.titles()).toEqual(['Ostrel']);
  });

  test('the panel opens from the window, comes back after a crash of the browser, and quits', async () => {
    await click(mara.page, 'heading', 'Sign in', 'right');
    await click(mara.page, 'menuitem', 'Ostrel Runtime…');
    await panel();
    const before = await ask('panel');
    const browser = (await mara.processes()).find(({ command }) => command.includes('--no-startup-window'));
    process.kill(browser!.pid, 'SIGKILL');
    await eventually(async () => [before, null].includes(await ask('panel'))).toBe(false);
    await click(await panel(), 'button', 'Quit Ostrel Runtime');
    await eventually(running).toEqual([]);
  });

  test('closing the window brings the panel, whose entries work', async () => {
    await start();
    await active('Ostrel', mara.page);
    await desk.press('alt+F4');
    await eventually(() => desk.titles()).toEqual(['Ostrel Runtime']);
    await click(await panel(), 'button', 'Debug Runtime…');
    await eventually(() => desk.titles()).toEqual([expect.stringMatching(/diagnostics/i)]);
    await active('Ostrel Runtime Diagnostics');
    await eventually(() => desk.icon()).toContain(SUN);
    await desk.press('alt+F4');
    await panel();
    await desk.press('Return');
    await eventually(() => desk.titles()).toEqual(['Ostrel']);
  });

  test('Control+Q quits', async () => {
    // Under a slow window manager a restored window is mapped twice, and input in between goes to the desktop.
    await eventually(() => desk.press('ctrl+q').then(running)).toEqual([]);
  });
});
