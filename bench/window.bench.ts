// What the window waits for: a call to the main process and back, a page of a long list, and the code of a screen.
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { sessionFixture } from '../main/cloud/testing/session-fixture.ts';
import { openTestChannels } from '../main/ipc/testing/window.ts';
import { productApplication } from '../main/product/testing/application.ts';
import { TestLocalData } from '../main/product/testing/local-data.ts';
import { bundlePageScript } from '../platform/page-scripts.ts';
import { openTestView } from '../platform/testing/window.ts';
import { Desktop } from '../roads/testing/desktop.ts';
import type { Prepared, Row } from '../tooling/bench/row.ts';
import { ROOT } from '../tooling/tool.ts';
import { copyOf, openCopy } from './support/local-copy.ts';
import { addPlainBridge } from './support/plain-bridge.ts';

const ADDRESS = 'ostrel-app://renderer/index.html';
/**
 * The first page of the list: no cursor yet, at most 50 records, and filters left open apart from
 * the status.
 */
const QUERY = {
  status: 'assigned',
  search: '',
  cursor: null,
  limit: 50,
  filters: { workflowSearch: '', priority: null, taskStatus: null, due: { kind: 'any' } },
};

/** A page with the given bridge and a plain one beside it. */
async function openPage(bridgeScript: string, answerPlainly: (text: string) => string) {
  const here = openTestView({ '/index.html': '' });
  const { window } = here.open(bridgeScript);
  // The handler is set before the load, so that the first picture cannot come before anyone
  // listens for it.
  window.onFirstPicture(() => window.show());
  await window.page.load(ADDRESS);
  // The page is loaded a second time once the plain bridge is added, so the timed calls run in a
  // document that started after both bridges were set up.
  addPlainBridge(window.page, answerPlainly);
  await window.page.load(ADDRESS);
  /** Several calls in a row, so that starting them counts for little. */
  const calls = (call: string, times: number) => () =>
    window.page.evaluate(`(async () => { for (let call = 0; call < ${times}; call += 1) await ${call}; })()`);
  return { here, window, calls };
}

async function prepareCall(): Promise<Prepared> {
  const { here, calls } = await openPage(
    "bridge.publish('api', { ask: (value) => bridge.ask('echo', value) });",
    (text) => text,
  );
  // Hands the value back unchanged, as the plain answer does, so the two ways differ in how a call
  // travels and not in its work.
  here.view.ports.channels.answer('echo', (_sender, value) => value);
  return {
    plain: calls("plainAsk('ready')", 100),
    ours: calls("api.ask('ready')", 100),
    end: () => here.close(),
  };
}

async function preparePage(brief: boolean): Promise<Prepared> {
  const access = openCopy(copyOf(brief ? 10_000 : 100_000));
  const session = sessionFixture({ minutesLeft: 60 });
  await session.controller.restore();
  const localData = new TestLocalData();
  localData.access = access;
  localData.publish('fresh');
  const product = productApplication(session, localData);

  // openPage needs the plain answer before the list has run once, so it gets a closure over these
  // two variables. The closure reads them at each call and so sees what is assigned further down.
  let text = '';
  let statement = () => {};
  const script = await bundlePageScript(path.join(ROOT, 'bridge/product-window.ts'));
  const { here, window, calls } = await openPage(script, () => {
    statement();
    return text;
  });
  const { channels } = here.view.ports;
  openTestChannels({ channels, getWindow: () => window, product });
  const list = `ostrelDesktop.product['tasks.list'](${JSON.stringify({ query: QUERY })})`;

  // The plain way runs the very statement that the list does, and sends the very text that it answers.
  const read = access.connection.all.bind(access.connection);
  // Keeps what the list passes to the connection during one real call. `read` was bound before, so
  // the wrapper still reaches the true method.
  const statements: Parameters<typeof read>[] = [];
  access.connection.all = (...call) => {
    statements.push(call);
    return read(...call);
  };
  text = String(await window.page.evaluate(`${list}.then(({ value }) => JSON.stringify(value))`));
  // Puts the true method back before anything is timed; otherwise each measured call would also
  // add to `statements`.
  access.connection.all = read;
  const [sql = '', parameters = {}] = statements.find(([one]) => one.includes('FROM cache_records')) ?? [];
  // The rows are thrown away: the plain answer pays for the statement but sends the text kept from
  // the first run.
  statement = () => void read(sql, parameters);
  return {
    plain: calls("plainAsk('tasks').then(JSON.parse)", 10),
    ours: calls(list, 10),
    // The window goes first, so that the page cannot ask a connection that is already closed.
    async end() {
      await here.close();
      access.connection.close();
    },
  };
}

/** Opens the screen with this place in the navigation, and returns the time from the click until its title shows. */
const open = (place: number) => `(async () => {
  const button = document.querySelectorAll('nav li button')[${place}];
  const name = button.querySelector('span').innerText;
  const startedAt = performance.now();
  button.click();
  do await new Promise(requestAnimationFrame);
  while (document.querySelector('main h1')?.innerText !== name);
  return performance.now() - startedAt;
})()`;
/**
 * Waiting for an idle moment lets work left over from the switch settle before the next click is
 * timed.
 */
const GO_HOME = `(async () => {
  document.querySelector('nav li button').click();
  await new Promise((resolve) => requestIdleCallback(resolve));
})()`;

/**
 * One run of `plain` measures both figures, since a screen opens for the first time only once
 * after a reload. `ours` just hands out the sum kept in `first`, so it must be called after
 * `plain`; before that it returns 0.
 */
async function prepareScreens(): Promise<Prepared> {
  const desktop = await Desktop.signedIn('mara');
  const { page } = desktop;
  let first = 0;
  return {
    async plain() {
      // A timer puts off the reload so that this evaluate can answer first. The flag belongs to
      // the old document and is gone with it.
      await page.evaluate('globalThis.isOldPage = true; setTimeout(() => location.reload())');
      // An evaluate that fails during the reload counts as the old page, so polling goes on until
      // a new document answers without the flag.
      while (await page.evaluate('globalThis.isOldPage').catch(() => true)) await wait(50);
      await page.find('textbox', 'Message');
      const screens = (await page.evaluate("document.querySelectorAll('nav li').length")) as number;
      first = 0;
      let second = 0;
      // Skips place 0, to which GO_HOME returns after each opening. With six entries, places 1 to
      // 5 are each opened twice in a row.
      for (let place = 1; place < screens; place += 1) {
        first += (await page.evaluate(open(place))) as number;
        await page.evaluate(GO_HOME);
        second += (await page.evaluate(open(place))) as number;
        await page.evaluate(GO_HOME);
      }
      return second;
    },
    ours: () => first,
    end: () => desktop.dispose(),
  };
}

export const rows: readonly Row[] = [
  {
    name: 'a call from the page, against the same way without checks and encoding',
    limit: 1.5,
    prepare: prepareCall,
  },
  {
    name: '50 of 100,000 tasks in the window, against the statement and its text',
    limit: 2,
    prepare: preparePage,
  },
  {
    name: 'the first opening of all screens until their titles show, against the second',
    limit: 2,
    unit: 'ms waited',
    prepare: prepareScreens,
  },
];
