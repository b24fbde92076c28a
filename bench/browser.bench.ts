// What the driver adds to the browser's own work, and what it costs to draw a page over the window.
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { testDriver } from '../main/browser/testing/driver.ts';
import { LoopbackServer, type LoopbackExchange } from '../main/support/loopback-server.ts';
import { openTestView } from '../platform/testing/window.ts';
import type { Row } from '../tooling/bench/row.ts';

/**
 * The 200 links give the accessibility tree a real size. The list items need no closing tag, as
 * the HTML parser ends each one at the next.
 */
const LINES = Array.from(
  { length: 200 },
  (_, line) => `<li><a href="/${line}">Lot ${line}</a> 69 kg, washed`,
);
const PAGE = `<button onclick="this.dataset.clicks++">Add</button><ul>${LINES.join('')}</ul>`;

/** One tab with the driver on it, and a protocol session on the same page for the bare calls. */
async function openTab() {
  const handle = ({ response }: LoopbackExchange) =>
    void response.writeHead(200, { 'content-type': 'text/html' }).end(PAGE);
  // The tab asks for shop.test, which is not the server's own address, so requests with a foreign
  // host name get the same page instead of a refusal.
  const site = await LoopbackServer.start({ handle, refuseHost: handle });
  const layer = openTestView({});
  // The real path is taken because the temporary folder can lie behind a symbolic link, as it does
  // on macOS.
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'ostrel-bench-')));
  const scope = { accountId: 'mara', organizationId: 'northfold' };
  const browser = testDriver({
    partitions: layer.view.ports.partitions,
    folder,
    scope,
    resources: undefined as never,
    sitePort: site.port,
  });
  const tabId = await browser.open('http://shop.test/');
  // The driver goes first, while its view and site still exist. The folder is removed last, when
  // nothing uses it any more.
  const end = async () => {
    await browser.driver.destroy();
    await Promise.all([layer.close(), site.close()]);
    rmSync(folder, { recursive: true, force: true });
  };
  return { browser, tabId, bare: await browser.views[0]!.attachDebugger(), end };
}

export const rows: readonly Row[] = [
  {
    name: "a tab's snapshot, against reading its accessibility tree",
    limit: 2,
    async prepare() {
      const { browser, tabId, bare, end } = await openTab();
      return {
        plain: () => bare.send('Accessibility.getFullAXTree'),
        ours: () => browser.snapshot(tabId),
        end,
      };
    },
  },
  {
    name: 'a click in a tab, against finding the node and pressing the mouse on it',
    limit: 2,
    async prepare() {
      const { browser, tabId, bare, end } = await openTab();
      // The control and the node id are looked up once and serve every click. That works because a
      // click only changes a data attribute of the button and never replaces it or leaves the
      // page.
      const button = await browser.control(tabId, 'Add');
      const { nodes } = await bare.send('Accessibility.getFullAXTree');
      // The page has a single button, so the first node with that role is the one `ours` clicks.
      const backendNodeId = nodes.find(({ role }) => role?.value === 'button')!.backendDOMNodeId!;
      // Aims 5 pixels inside the top left corner: a button at 8, 8 is pressed at 13, 13.
      const functionDeclaration =
        'function () { const { x, y } = this.getBoundingClientRect(); return { x: x + 5, y: y + 5 }; }';
      return {
        async plain() {
          // The object is resolved for every click and released below, so that handles do not pile
          // up in the page over the rounds.
          const objectId = (await bare.send('DOM.resolveNode', { backendNodeId })).object.objectId!;
          const place = { objectId, functionDeclaration, returnByValue: true };
          const { x, y } = (await bare.send('Runtime.callFunctionOn', place)).result.value;
          const press = { x, y, button: 'left', clickCount: 1 } as const;
          // The calls are sent in this order without waiting for one another, so the bare way pays
          // for about one round trip here instead of four.
          await Promise.all([
            bare.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y }),
            bare.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...press }),
            bare.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press }),
            bare.send('Runtime.releaseObject', { objectId }),
          ]);
        },
        ours: () => browser.run({ kind: 'click', ...button }),
        end,
      };
    },
  },
];
