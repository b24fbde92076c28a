/*
 * Carries out what the program asks of the desktop: opening addresses and files, showing a file in
 * its folder, moving it to the trash and copying text. Most of it runs Linux desktop tools through
 * `run`, which turns their failures into short messages. Copying goes through an open window's
 * page instead, since `copyByWindow` sends `copyInPage` there as source text. Two development
 * commands expose the last copied text and the page opened outside.
 */
import { execFile } from 'node:child_process';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { moveToTrash } from '../../main/support/trash.ts';
import { messageOf } from '../../main/contracts/values/errors.ts';
import type { ActionsPort, AppWindow, NoticesPort } from '../ports.ts';
import type { DevelopmentPort } from './development-port.ts';
import type { Links } from './links.ts';
import type { OutsideBrowser } from './outside-browser.ts';

interface ActionsOptions {
  readonly browser: OutsideBrowser;
  readonly links: Links;
  readonly notices: NoticesPort;
  readonly windows: () => readonly AppWindow[];
  readonly development: DevelopmentPort;
  /** Null on a system whose Trash this layer does not know. */
  readonly trashFolder: string | null;
}

const FOCUS_PATIENCE_MS = 2_000;
const WEB_ADDRESS = /^https?:\/\//i;
const SETTINGS_ADDRESS = /^(x-apple\.systempreferences|ms-settings):/i;
/** Asks the desktop's file manager to open an entry's folder with the entry selected. */
const SHOW_ITEMS = [
  '--session',
  '--print-reply',
  '--dest=org.freedesktop.FileManager1',
  '/org/freedesktop/FileManager1',
  'org.freedesktop.FileManager1.ShowItems',
];

export function createActions(options: ActionsOptions): ActionsPort {
  const { browser, links, notices, windows, development } = options;
  // Null until the first copy succeeds; a failed copy leaves the former text.
  let copied: string | null = null;
  development.add('clipboard', () => copied);
  development.add('outside-page', ({ method, parameters }) => {
    // Looked up at each command, because the last page changes as addresses are opened.
    const page = browser.lastPage;
    if (page === null) throw new Error('No page is open outside.');
    return page.send(method as 'Runtime.evaluate', parameters as { expression: string });
  });

  return {
    async openAddress(address) {
      if (SETTINGS_ADDRESS.test(address)) {
        // Such an address is only shown in a notice, and nothing is opened.
        notices.show({ title: 'System settings', body: address });
        return;
      }
      if (!WEB_ADDRESS.test(address)) throw new Error('Nothing on this computer opens such an address.');
      if (await systemDelivers(links.schemes)) await run('xdg-open', address);
      else await browser.open(address);
    },

    async openFile(file) {
      try {
        // The outcome is the returned text: empty for success, the message for a failure. It does
        // not reject.
        await run('xdg-open', file);
        return '';
      } catch (error) {
        return messageOf(error);
      }
    },

    async revealFile(file) {
      // The bus splits its lists at commas.
      const address = pathToFileURL(file).href.replaceAll(',', '%2C');
      // Without a file manager that answers on the bus, the folder is opened and the file is not
      // selected.
      await run('dbus-send', ...SHOW_ITEMS, `array:string:${address}`, 'string:').catch(() =>
        run('xdg-open', path.dirname(file)),
      );
    },

    trashFile: (file) => moveToTrash(file, options.trashFolder),

    async copyText(text) {
      await copyByWindow(windows(), text);
      copied = text;
    },
  };
}

/** A page reaches the clipboard only while its window has the focus, which a closed question has just given back. */
async function copyByWindow(windows: readonly AppWindow[], text: string): Promise<void> {
  const open = windows.filter((window) => window.visible && !window.destroyed);
  // The function travels as source, so `copyInPage` may use nothing from this module. The text
  // goes in as a JSON literal, which keeps its quotes and line breaks intact.
  const script = `(${copyInPage.toString()})(${JSON.stringify(text)})`;
  const deadline = performance.now() + FOCUS_PATIENCE_MS;
  do {
    for (const { page } of open) {
      // An evaluation that fails counts as a refusal, and the next window is tried.
      if ((await page.evaluate(script, { userGesture: true }).catch(() => false)) === true) return;
    }
    // Focus arrives with a delay, so the first window is asked for it and all are tried again
    // after 50 ms, for about two seconds. With no open window the loop ends after one round.
    open[0]?.focus();
    await wait(50);
  } while (open.length > 0 && performance.now() < deadline);
  throw new Error('The clipboard did not take the text: it needs an open window.');
}

/** Runs in the page: the browser owns the clipboard, and no system tool for it is sure to be there. */
function copyInPage(text: string): boolean {
  const page = globalThis as unknown as {
    addEventListener(name: string, listener: (event: CopyEvent) => void, capture: boolean): void;
    removeEventListener(name: string, listener: (event: CopyEvent) => void, capture: boolean): void;
    document: { execCommand(name: string): boolean };
  };
  let taken = false;
  const put = (event: CopyEvent) => {
    // The data counts only if the default copy of the selection is prevented. Listening in the
    // capture phase and stopping the event keeps the page's later handlers from replacing it.
    event.clipboardData.setData('text/plain', text);
    event.preventDefault();
    event.stopImmediatePropagation();
    taken = true;
  };
  page.addEventListener('copy', put, true);
  const done = page.document.execCommand('copy');
  page.removeEventListener('copy', put, true);
  // Both are needed: the command must report success, and the listener must really have run.
  return done && taken;
}

interface CopyEvent {
  readonly clipboardData: { setData(type: string, text: string): void };
  preventDefault(): void;
  stopImmediatePropagation(): void;
}

/** True when the developer's own session hands the runtime's links to it. */
async function systemDelivers(schemes: ReadonlySet<string>): Promise<boolean> {
  for (const scheme of schemes) {
    const handler = await run('xdg-mime', 'query', 'default', `x-scheme-handler/${scheme}`).catch(() => '');
    // The tool prints nothing for a scheme without a handler. One scheme with a handler is enough.
    if (handler.trim() !== '') return true;
  }
  return false;
}

function run(program: string, ...args: string[]): Promise<string> {
  return new Promise((resolve, reject) => {
    // Arguments reach the program without a shell, so spaces and quotes in a path need no
    // escaping. A program that runs longer than 15 seconds is ended and counts as failed.
    execFile(program, args, { timeout: 15_000 }, (error, output) => {
      if (error === null) resolve(output);
      else if (error.code === 'ENOENT') reject(new Error(`${program} is not installed.`));
      else reject(new Error(`${program} could not open it.`));
    });
  });
}
