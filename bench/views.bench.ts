// What it costs to draw a page as pictures over the window, against the same page in a window of its own.
import { setTimeout as wait } from 'node:timers/promises';
import { openTestView } from '../platform/testing/window.ts';
import type { ViewPage } from '../platform/windows/page.ts';
import type { Row } from '../tooling/bench/row.ts';

const LINES = Array.from(
  { length: 3_000 },
  (_, line) => `<p>Lot ${line}: 69 kg, washed, dried on raised beds`,
);
const PAGE = `<input autofocus>${LINES.join('')}`;
const BOUNDS = { x: 0, y: 0, width: 1000, height: 700 };
const NEXT_FRAME = 'new Promise((shown) => requestAnimationFrame(() => setTimeout(shown)))';
/** Scrolls at every frame, and returns how many there were. */
const scrollFor = (milliseconds: number) => `(async () => {
  let frames = 0;
  for (const end = performance.now() + ${milliseconds}; performance.now() < end; frames++) {
    await new Promise(requestAnimationFrame);
    scrollBy(0, 9);
  }
  return frames;
})()`;

async function openBoth() {
  const layer = openTestView({ '/': '', '/plain': PAGE });
  const [host, plain] = [layer.open(), layer.open()];
  for (const [{ window, driver }, place] of [
    [host, ''],
    [plain, 'plain'],
  ] as const) {
    await window.page.load(`ostrel-app://renderer/${place}`);
    window.show();
    await driver.setSize(BOUNDS.width, BOUNDS.height);
  }
  const view = layer.view.ports.partitions
    .open({
      allowRequest: () => true,
      answer: async () => new Response(PAGE, { headers: { 'content-type': 'text/html' } }),
    })
    .createView();
  await view.load('ostrel-preview://page/');
  const drawn = { count: 0, at: performance.now(), next: Promise.withResolvers<void>() };
  (host.window.page as ViewPage).onSurfaceMessage(([, { kind }]) => {
    if (kind !== 'drawn') return;
    drawn.next.resolve();
    Object.assign(drawn, { count: drawn.count + 1, at: performance.now(), next: Promise.withResolvers() });
  });
  const rest = async () => {
    while (performance.now() - drawn.at < 600) await wait(50);
  };
  view.show(host.window, BOUNDS);
  view.focus();
  await drawn.next.promise;
  return { host, plain, view, drawn, rest, end: () => layer.close() };
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const startedAt = performance.now();
  await work();
  return performance.now() - startedAt;
}

export const rows: readonly Row[] = [
  {
    name: 'from a key to its picture in a view, against the next frame of a plain window',
    unit: 'ms waited',
    async prepare() {
      const { host, plain, drawn, rest, end } = await openBoth();
      return {
        plain: () => timed(() => plain.driver.press('a').then(() => plain.driver.evaluate(NEXT_FRAME))),
        ours: () => rest().then(() => timed(() => Promise.all([drawn.next.promise, host.driver.press('a')]))),
        end,
      };
    },
  },
  {
    name: 'the time between two pictures of a scrolling view, against a plain window',
    unit: 'ms waited',
    async prepare(brief) {
      const { plain, view, drawn, rest, end } = await openBoth();
      const duration = brief ? 300 : 1_000;
      return {
        plain: async () =>
          duration / Number(await rest().then(() => plain.driver.evaluate(scrollFor(duration)))),
        async ours() {
          const before = drawn.count;
          await view.evaluate(scrollFor(duration));
          return duration / Math.max(1, drawn.count - before);
        },
        end,
      };
    },
  },
];
