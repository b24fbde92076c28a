/*
 * Runs the outbox in child processes that are killed at random moments while the backend drops or
 * ignores calls, then compares what the children printed with what reached the recipient. All runs
 * share one folder and one backend, so each child takes up what the one before it left. The last
 * run gets no new mail and must end by itself, which settles the rest before the counts are
 * compared.
 */
import { spawn } from 'node:child_process';
import { randomInt } from 'node:crypto';
import { once } from 'node:events';
import path from 'node:path';
import process from 'node:process';
import { createInterface } from 'node:readline';
import { expect, onTestFinished, test } from 'vitest';
import { BackendControl } from '../../standins/backend/control/listener.ts';
import { startBackend } from '../../standins/backend/main.ts';
import { testFolder } from '../support/testing/folder.ts';
import { GATEWAY } from './testing/desk.ts';

const LIVES = 40;
const RECIPIENT = 'buyer@outside.example';

test.runIf(process.env['OSTREL_TRIALS'] === 'full')(
  'trial: a scheduled mail goes out once or says that nobody knows, through kills and lost connections',
  { timeout: 1_200_000 },
  async () => {
    const folder = testFolder();
    const backend = await startBackend({ control: true, mail: true });
    onTestFinished(() => backend.close());
    const control = new BackendControl(backend.control!);
    const said: string[] = [];
    const live = async (subjects: readonly string[]) => {
      const order = JSON.stringify({ backend, folder, subjects, recipient: RECIPIENT });
      const child = spawn(
        process.execPath,
        [path.join(import.meta.dirname, 'testing/outbox-run.ts'), order],
        { stdio: ['ignore', 'pipe', 'inherit'] },
      );
      // The exit is awaited from the start, since it may come before the output has been read to
      // its end.
      const ended = once(child, 'exit');
      for await (const line of createInterface(child.stdout)) {
        said.push(line);
        // The kill falls 0 to 499 ms after the first mail is queued, so it can strike before,
        // during or after a send.
        if (line === `QUEUED ${subjects[0]}`) setTimeout(() => child.kill('SIGKILL'), randomInt(500));
      }
      expect(await ended).toEqual(subjects.length > 0 ? [null, 'SIGKILL'] : [0, null]);
    };

    const subjects = Array.from({ length: LIVES }, (_, life) =>
      [0, 1, 2, 3].map((place) => `Mail ${life}.${place}`),
    );
    for (const [life, some] of subjects.entries()) {
      // Lives 1, 4, 7 and so on lose three connections; lives 2, 7, 12 and so on get no answer to
      // a send. Life 7 meets both.
      if (life % 3 === 1)
        await control.fail({ path: GATEWAY, times: 3, action: { kind: 'close', when: 'before' } });
      if (life % 5 === 2)
        await control.fail({
          path: GATEWAY,
          tool: 'gmail_send_email',
          action: { kind: 'silence', committed: true },
        });
      await live(some);
    }
    await control.reset();
    await live([]);

    const arrived = (await control.mailbox('gmail', RECIPIENT)).map(({ subject }) => subject);
    const those = (word: string) => subjects.flat().filter((subject) => said.includes(`${word} ${subject}`));
    const [queued, unknown] = [those('QUEUED'), those('interrupted')];
    expect(arrived.filter((subject, index) => arrived.indexOf(subject) !== index)).toEqual([]);
    // A queued mail must have arrived or been reported as interrupted; one that is neither was
    // lost without a word.
    expect(queued.filter((subject) => !arrived.includes(subject) && !unknown.includes(subject))).toEqual([]);
    expect(said.filter((line) => !/^(?:QUEUED|interrupted) /.test(line))).toEqual([]);
    // Kills did strike during sends, and "interrupted" is no excuse for everything.
    expect(unknown.length).toBeGreaterThan(0);
    expect(unknown.length).toBeLessThan(queued.length / 2);
    console.log(`${queued.length} queued, ${arrived.length} arrived, ${unknown.length} unknown`);
  },
);
