// What a long chat and a long answer cost the page, through the real engine: neither may show in its speed.
import { setTimeout as wait } from 'node:timers/promises';
import { ChatScreen } from '../roads/testing/chat.ts';
import { Desktop } from '../roads/testing/desktop.ts';
import type { Prepared, Row } from '../tooling/bench/row.ts';

/**
 * Together 2,000 characters, sent over at least 1.6 seconds. The interval is about one frame at 60
 * Hz, so chunks do not all fall into the same frame.
 */
const CHUNKS = 100;
const CHUNK_LENGTH = 20;
const CHUNK_INTERVAL_MS = 16;
/** Said by every answer, so that no chat comes near the size at which it is compacted. */
const USAGE = { input: 100, output: 20 };

/**
 * Heading, link, list, inline code and table are all in it, so that a long answer exercises more
 * of the rendering than plain paragraphs would.
 */
const SECTION = `## Offers

Sierra Verde is **cheapest** to our door, by [31 cents](https://example.com/rates) a kilo. Altura quotes less, but ships
in two legs, and its last lot came a week late.

- Freight is counted to the warehouse.
- Duty follows the \`2026\` table.

| Offer | Green price | To our door |
|---|---|---|
| Sierra Verde | 6.84 | 7.92 |
| Altura | 6.70 | 8.23 |

`;
/**
 * Rounds up to whole sections, so the text is usually longer than asked. Callers that need the
 * exact length take it from the result.
 */
const sections = (length: number) => SECTION.repeat(Math.ceil(length / SECTION.length));

/** Runs in the page, through the same calls as the composer. */
const CREATE_CHAT = `async (title, turns) => {
  const { harness, product, engine } = ostrelDesktop;
  const value = (answer) => {
    if (!answer.ok) throw new Error(answer.error.message);
    return answer.value;
  };
  const { organizationId } = value(await product['auth.loadState']({}));
  const { defaultModelId } = value(await product['chat.catalog']({})).value;
  const place = { organizationId, taskId: null, workspaceHandleId: null, parentSessionId: null };
  const { id: sessionId } = value(await harness['sessions.create']({ schemaVersion: 1, ...place, title }));
  value(await harness['sessions.rename']({ schemaVersion: 1, sessionId, title }));
  for (let turn = 1; turn <= turns; turn += 1) {
    const finished = Promise.withResolvers();
    const end = engine.onEvent((event) => event.kind === 'execution.finished' && finished.resolve());
    value(await harness['messages.send']({
      schemaVersion: 1, sessionId, text: 'Compare the offers, round ' + turn, selectedModelId: defaultModelId,
      selectedAgent: null, modelVariant: null,
      attachmentHandleIds: [], workspaceReferenceIds: [], skillSelections: [], connectorServerIds: [],
    }));
    await finished.promise;
    end();
  }
}`;

/** A member with the chats "Short", of 10 messages, and "Long". */
async function openWithChats(brief: boolean): Promise<Desktop> {
  const desktop = await Desktop.create();
  const { page, control } = desktop;
  try {
    await desktop.start();
    await desktop.signInWithPassword('mara');
    await desktop.chooseOrganization();
    await new ChatScreen(page).openNew();
    for (const [title, turns] of [
      ['Short', 5],
      ['Long', brief ? 30 : 1000],
    ] as const) {
      // Queues one answer for each turn before the page sends anything. A turn adds a question and
      // an answer, so 5 turns make 10 messages and 1,000 make 2,000.
      await control.answer({ steps: [SECTION], times: turns, usage: USAGE });
      // The script is started without being awaited, since a thousand turns take long, and leaves
      // its result in a global. That global is cleared for each chat, or the 'done' of "Short"
      // would end the wait for "Long" at once.
      await page.evaluate(`globalThis.outcome = null;
        void (${CREATE_CHAT})('${title}', ${turns}).then(() => (outcome = 'done'), (error) => (outcome = error.message))`);
      let outcome: unknown;
      while (!(outcome = await page.evaluate('outcome'))) await wait(200);
      if (outcome !== 'done') throw new Error(`The chat could not be filled: ${JSON.stringify(outcome)}`);
    }
    return desktop;
  } catch (error) {
    // The caller never receives the desktop when this fails, so it is disposed of here.
    await desktop.dispose();
    throw error;
  }
}

/**
 * Both ways share one desktop, its page and the `heard` counters, so their runs must follow one
 * another and never overlap.
 */
