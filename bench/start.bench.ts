/*
 * Compares starting the packed runtime until its window is ready with starting the browser alone
 * until it has loaded the built page. The preparation builds the packed application once and
 * serves its renderer folder from a local HTTP server, which gives the plain side an address to
 * open. Each run gets a fresh profile or data folder below one temporary folder, so no run profits
 * from what an earlier one stored. The end closes the server and removes that folder.
 */
import { spawn } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import type { Readable, Writable } from 'node:stream';
import { removeSealedTree } from '../main/support/remove-tree.ts';
import { mustRunUnsandboxed } from '../platform/chromium/browser-process.ts';
import { findBrowser } from '../platform/chromium/find-browser.ts';
import { ProtocolPipe } from '../platform/chromium/protocol.ts';
import { buildPacked, PACKED_APPLICATION } from '../tooling/build.ts';
import type { Row } from '../tooling/bench/row.ts';
import { startPacked } from '../tooling/packed-run.ts';

const TYPES: Readonly<Record<string, string>> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
};

/** Starts the browser as it is and opens the page in it, until the document has loaded. */
async function openAlone(address: string, profile: string): Promise<void> {
  const args = ['--remote-debugging-pipe', '--no-startup-window', '--no-first-run', '--password-store=basic'];
  // Without an X11 or Wayland display no window can open, so the browser then runs headless.
  if (!process.env['DISPLAY'] && !process.env['WAYLAND_DISPLAY']) args.push('--headless=new');
  if (mustRunUnsandboxed()) args.push('--no-sandbox', '--test-type');
  const browser = spawn(findBrowser() ?? 'chromium', [...args, `--user-data-dir=${profile}`], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  });
  // The browser reads commands from descriptor 3 and writes its answers to 4, so this side reads
  // from 4 and writes to 3.
  const pipe = new ProtocolPipe(browser.stdio[4] as Readable, browser.stdio[3] as Writable, () => {});
  try {
    const { targetId } = await pipe.browser.send('Target.createTarget', {
      url: 'about:blank',
      newWindow: true,
    });
    const { sessionId } = await pipe.browser.send('Target.attachToTarget', { targetId, flatten: true });
    const page = pipe.session(sessionId);
    await page.send('Page.enable');
    // The listener is in place before the navigation is sent; an event that fired earlier would be
    // missed and the wait would not end.
    const loaded = new Promise<void>((resolve) => page.on('Page.loadEventFired', () => resolve()));
    await page.send('Page.navigate', { url: address });
    await loaded;
  } finally {
    browser.kill('SIGKILL');
    // Reached after a failed step too, so an error above still kills the browser and waits for the
    // pipe.
    await pipe.closed;
  }
}

export const rows: readonly Row[] = [
  {
    name: 'packed runtime to a usable window, against the browser alone',
    limit: 1.25,
    async prepare() {
      await buildPacked();
      const root = path.join(PACKED_APPLICATION, 'out/renderer');
      const server = createServer(({ url = '/' }, response) => {
        const file = path.join(root, url === '/' ? 'index.html' : path.normalize(url));
        response.setHeader('content-type', TYPES[path.extname(file)] ?? 'application/octet-stream');
        response.statusCode = existsSync(file) ? 200 : 404;
        response.end(existsSync(file) ? readFileSync(file) : undefined);
      });
      // Port 0 lets the system choose a free port, so the address can be read only once the server
      // listens.
      await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
      const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
      const folder = mkdtempSync(path.join(tmpdir(), 'ostrel-bench-'));
      // Both sides count with the same number: a plain run takes profile-1 and a following packed
      // run data-2.
      let runs = 0;
      return {
        plain: () => openAlone(address, path.join(folder, `profile-${++runs}`)),
        async ours() {
          const run = startPacked({ dataFolder: path.join(folder, `data-${++runs}`) });
          const usable = await run.says('OSTREL_PACKAGED_STARTUP_STAGE product-window-ready');
          // Comes before the check, so that a start which never became usable is stopped as well.
          run.child.kill('SIGKILL');
          if (!usable) throw new Error('The packed runtime did not open its window.');
        },
        async end() {
          server.close();
          await removeSealedTree(folder);
        },
      };
    },
  },
];
