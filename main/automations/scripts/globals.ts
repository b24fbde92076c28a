// The plain functions of a script, besides its files and `fetch`.
import { z } from 'zod';
import { AUTOMATION_CHECK_SEEN_MAX_KEYS } from '../../contracts/automations/check.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import {
  DECISION_MAX_FILES,
  type DecisionAskRequest,
  type DecisionAskResult,
} from '../../governance/bridge.ts';
import type { ScriptGrant } from '../../scripts/script-runner.ts';
import { scriptFileText, type ScriptFileAccess } from './files.ts';

/**
 * Builds the grants that let a script ask which keys were processed, put questions to a decider
 * and read a meeting's transcript. Each factory wraps a port given by the caller and checks the
 * script's input first, so a wrong argument fails with a message for the script's author before
 * the port is called. Files for a decision go through `scriptFileText`, and so under the same path
 * rules and slots as `readFile`.
 */
const KeysSchema = z.array(z.string().min(1).max(512)).max(AUTOMATION_CHECK_SEEN_MAX_KEYS);

/** Which of the keys the automation has not processed yet. */
export type NewKeys = (keys: readonly string[], signal: AbortSignal) => Promise<readonly string[]>;

export type Decide = (
  request: Pick<DecisionAskRequest, 'questions' | 'context' | 'files'>,
  signal: AbortSignal,
) => Promise<DecisionAskResult>;

export interface CheckedMeeting {
  readonly details: JsonValue;
  transcript(signal: AbortSignal): Promise<readonly JsonValue[]>;
}

export function seenGlobal(newKeys: NewKeys): ScriptGrant {
  return {
    name: 'seen',
    async call(input, signal) {
      const keys = KeysSchema.safeParse(input).data;
      if (!keys) {
        throw new Error(
          `seen() takes an array of up to ${AUTOMATION_CHECK_SEEN_MAX_KEYS} keys (strings of 1 to 512 characters).`,
        );
      }
      // The port answers with the new keys, so the seen ones are what is left: for ['old', 'new']
      // and the answer ['new'], the script gets ['old']. Order and repeats stay as given, and an
      // empty list skips the port.
      const unseen = new Set(keys.length === 0 ? [] : await newKeys(keys, signal));
      return keys.filter((key) => !unseen.has(key));
    },
  };
}

export function decideGlobal(decide: Decide, access: ScriptFileAccess | null): ScriptGrant {
  return {
    name: 'decide',
    async call(input, signal) {
      if (!isPlainRecord(input)) throw new Error('decide() takes one object: { questions, context, files }.');
      const { questions, context, files: paths = [], ...others } = input;
      // Unknown names are refused, so that a typo such as `file` doesn't silently drop what the
      // decision should rest on.
      const unknown = Object.keys(others).join(', ');
      if (unknown) throw new Error(`decide() takes questions, context and files, not ${unknown}.`);
      if (!Array.isArray(paths) || paths.length > DECISION_MAX_FILES) {
        throw new Error(`decide() files must be a list of up to ${DECISION_MAX_FILES} paths.`);
      }
      if (paths.length > 0 && !access) throw new Error("decide() can't read files here.");
      if (!isPlainRecord(questions))
        throw new Error('decide() needs questions: an object of named questions.');
      // An empty text still counts as context.
      const hasContext = typeof context === 'string' || isPlainRecord(context) || Array.isArray(context);
      if (!hasContext && context !== undefined)
        throw new Error('decide() context must be text, an object or an array.');
      if (!hasContext && paths.length === 0) throw new Error('decide() needs context, files or both.');
      const files = access ? await decisionFiles(access, paths, signal) : [];
      const request = { questions, ...(hasContext && { context }), ...(files.length > 0 && { files }) };
      const result = await decide(request, signal);
      if (!result.ok) throw new Error(`${result.message} (${result.code})`);
      const { answers, costUsd } = result;
      return costUsd === null ? { answers } : { answers, costUsd };
    },
  };
}

/**
 * Reads one file after another, so a decision takes one read slot at a time. The first path that
 * fails ends the call before `decide` is reached.
 */
async function decisionFiles(access: ScriptFileAccess, paths: readonly unknown[], signal: AbortSignal) {
  const files = [];
  for (const given of paths) {
    signal.throwIfAborted();
    const { path: name, text } = await scriptFileText(access, given, signal);
    files.push({ kind: 'text' as const, name, text });
  }
  return files;
}

export function transcriptGlobal(meeting: CheckedMeeting): ScriptGrant {
  let lines: Promise<readonly JsonValue[]> | undefined;
  return {
    name: 'readTranscript',
    async call(input, signal) {
      if (input !== undefined) throw new Error('readTranscript() takes no arguments: it reads this meeting.');
      // Keeps the promise rather than its lines, so parallel calls share one request. A failed one
      // is kept too, and the first call's signal governs it.
      lines ??= meeting.transcript(signal);
      return { lines: await lines };
    },
  };
}