async function prepareChunks(brief: boolean): Promise<Prepared> {
  const desktop = await openWithChats(brief);
  const { page, control } = desktop;
  const chat = new ChatScreen(page);
  await page.send('Performance.enable', { timeDomain: 'threadTicks' });
  // This listener stays for the life of the page and counts every engine event that carries a
  // delta. Each run resets the counters itself.
  await page.evaluate(`globalThis.heard = { chunks: 0, length: 0 };
    ostrelDesktop.engine.onEvent(({ delta }) => delta && (heard.chunks += 1, heard.length += delta.length))`);
  const threadMs = async () => {
    const { metrics } = await page.send('Performance.getMetrics');
    // Seconds become milliseconds. A missing metric turns the result into NaN rather than into a
    // cost of nothing.
    return 1000 * (metrics.find(({ name }) => name === 'ThreadTime')?.value ?? Number.NaN);
  };
  /** Resolves in the page, so that no polling is counted. */
  const untilHeard = (length: number) =>
    page.evaluate(`new Promise((resolve) => {
      const check = () => heard.length >= ${length} && (end(), setTimeout(resolve, 50));
      const end = ostrelDesktop.engine.onEvent(check);
      check();
    })`);

  // One call is a whole turn: open the chat, load its history, stream up to the starting length,
  // then measure the chunks alone.
  const costPerChunk = (title: string, length: number) => async () => {
    await page.click('button', new RegExp(`^${title}`));
    await page.find('article', 'Ostrel');
    // The page holds every message of the chat, as after the member scrolled to its beginning.
    const older = `document.querySelector('[aria-label="Conversation"] > * > :first-child > button')`;
    // Clicks the button for older messages and then asks whether there still is one, until the
    // beginning of the chat is reached.
    while (await page.evaluate(`${older}?.click(), ${older} !== null`)) await wait(100);

    // Begins half the streamed text below the nominal length, so that the measured chunks lie
    // around it: for 2,000 from about 1,000 to 3,000, plus what `sections` rounds up.
    const start = sections(length - (CHUNKS * CHUNK_LENGTH) / 2);
    const rest = sections(CHUNKS * CHUNK_LENGTH);
    const chunks = Array.from({ length: CHUNKS }, (_, index) => [
      rest.slice(index * CHUNK_LENGTH, (index + 1) * CHUNK_LENGTH),
      { waitMs: CHUNK_INTERVAL_MS },
    ]);
    // The first hold separates the long start from the measured chunks. The second keeps the
    // answer unfinished until the time has been read, so that the work of ending it is not
    // counted.
    await control.answer({ steps: [start, { hold: true }, ...chunks.flat(), { hold: true }], usage: USAGE });
    // Must come before the question is sent, because `untilHeard` compares against the length
    // heard in this answer alone.
    await page.evaluate('heard.length = 0');
    await chat.say('Go into detail.');
    await untilHeard(start.length);
    // Lets the page finish drawing the start before the first reading.
    await wait(500);

    // Only the number of chunks starts again at zero. The length runs on, which is why the next
    // wait adds the streamed text to the start.
    await page.evaluate('heard.chunks = 0');
    const before = await threadMs();
    await control.release();
    await untilHeard(start.length + CHUNKS * CHUNK_LENGTH);
    const spent = (await threadMs()) - before;
    // Divides by the deltas the page received, not by the 100 steps sent, since pieces may arrive
    // joined: 100 steps heard as 80 events count as 80.
    const received = Number(await page.evaluate('heard.chunks'));
    // Ends the second hold, so that the answer can finish before the next run uses the same page.
    await control.release();
    await chat.answer();
    return spent / received;
  };
  return {
    plain: costPerChunk('Short', 2000),
    ours: costPerChunk('Long', 100_000),
    end: () => desktop.dispose(),
  };
}

/** From the click to the frame that shows the chat's last answer. */
const OPEN_CHAT = `(title) => new Promise((resolve) => {
  const start = performance.now();
  const isShown = () => [...document.querySelectorAll('article[aria-label="Ostrel"]')].some(
    (answer) => answer.checkVisibility({ visibilityProperty: true }) && answer.getBoundingClientRect().top < innerHeight,
  );
  const look = () => (isShown() ? setTimeout(() => resolve(performance.now() - start)) : requestAnimationFrame(look));
  [...document.querySelectorAll('[data-row]')].find((row) => row.textContent === title).click();
  requestAnimationFrame(look);
})`;

async function prepareOpening(brief: boolean): Promise<Prepared> {
  const desktop = await openWithChats(brief);
  const { page } = desktop;
  const chat = new ChatScreen(page);
  const open = (title: string) => async () => {
    // A page that has just loaded holds no message of any chat.
    await page.click('button', 'New chat');
    await chat.reload();
    await chat.openNew();
    // The row has to be listed before the clock starts, because `OPEN_CHAT` clicks it at once and
    // would fail on a missing one.
    await page.find('button', new RegExp(`^${title}`));
    await wait(500);
    // Start and end are both taken in the page, so the driver's own round trip is not part of the
    // result.
    return page.evaluate(`(${OPEN_CHAT})('${title}')`);
  };
  return { plain: open('Short'), ours: open('Long'), end: () => desktop.dispose() };
}

export const rows: readonly Row[] = [
  {
    name: 'a streamed chunk at 100 kB in a chat of 2,000 messages, against one at 2 kB in a chat of 10',
    limit: 1.5,
    unit: 'ms held',
    prepare: prepareChunks,
  },
  {
    name: 'opening a chat of 2,000 messages, against one of 10',
    limit: 1.5,
    unit: 'ms waited',
    prepare: prepareOpening,
  },
];
