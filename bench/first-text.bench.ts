// How long a member waits for the first word of an answer, beyond what the model itself takes, and how much it has to
// read for that.
import { ChatScreen } from '../roads/testing/chat.ts';
import { Desktop } from '../roads/testing/desktop.ts';
import { Desktop as BackendClient } from '../standins/backend/testing/desktop.ts';
import { GATEWAY_MODELS } from '../standins/gateway/models.ts';
import type { Row } from '../tooling/bench/row.ts';

/**
 * The scripted model stays silent this long before its first word, in the bare request and in the
 * app alike, so what differs between the two is the work around the model.
 */
const MODEL_MS = 300;

/** In the page: the time from the Enter key to the word being there. */
const stopwatch = (word: string) => `void (globalThis.firstText = new Promise((resolve) => {
  let sentAt;
  addEventListener('keydown', (event) => event.key === 'Enter' && (sentAt = event.timeStamp), true);
  const observer = new MutationObserver(() => {
    if (![...document.querySelectorAll('article')].at(-1)?.textContent.includes('${word}')) return;
    observer.disconnect();
    resolve(performance.now() - sentAt);
  });
  observer.observe(document, { childList: true, subtree: true, characterData: true });
}))`;

export const rows: readonly Row[] = [
  {
    name: 'from send to the first text on the page, against a bare request to a model of 300 ms',
    limit: 1.15,
    unit: 'ms waited',
    // The first question is asked here, outside the measurement, so the timed turns are follow-ups
    // in a chat that is already open.
    async prepare() {
      const desktop = await Desktop.signedIn('mara');
      const { backend, control, page } = desktop;
      const chat = new ChatScreen(page);
      await chat.openNew();
      await chat.ask('Hello');

      const client = await BackendClient.signedIn(backend, 'mara');
      const request = { kind: 'llm', organizationId: await client.organizationId() };
      // The bare request needs a gateway token of its own, since it does not go through the app.
      const { token } = (await client.call('POST', '/functions/v1/gateway-capability', request)).body;
      let turns = 0;
      // Each turn gets a new word, Answer1, then Answer2, so text still on the page from an
      // earlier turn cannot stop the clock. The answer must be queued before the question is sent.
      const queueAnswer = async () => {
        const word = `Answer${++turns}`;
        // The first word comes after 300 ms and the rest 100 ms later, so the first text and the
        // finished answer are different moments.
        await control.answer({ steps: [{ waitMs: MODEL_MS }, `${word} `, { waitMs: 100 }, 'and more.'] });
        return word;
      };
      return {
        async plain() {
          const word = await queueAnswer();
          const sentAt = performance.now();
          const response = await fetch(`${backend.origin}/llm/v1/chat/completions`, {
            method: 'POST',
            headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
            body: JSON.stringify({
              model: GATEWAY_MODELS[0]?.id,
              stream: true,
              messages: [{ role: 'user', content: 'Go on' }],
            }),
          });
          // A response without a body gives an empty loop and ends in the error below, as does a
          // stream that never brings the word.
          for await (const text of response.body?.pipeThrough(new TextDecoderStream()) ?? []) {
            if (text.includes(word)) return performance.now() - sentAt;
          }
          throw new Error(`The gateway answered ${response.status} without the text.`);
        },
        async ours() {
          // The stopwatch has to be in the page before the question is typed, or it would miss the
          // Enter key. Its `void` keeps the evaluation from yielding the promise, which settles
          // only after the question below.
          await page.evaluate(stopwatch(await queueAnswer()));
          await chat.ask('Go on');
          // Event time stamps and `performance.now()` count from the same origin in a page, so
          // their difference is the wait in milliseconds.
          return page.evaluate('firstText');
        },
        end: () => desktop.dispose(),
      };
    },
  },
  {
    name: "a new chat's first request, against 90,000 characters",
    limit: 1,
    unit: 'characters',
    // Nothing is timed here: the plain side is a fixed budget, and the other is the length of the
    // JSON of system text, entries and tools from the one request already sent.
    async prepare() {
      const desktop = await Desktop.signedIn('mara');
      const chat = new ChatScreen(desktop.page);
      await chat.openNew();
      await chat.ask('Hello');
      const request = await desktop.lastChatRequest();
      if (!request) throw new Error('The model was not asked.');
      const { system, entries, tools } = request;
      return {
        plain: () => 90_000,
        ours: () => JSON.stringify({ system, entries, tools }).length,
        end: () => desktop.dispose(),
      };
    },
  },
];
