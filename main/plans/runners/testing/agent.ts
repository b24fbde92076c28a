/*
 * Sets up a plan runner for a test with a real child process behind it. A shell script starts the
 * agent program and hands it the address of a loopback server, which answers the model calls from
 * the queue or the practice model. `turn` starts a run with default input and a recording sink,
 * and `conversation` shows what the model was last sent. Clean-up is registered with Vitest, so
 * `startAgent` has to be called inside a running test.
 */
import { chmodSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { onTestFinished } from 'vitest';
import { practiceModel } from '../../../../standins/gateway/practice/model.ts';
import { QueuedAnswers } from '../../../../standins/gateway/queued-answers.ts';
import { answerVendorCall } from '../../../../standins/plan-agents/vendor.ts';
import type { PlanCliId } from '../../../contracts/ipc/plan-providers.ts';
import type { Scheduler } from '../../../support/deadline.ts';
import { LoopbackServer } from '../../../support/loopback-server.ts';
import { testFolder } from '../../../support/testing/folder.ts';
import { planCliEnvironment } from '../../process/environment.ts';
import { LazyClaudeRunner } from '../claude/lazy-runner.ts';
import { CodexPlanRunner } from '../codex/runner.ts';
import type { PlanTurnInput } from '../runner.ts';
import { recordingSink } from './sink.ts';

const AGENTS = path.join(import.meta.dirname, '../../../../standins/plan-agents');
/** Every turn starts the stand-in anew. */
const COMPILE_CACHE = path.join(import.meta.dirname, '../../../../node_modules/.cache/plan-agents');

/** A real runner over its signed-in stand-in, whose model plays the queued answers and else the practice model. */
export async function startAgent(cli: PlanCliId, scheduler?: Scheduler) {
  const answers = new QueuedAnswers();
  const vendor = await LoopbackServer.start({
    async handle({ request, response, signal }) {
      // Method and path are fixed whatever the agent requested; only the headers, the body and the
      // abort signal come from the real request.
      const call = {
        method: 'POST',
        path: '',
        query: new URLSearchParams(),
        headers: request.headers,
        signal,
      };
      // An answer without a stream becomes an empty response body, so the request still ends.
      const { stream = [] } = await answerVendorCall(answers.before(practiceModel), {
        ...call,
        body: await buffer(request),
      });
      await pipeline(Readable.from(stream), response);
    },
  });
  onTestFinished(() => vendor.close());
  const program = path.join(AGENTS, cli === 'codex' ? 'codex' : 'claude', 'main.ts');
  // `exec` replaces the shell with the agent program, so a signal sent to the started process
  // reaches the program itself.
  const root = testFolder({
    agent: `#!/bin/sh\nNODE_COMPILE_CACHE='${COMPILE_CACHE}' OSTREL_STANDIN_BACKEND=${vendor.origin} exec '${process.execPath}' '${program}' "$@"\n`,
    'account/signed-in.json': '{}',
    'work/': '',
  });
  const at = (name: string) => path.join(root, name);
  chmodSync(at('agent'), 0o755);
  const runner =
    cli === 'codex'
      ? new CodexPlanRunner(scheduler)
      : new LazyClaudeRunner(path.join(AGENTS, 'claude/library.ts'));
  const finished = new AbortController();
  const running: Promise<unknown>[] = [];
  // Vitest runs these hooks in reverse order, so the turns are aborted and settled before the
  // server they talk to is closed. `allSettled` keeps an aborted turn from failing the clean-up.
  onTestFinished(async () => {
    finished.abort();
    await Promise.allSettled(running);
  });
  const call = {
    binary: at('agent'),
    environment: planCliEnvironment({ id: cli, configDirectory: at('account'), ambient: process.env }),
    workingDirectory: at('work'),
    filesystem: { deny: [], read: [], write: [] },
    model: 'practice',
    systemPrompt: 'Be brief.',
    signal: finished.signal,
  };

  // `changes` is spread last and wins over every default. A `sink` given there leaves `recorded`
  // empty, and a `signal` given there cuts the run off from both `stop` and the abort at the end
  // of the test.
  function turn(text: string, changes: Partial<PlanTurnInput> = {}, recorded = recordingSink()) {
    const stop = new AbortController();
    const result = runner.run({
      ...call,
      sessionId: 'ses_1',
      resumeSessionId: null,
      resumeAt: null,
      costBaseline: null,
      effort: 'max',
      text,
      images: [],
      documents: [],
      tools: null,
      sink: recorded.sink,
      signal: AbortSignal.any([stop.signal, finished.signal]),
      ...changes,
    });
    running.push(result);
    return { ...recorded, result, stop: () => stop.abort() };
  }

  /** The texts of the conversation in the model's latest request. */
  const conversation = () =>
    answers.requests.at(-1)?.entries.flatMap((entry) => ('text' in entry ? [entry.text] : []));
  return { runner, answers, call, turn, at, conversation };
}
