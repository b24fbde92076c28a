// What a frame costs the page while a board is scrolled: the number of its cards must not show.
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { Desktop } from '../roads/testing/desktop.ts';
import { Clock } from '../standins/backend/clock.ts';
import { startBackend } from '../standins/backend/main.ts';
import { addBoardItem, addBoardTemplate } from '../standins/backend/seed/board.ts';
import { SUPPLIER_BOARD } from '../standins/backend/seed/supplier-board.ts';
import { Database } from '../standins/backend/store/database.ts';
import { RowStore } from '../standins/backend/store/rows.ts';
import type { Prepared, Row } from '../tooling/bench/row.ts';

const FRAMES = 60;
const PIXELS_PER_FRAME = 60;
const MAX_LOADING_MS = 600_000;
/**
 * Source text for the page, not an element. It matches the first stage's column, which is where
 * `seedBoard` puts the cards.
 */
const COLUMN = "document.querySelector('[data-stage] > div')";

/** Gives Mara's private project a board with all its cards in the first stage, the hardest case for a column. */
async function seedBoard(dataFolder: string, cards: number): Promise<void> {
  const backend = await startBackend({ dataFolder });
  // The backend runs once so that the data folder holds its members and projects. It is closed
  // before the same database file is opened directly below.
  await backend.close();
  const { id: ownerId, organizationId } = backend.members.find(({ email }) => email.startsWith('mara@'))!;
  const database = new Database(path.join(dataFolder, 'backend.sqlite'));
  const store = new RowStore(database, new Clock());
  // All cards are written in one transaction, so 5,000 of them do not need a commit each.
  database.transaction(() => {
    const [project] = store.list('projects', { kind: 'private', created_by: ownerId });
    const place = {
      organizationId,
      projectId: project!.id,
      ownerId,
      memberIds: [ownerId],
      dueOn: '2030-01-01',
    };
    const template = addBoardTemplate(store, place, SUPPLIER_BOARD);
    for (let number = 1; number <= cards; number += 1) {
      const supplier = { name: `Supplier ${number}`, values: ['Peru', 40], owners: [ownerId] };
      addBoardItem(store, template, place, { ...supplier, stage: 0, status: 'not_started' });
    }
  });
  database.close();
}

/** The page holds every card, as after the member scrolled to the end. */
async function openBoard(cards: number) {
  const dataFolder = await mkdtemp(path.join(tmpdir(), 'ostrel-board-'));
  await seedBoard(dataFolder, cards);
  const desktop = await Desktop.create(undefined, { dataFolder });
  const { page } = desktop;
  const end = async () => {
    await desktop.dispose();
    await rm(dataFolder, { recursive: true });
  };
  // One deadline for all the waits below together, not for each of them. It starts once the
  // desktop has been created.
  const deadline = performance.now() + MAX_LOADING_MS;
  const until = async (expression: string) => {
    // Polls every 100 ms until the expression is truthy in the page. The outline in the error
    // shows what the page held instead.
    while (!(await page.evaluate(expression))) {
      if (performance.now() > deadline) throw new Error(`The board did not load:\n${await page.outline()}`);
      await wait(100);
    }
  };
  try {
    await desktop.start();
    await desktop.signInWithPassword('mara');
    await page.click('button', /Northfold/);
    await page.click('button', 'Skip');
    await page.click('button', 'Projects');
    // The first copy of a large board takes longer than the driver waits.
    await until("document.querySelector('main')?.textContent.includes('Private')");
    await page.click('button', /^Private/);
    await page.click('button', 'Monitor');
    // The comma expression scrolls to the far end and then looks for the last card, so each poll
    // pushes the list further. For 50 cards it waits for place 49. A column that is not there yet
    // is skipped by `?.`.
    await until(
      `${COLUMN}?.scrollTo(0, 1e9), document.querySelector('[data-place="${cards - 1}"]') !== null`,
    );
    // With thread ticks the metrics count the time the page's thread was busy, not the time that
    // passed. This must be enabled before `threadMs` reads them.
    await page.send('Performance.enable', { timeDomain: 'threadTicks' });
  } catch (error) {
    // The caller gets no `end` when opening fails, so the desktop and its folder are removed here.
    await end();
    throw error;
  }
  const threadMs = async () => {
    const { metrics } = await page.send('Performance.getMetrics');
    // The metric is in seconds. A missing one gives NaN, which cannot pass for a very cheap frame
    // as 0 would.
    return 1000 * (metrics.find(({ name }) => name === 'ThreadTime')?.value ?? Number.NaN);
  };
  const frameMs = async () => {
    // Every run starts from the bottom, and the pause keeps the work of this jump out of the first
    // reading.
    await page.evaluate(`${COLUMN}.scrollTo(0, 1e9)`);
    await wait(300);
    const before = await threadMs();
    // Moves up 60 times by 60 pixels, 3,600 in all. Waiting for an animation frame after each step
    // keeps the browser from merging several steps into one frame.
    await page.evaluate(`(async () => {
      for (let frame = 0; frame < ${FRAMES}; frame += 1) {
        ${COLUMN}.scrollTop -= ${PIXELS_PER_FRAME};
        await new Promise(requestAnimationFrame);
      }
    })()`);
    return ((await threadMs()) - before) / FRAMES;
  };
  return { frameMs, end };
}

async function prepareScrolling(brief: boolean): Promise<Prepared> {
  const small = await openBoard(50);
  // If the large board fails to open, the small one is already running and nobody else holds its
  // `end`, so it is closed before the error goes on.
  const large = await openBoard(brief ? 300 : 5_000).catch(async (error: unknown) => {
    await small.end();
    throw error;
  });
  return {
    plain: small.frameMs,
    ours: large.frameMs,
    async end() {
      await Promise.all([small.end(), large.end()]);
    },
  };
}

export const rows: readonly Row[] = [
  {
    name: 'a frame while scrolling a board of 5,000 cards, against one of 50',
    limit: 1.5,
    unit: 'ms held',
    prepare: prepareScrolling,
  },
];
