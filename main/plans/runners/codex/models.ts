/*
 * Prepares the model list that the app server is started with, and resolves model aliases against
 * the list it serves. `CodexModelCatalog` has the binary print its models, switches those in code
 * mode to direct tools, and stores the result as a file in the agent's home directory.
 * `resolveCodexModel` works apart from that, over an open connection. Neither part throws on
 * failure: one gives null or the earlier file, the other the alias.
 */
import path from 'node:path';
import { parseJson } from '../../../contracts/values/json.ts';
import { fieldsOf, itemsOf, recordsOf, type PlainRecord } from '../../../contracts/values/records.ts';
import { runProcess } from '../../../support/child-process.ts';
import { systemClock, type Clock } from '../../../support/clock.ts';
import { replacePrivateFile } from '../../../support/private-file.ts';
import { raceSignal } from '../../../support/wait.ts';
import { codexIsolationArguments } from '../../process/environment.ts';
import { scalar } from '../fields.ts';
import type { PlanEnvironment } from '../runner.ts';
import type { AppServerConnection } from './connection.ts';

const CODEX_MODEL_CATALOG_FILE = 'ostrel-models.json';
const CODEX_MODEL_CATALOG_REFRESH_MS = 3_600_000;
const PRINT_DEADLINE_MS = 30_000;
const MAX_PRINT_BYTES = 33_554_432;
/**
 * Matches a mention of `functions.exec` or `functions.wait`, calls that a model switched to direct
 * tools should no longer be told to make.
 */
const CODE_MODE_INSTRUCTION = /\bfunctions\.(?:exec|wait)\b/;
const DIRECT_BATCHING_INSTRUCTION =
  '- Batch independent searches and reads by calling their tools in parallel; inspect every result. Keep dependencies, edits, approvals, waits, and adaptive follow-ups sequential.';
const CODEX_LATEST_MODEL = /^gpt-([a-z]{1,32})-latest$/;
const VERSIONED_MODEL = /^gpt-(\d{1,3}(?:\.\d{1,3})*)-([a-z]+)$/;
const CODEX_MODEL_PAGES = 10;

/** The agent's own model list, rewritten so that every model calls ordinary tools, which the policy can judge. */
export class CodexModelCatalog {
  readonly #now: Clock;
  /**
   * Holds promises rather than results, so calls that overlap share one run of the binary.
   */
  readonly #entries = new Map<string, { readonly madeAt: number; readonly file: Promise<string | null> }>();

  constructor(now: Clock = systemClock) {
    this.#now = now;
  }

  /** Null when there is no usable list, or the signal fires first. */
  async path(binary: string, environment: PlanEnvironment, signal: AbortSignal): Promise<string | null> {
    const home = environment['CODEX_HOME'];
    if (!home) return null;
    // The null character cannot occur in a path, so two different pairs never give the same key.
    const key = `${binary}\0${home}`;
    let entry = this.#entries.get(key);
    if (!entry || this.#now() - entry.madeAt >= CODEX_MODEL_CATALOG_REFRESH_MS) {
      const earlier = entry?.file ?? null;
      // A failed refresh falls back to the earlier file. The signal is not passed on, so a
      // cancelled call ends its own wait but not the writing.
      const file = writeCatalogue(binary, environment, home).then((written) => written ?? earlier);
      // The period counts from the start of the run, and a null result is kept for as long as a
      // good one.
      const fresh = { madeAt: this.#now(), file };
      this.#entries.set(key, fresh);
      // A turn does not wait for a refresh.
      entry ??= fresh;
    }
    return raceSignal(entry.file, signal).catch(() => null);
  }
}

async function writeCatalogue(binary: string, env: PlanEnvironment, home: string): Promise<string | null> {
  const print = async (...flags: string[]) => {
    const words = [...codexIsolationArguments(), 'debug', 'models', ...flags];
    const limits = { timeoutMs: PRINT_DEADLINE_MS, maxOutputBytes: MAX_PRINT_BYTES };
    const { code, stopped, stdout } = await runProcess(binary, words, { env, cwd: home, ...limits });
    // Output of a run that failed or was stopped is not parsed, as it may be cut off; it then
    // counts as an empty list.
    const list = fieldsOf(code === 0 && !stopped && parseJson(stdout.toString()));
    const models = itemsOf(list['models']);
    return models.length > 0 ? { ...list, models: models.map(withDirectTools) } : null;
  };
  try {
    // The bundled list is asked for only when the ordinary one cannot be used.
    const list = (await print()) ?? (await print('--bundled'));
    if (!list) return null;
    const file = path.join(home, CODEX_MODEL_CATALOG_FILE);
    await replacePrivateFile(file, JSON.stringify(list));
    return file;
  } catch {
    return null;
  }
}

function withDirectTools(entry: unknown): unknown {
  const model = fieldsOf(entry);
  // Models in any other mode pass through untouched.
  if (model['tool_mode'] !== 'code_mode' && model['tool_mode'] !== 'code_mode_only') return entry;
  const messages = fieldsOf(model['model_messages']);
  const template = messages['instructions_template'];
  if (typeof template !== 'string') return { ...model, tool_mode: 'direct' };
  const lines = template.split('\n');
  const first = lines.findIndex((line) => CODE_MODE_INSTRUCTION.test(line));
  // The first line that mentions the code mode calls is replaced by the batching advice and later
  // ones are removed, so the advice appears once and other lines keep their order.
  const rewritten = lines.flatMap((line, index) =>
    index === first ? [DIRECT_BATCHING_INSTRUCTION] : CODE_MODE_INSTRUCTION.test(line) ? [] : [line],
  );
  return {
    ...model,
    tool_mode: 'direct',
    model_messages: { ...messages, instructions_template: rewritten.join('\n') },
  };
}

/** Turns an alias for the newest model of a family into that model's id. Any trouble keeps the alias. */
export async function resolveCodexModel(
  connection: Pick<AppServerConnection, 'request'>,
  model: string | null,
): Promise<string | null> {
  const family = CODEX_LATEST_MODEL.exec(model ?? '')?.[1];
  if (!family) return model;
  let newest: { id: string; version: number[] } | undefined;
  let cursor: unknown;
  // The bound ends the loop even if the server keeps returning a cursor; the newest model found
  // until then is used.
  for (let pages = 0; pages < CODEX_MODEL_PAGES; pages += 1) {
    const page: PlainRecord | null = await connection
      .request('model/list', cursor ? { cursor } : {})
      .catch(() => null);
    // A failed page gives up what earlier pages found, since a newer model might stand on the
    // missing one.
    if (!page) return model;
    for (const entry of recordsOf(page['data'])) {
      const id = scalar(entry['id']);
      // The server lists the alias as a model of its own, so it needs no translation.
      if (id === model) return model;
      const [, digits = '', ownFamily] = VERSIONED_MODEL.exec(id) ?? [];
      if (ownFamily !== family || entry['hidden']) continue;
      const version = digits.split('.').map(Number);
      if (!newest || isNewer(version, newest.version)) newest = { id, version };
    }
    cursor = page['nextCursor'];
    if (!cursor) break;
  }
  return newest?.id ?? model;
}

/**
 * Compares part by part as numbers, with missing parts as 0: 5.10 is newer than 5.9, and 5.1 newer
 * than 5. For equal versions the index is -1, both sides become 0, and the earlier find stays.
 */
function isNewer(version: readonly number[], other: readonly number[]): boolean {
  const index = version.findIndex((part, position) => part !== (other[position] ?? 0));
  return (version[index] ?? 0) > (other[index] ?? 0);
}
