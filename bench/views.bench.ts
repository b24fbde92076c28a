// What it costs to draw a page as pictures over the window, against the same page in a window of its own, and to come back
// to it.
import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { setTimeout as wait } from 'node:timers/promises';
import { createLocalPreviewBundle } from '../main/browser/snapshots/bundle.ts';
import { transformDocument } from '../main/browser/snapshots/transform.ts';
import { openTestView } from '../platform/testing/window.ts';
import type { ViewPage } from '../platform/windows/page.ts';
import type { Prepared, Row } from '../tooling/bench/row.ts';
import { processorMs } from '../roads/testing/process-tree.ts';

const LINES = Array.from(
  { length: 3_000 },
  (_, line) => `<p>Lot ${line}: 69 kg, washed, dried on raised beds`,
);
const PAGE = `<input autofocus>${LINES.join('')}`;
const BOUNDS = { x: 0, y: 0, width: 1000, height: 700 };
/** The prototype's worst figures at each scale; "processor" is ms for a frame, of the view and of a plain window. */
const PROTOTYPE = [
  { scale: 1, keyToPictureMs: 69, framesASecond: 38, processor: [95, 5] },
  { scale: 2, keyToPictureMs: 106, framesASecond: 12, processor: [180, 10] },
] as const;
/** A view may be a quarter worse than the prototype. */
const NEAR = 1.25;
const FRAME_MS = 1000 / 60;
/** Scrolls at every frame, and returns how many there were. */
const scrollFor = (milliseconds: number) => `(async () => {
  let frames = 0;
  for (const end = performance.now() + ${milliseconds}; performance.now() < end; frames++) {
    await new Promise(requestAnimationFrame);
    scrollBy(0, 9);
  }
  return frames;
})()`;

async function openBoth(scale: number) {
  const layer = openTestView({ '/': '', '/plain': PAGE });
  const [host, plain] = [layer.open(), layer.open()];
  for (const [{ window, driver }, place] of [
    [host, ''],
    [plain, 'plain'],
  ] as const) {
    await window.page.load(`ostrel-app://renderer/${place}`);
    window.show();
    const { width, height } = BOUNDS;
    await driver.send('Emulation.setDeviceMetricsOverride', {
      width,
      height,
      deviceScaleFactor: scale,
      mobile: false,
    });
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
    while (performance.now() - drawn.at < 600 * scale) await wait(50);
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

/** Scrolls the plain window or the view, and returns `cost` for each frame that the member got to see. */
async function scrolling(scale: number, brief: boolean, cost: () => number): Promise<Prepared> {
  const { plain, view, drawn, rest, end } = await openBoth(scale);
  const script = scrollFor(brief ? 300 : 1_000);
  const perFrame = async (scroll: () => Promise<number>) => {
    await rest();
    const before = cost();
    const frames = await scroll();
    return (cost() - before) / Math.max(1, frames);
  };
  return {
    plain: () => perFrame(async () => Number(await plain.driver.evaluate(script))),
    ours: () =>
      perFrame(async () => {
        const before = drawn.count;
        await view.evaluate(script);
        return drawn.count - before;
      }),
    end,
  };
}

const mark = (ratio: number) => Number((ratio * NEAR).toFixed(1));

/** A page of 5 MB in a folder, and the snapshot that a preview shows of it. */
async function openLargePage() {
  const folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'ostrel-bench-')));
  const page = path.join(folder, 'page.html');
  const bytes = Buffer.from(PAGE.repeat(Math.ceil((5 * 1024 * 1024) / PAGE.length)));
  writeFileSync(page, bytes);
  const document = await createLocalPreviewBundle(
    { path: page, root: folder },
    { snapshotDirectory: folder },
  );
  return { bytes, document, end: async () => rmSync(folder, { recursive: true }) };
}

const returning: Row = {
  name: 'returning to an unchanged page of 5 MB, against parsing it',
  limit: 0.1,
  async prepare() {
    const { bytes, document, end } = await openLargePage();
    return {
      plain: () => transformDocument(bytes, 'text/html', (reference) => reference, false),
      ours: () => document.isCurrent(),
      end,
    };
  },
};

const drawing = PROTOTYPE.flatMap(({ scale, keyToPictureMs, framesASecond, processor }): Row[] => [
  {
    name: `a view at scale ${scale}: from a key to its picture, against one frame at 60 Hz`,
    unit: 'ms waited',
    // A window without a screen has no moment at which a key shows, so the baseline is fixed.
    limit: mark(keyToPictureMs / FRAME_MS),
    async prepare() {
      const { host, drawn, rest, end } = await openBoth(scale);
      return {
        plain: () => FRAME_MS,
        ours: () => rest().then(() => timed(() => Promise.all([drawn.next.promise, host.driver.press('a')]))),
        end,
      };
    },
  },
  {
    name: `a view at scale ${scale}: time between two pictures while scrolling, against a plain window`,
    unit: 'ms waited',
    limit: mark(60 / framesASecond),
    prepare: (brief) => scrolling(scale, brief, () => performance.now()),
  },
  {
    name: `a view at scale ${scale}: processor time for each of those pictures, against a plain window`,
    unit: 'ms used',
    limit: mark(processor[0] / processor[1]),
    prepare: (brief) => scrolling(scale, brief, () => processorMs(process.pid)),
  },
]);

export const rows: readonly Row[] = [returning, ...drawing];
