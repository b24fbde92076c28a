/*
 * Puts a drive that never answers over a chat's folder and checks that the rest of the app stays
 * usable. The chat is made while the folder still works, the drive is laid over it while the app
 * is closed, and it is taken away again at the end.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { accessSync, constants, mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { expect, onTestFinished, test } from 'vitest';
import { ChatScreen } from './testing/chat.ts';
import { Desktop } from './testing/desktop.ts';

const SOON = { timeout: 10_000 };

/**
 * Mounting needs a writable FUSE device and root. Where either is missing, or the platform has no
 * getuid, the test is skipped.
 */
function canMount(): boolean {
  try {
    accessSync('/dev/fuse', constants.W_OK);
    return process.getuid?.() === 0;
  } catch {
    return false;
  }
}

/** Lays a drive over the folder whose program never answers. Returns how it goes away again. */
async function silence(folder: string): Promise<() => Promise<void>> {
  const options = 'fd=3,rootmode=40000,user_id=0,group_id=0';
  // The shell opens the device as descriptor 3 and then becomes sleep, which keeps it open but
  // never reads a request. "$0" is the folder, passed as an argument and so free of quoting
  // trouble.
  const mount = `exec 3<>/dev/fuse; mount -i -t fuse -o ${options} none "$0" && echo mounted && exec sleep 600`;
  const program = spawn('sh', ['-c', mount, folder], { stdio: ['ignore', 'pipe', 'inherit'] });
  // The first output comes only after the mount has succeeded.
  await once(program.stdout, 'data');
  return async () => {
    // The test calls this itself and the clean-up calls it again, so the second call must do
    // nothing.
    if (program.exitCode !== null || program.signalCode !== null) return;
    program.kill();
    await once(program, 'exit');
    await once(spawn('umount', ['-l', folder]), 'exit');
  };
}

test.runIf(canMount())(
  'a chat whose drive hangs shows its history, keeps a refused message and goes on when the drive is back',
  { timeout: 300_000 },
  async () => {
    const tomas = await Desktop.signedIn('tomas');
    onTestFinished(() => tomas.dispose());
    const { page } = tomas;
    const chat = new ChatScreen(page);
    const drive = path.join(tomas.homeFolder, 'NAS');
    mkdirSync(path.join(drive, 'Roastery'), { recursive: true });
    writeFileSync(path.join(drive, 'Roastery/plan.txt'), 'Week 42');
    await chat.openNew();
    await tomas.chooseInDialog(path.join(drive, 'Roastery'));
    await page.click('button', 'Work in a folder');
    await chat.ask('read plan.txt');

    await tomas.quit();
    const bringBack = await silence(drive);
    onTestFinished(bringBack);
    await tomas.start();
    await page.click('button', /^Chats/);
    await page.click('button', /^Read plan\.txt/);
    const text = () => page.evaluate(`document.querySelector('main').innerText`);
    await expect.poll(text, SOON).toContain('Week 42');
    await chat.say('help');
    await expect.poll(text, SOON).toContain('“Roastery” can’t be reached.');
    expect(await chat.draft()).toBe('help');

    await page.click('button', 'Actions for Roastery');
    await page.click('menuitem', 'New chat here');
    await chat.say('help');
    await expect.poll(text, SOON).toContain('“Roastery” can’t be reached.');
    await chat.openNew();
    await page.click('combobox', 'Folder');
    await page.click('option', 'Private folder');
    expect(await chat.ask('')).toContain('practice model');

    await bringBack();
    await page.click('button', /^Read plan\.txt/);
    await page.click('textbox', 'Message');
    // Nothing is typed here: Enter sends the "help" that was refused and kept as this chat's
    // draft.
    await page.press('Enter');
    await expect.poll(text, SOON).toContain('practice model');
  },
);
