// The real dialogs, answered by keyboard on a screen that nobody sees.
import { execFile } from 'node:child_process';
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { afterAll, describe, expect, test, vi } from 'vitest';
import type { AppWindow } from '../ports.ts';
import { startDisplay } from '../testing/display.ts';
import { DevelopmentPort } from './development-port.ts';
import { createFileDialogs } from './file-dialogs.ts';

/**
 * The temporary folder may be reached through a symbolic link, while the tests compare chosen
 * paths letter by letter.
 */
const folder = await realpath(await mkdtemp(path.join(tmpdir(), 'ostrel-dialogs-')));
const display = await startDisplay();
const development = new DevelopmentPort(true);
const dialogs = createFileDialogs({ startFolder: folder, development });
/**
 * The dialogs take an owner but do not use it, so an empty object will do.
 */
const owner = {} as AppWindow;
const { signal } = new AbortController();
// The chooser remembers folders and settings in the home folder.
vi.stubEnv('HOME', folder);

afterAll(async () => {
  display?.stop();
  await rm(folder, { recursive: true, force: true });
});

const xdotool = async (...words: string[]) => (await promisify(execFile)('xdotool', words)).stdout.trim();
/**
 * The search fails when no window matches; an empty string then means that the dialog is not on
 * the screen.
 */
const windowOf = (title: string) => xdotool('search', '--onlyvisible', '--name', title).catch(() => '');

async function shown(title: string): Promise<void> {
  await expect.poll(() => windowOf(title), { timeout: 30_000 }).not.toBe('');
  // Keys go to the active window, so a dialog must be active before one is pressed.
  await xdotool('windowactivate', '--sync', await windowOf(title));
}

/** The chooser ignores its button until it has read the folder, so the key is pressed until the dialog is gone. */
async function confirm(title: string, key = 'Return'): Promise<void> {
  const press = () => xdotool('key', key).then(() => windowOf(title));
  await expect.poll(press, { timeout: 30_000, interval: 500 }).toBe('');
}

describe.skipIf(display === null)('on a screen', () => {
  // Set while the tests are collected, so it also holds for the tests below this block.
  vi.stubEnv('DISPLAY', display?.name);

  test('a file is chosen, whatever its name', async () => {
    // The name contains "|", which zenity puts between paths by default, and a space. Neither may
    // split it.
    const file = path.join(folder, 'files', 'a|b c.txt');
    await mkdir(path.dirname(file));
    await writeFile(file, '');
    const filters = [{ name: 'All files', extensions: ['*'] }];
    const properties = ['openFile', 'multiSelections'] as const;
    // Not awaited yet: the promise settles only once the dialog has been answered below.
    const choice = dialogs.open(owner, { title: 'Attach', defaultPath: file, filters, properties }, signal);
    await shown('Attach');
    await confirm('Attach');
    expect(await choice).toEqual({ canceled: false, filePaths: [file] });
  });

  test('a folder is chosen', async () => {
    const empty = path.join(folder, 'empty');
    await mkdir(empty);
    const choice = dialogs.open(
      owner,
      { title: 'Work', defaultPath: `${empty}/`, properties: ['openDirectory'] },
      signal,
    );
    await shown('Work');
    await confirm('Work', 'alt+o');
    expect(await choice).toEqual({ canceled: false, filePaths: [empty] });
  });

  test('a name is suggested in the start folder', async () => {
    const properties = ['showOverwriteConfirmation'] as const;
    // A relative name is joined to the start folder and passed within the filename argument, so
    // the leading dashes cannot be read as an option.
    const choice = dialogs.save(owner, { title: 'Export', defaultPath: '--help.md', properties }, signal);
    await shown('Export');
    await confirm('Export');
    expect(await choice).toEqual({ canceled: false, filePath: path.join(folder, '--help.md') });
  });

  test('a dialog ends when the member cancels, when its caller gives up and when a test answers', async () => {
    const ask = (until = signal) =>
      dialogs.open(owner, { title: 'Folder', properties: ['openDirectory'] }, until);
    const canceled = ask();
    await shown('Folder');
    await confirm('Folder', 'Escape');
    expect(await canceled).toEqual({ canceled: true, filePaths: [] });

    // Giving up must reject with the caller's own reason, not resolve as a cancellation, and must
    // take the window away.
    const caller = new AbortController();
    const abandoned = ask(caller.signal);
    await shown('Folder');
    caller.abort(new Error('Gave up'));
    await expect(abandoned).rejects.toThrow('Gave up');
    await expect.poll(() => windowOf('Folder')).toBe('');

    const answered = ask();
    await shown('Folder');
    // The command wins the race against the dialog on screen, whose process is then aborted. The
    // window may vanish a little after the answer.
    development.run({ command: 'choose-files', paths: [folder] });
    expect(await answered).toEqual({ canceled: false, filePaths: [folder] });
    await expect.poll(() => windowOf('Folder'), { timeout: 30_000 }).toBe('');
  });
});

// No dialog appears here: an answer given beforehand is queued and taken before zenity would
// start. "v1.2" gains ".md", "a.MD" already has it in another case, and "taken" stays bare because
// "taken.md" exists.
test('a bare name gets its extension, unless that would replace a file unasked', async () => {
  await writeFile(path.join(folder, 'taken.md'), '');
  const save = async (name: string) => {
    development.run({ command: 'choose-files', paths: [path.join(folder, name)] });
    const filters = [{ name: 'Markdown', extensions: ['md'] }];
    return path.basename((await dialogs.save(owner, { filters, properties: [] }, signal)).filePath);
  };
  expect([await save('v1.2'), await save('a.MD'), await save('taken')]).toEqual(['v1.2.md', 'a.MD', 'taken']);
});

test('all of many chosen files arrive', async () => {
  const program = path.join(folder, 'zenity');
  // Prints 1000 paths of over 200 characters each, together more than 200,000 bytes. The sed part
  // adds a line with two slashes after every path but the last, which yields the separator that
  // the dialogs split at.
  const script = `seq -f '/${'long'.repeat(50)}/%.0f.jpg' 1000 | sed '$!s:$:\\n//:'`;
  await writeFile(program, `#!/bin/sh\n${script}\n`, { mode: 0o700 });
  // The folder comes first, so the script is found before an installed zenity.
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`);
  vi.stubEnv('HOME', path.join(folder, 'home'));
  const { filePaths } = await dialogs.open(owner, { properties: ['openFile', 'multiSelections'] }, signal);
  // Removed so that the next test does not run the script.
  await rm(program);
  expect(filePaths).toHaveLength(1_000);
  // The last path shows that the output was not cut off at its end.
  expect(filePaths.at(-1)).toMatch(/\/1000\.jpg$/);
});

test('a dialog that cannot show is a failure, not a cancellation', async () => {
  // No such display exists. Zenity then ends with the code of a cancellation, and only its error
  // output tells the two apart.
  vi.stubEnv('DISPLAY', ':9999');
  await expect(dialogs.open(owner, { properties: ['openFile'] }, signal)).rejects.toThrow();
});
