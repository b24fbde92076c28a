// What it costs an agent that every one of its calls is judged first.
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { ChatScreen } from '../roads/testing/chat.ts';
import { Desktop } from '../roads/testing/desktop.ts';
import { Desktop as BackendClient } from '../standins/backend/testing/desktop.ts';
import { GATEWAY_MODELS } from '../standins/gateway/models.ts';
import type { Row } from '../tooling/bench/row.ts';

/**
 * With 50 files there are 51 answers, so the bare requests alone wait at least 5,100 ms.
 */
const MODEL_MS = 100;

export const rows: readonly Row[] = [
  {
    name: 'a turn of 50 allowed reads, against its bare requests to a model of 100 ms',
    limit: 1.2,
    unit: 'ms waited',
    async prepare(brief) {
      const desktop = await Desktop.signedIn('mara');
      const { backend, control } = desktop;
      const chat = new ChatScreen(desktop.page);
      await chat.openNew();
      await chat.ask('write first.txt: Hello');
      const folder = path.join(desktop.homeFolder, 'Ostrel', 'Northfold Coffee', 'Private');
      const files = Array.from({ length: brief ? 5 : 50 }, (_, index) => `note-${index}.txt`);
      for (const name of files) await writeFile(path.join(folder, name), `The text of ${name}.\n`.repeat(20));

      const client = await BackendClient.signedIn(backend, 'mara');
      const request = { kind: 'llm', organizationId: await client.organizationId() };
      const { token } = (await client.call('POST', '/functions/v1/gateway-capability', request)).body;
      // One answer for each file asks for a read, and the closing text ends the turn.
      const answers = [...files.map((filePath) => ({ call: 'read', input: { filePath } })), 'All read.'];

      // Gives the milliseconds that a turn took. The answers are set before the clock starts, so
      // that is not counted, and both sides get the same ones in the same order.
      async function timed(turn: () => Promise<unknown>): Promise<number> {
        await control.reset();
        await control.answer(...answers.map((answer) => ({ steps: [{ waitMs: MODEL_MS }, answer] })));
        const start = performance.now();
        await turn();
        return performance.now() - start;
      }

      async function bareRequest(): Promise<void> {
        const read = { type: 'function', function: { name: 'read', parameters: { type: 'object' } } };
        const messages = [{ role: 'user', content: 'Read them' }];
        const response = await fetch(`${backend.origin}/llm/v1/chat/completions`, {
          method: 'POST',
          headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
          body: JSON.stringify({ model: GATEWAY_MODELS[0].id, stream: true, messages, tools: [read] }),
        });
        if (!response.ok) throw new Error(`The gateway answered ${response.status}.`);
        // fetch resolves as soon as the headers are there; reading the streamed body to its end
        // counts the whole answer.
        await response.text();
      }

      return {
        plain: () =>
          timed(async () => {
            // One after another, because an agent can send its next request only when it has the
            // result of the last call.
            for (let sent = 0; sent < answers.length; sent += 1) await bareRequest();
          }),
        async ours() {
          // The new chat and its first message stay outside the timed part, so only a turn in a
          // running chat is measured.
          await chat.openNew();
          await chat.ask('Hello');
          const waited = await timed(() => chat.ask('Read them'));
          // The last chat request carries the results of the calls before it, so this one request
          // shows whether all files were read.
          const last = (await control.modelRequests()).findLast(({ purpose }) => purpose === 'chat');
          const texts = last?.entries.filter(
            (entry) => entry.kind === 'result' && entry.text.includes('The text of'),
          );
          // A refused read leaves a result without the file's text, so a turn that was quick only
          // because its calls were denied fails here.
          if (texts?.length !== files.length) throw new Error('Not every file was read.');
          return waited;
        },
        end: () => desktop.dispose(),
      };
    },
  },
];
