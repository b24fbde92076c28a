// Runs a script as the saved check would run, but in the chat, and says what the check would do. Saves nothing.
import type {
  AutomationCheckDefinition,
  AutomationCheckOutput,
  AutomationCheckPreview,
} from '../../contracts/automations/check.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import type { ScriptRunRequest, ScriptRunResult } from '../../governance/bridge.ts';
import type { ScriptGrant } from '../../scripts/script-runner.ts';
import { runChatScript, type ChatScriptOptions } from './chat-script.ts';
import { AUTOMATION_CHECK_LIMITS, automationCheckInput, checkOutput, meetingCheckInput } from './check.ts';
import { seenGlobal, transcriptGlobal, type CheckedMeeting, type NewKeys } from './globals.ts';
import type { AutomationCheckTests } from './tested-scripts.ts';

/**
 * Applies only when neither the request nor the saved check gives a window.
 */
const DEFAULT_CHECK_LOOKBACK_DAYS = 7;
const MAX_SAMPLE_KEYS = 10;
/**
 * When more keys differ, the warning shows this many and then an ellipsis.
 */
const MAX_UNSTABLE_KEYS = 5;
/**
 * The last lines are kept, not the first.
 */
const MAX_LOG_LINES = 50;

const READ_ELSEWHERE = 'read the source with a connector, files or fetch() instead.';
const ASKS_ON_SAVING = 'Saving the check asks for approval to use these tools unattended.';

type Tool = ScriptRunRequest['tools'][number];
type Failure = Extract<ScriptRunResult, { ok: false }>;
type Passed = Extract<ScriptRunResult, { ok: true }> & { readonly output: AutomationCheckOutput };

export interface CheckTestPorts extends ChatScriptOptions {
  /**
   * A tool for which this is false counts as a writer, which limits a scheduled test to a single
   * run.
   */
  readonly readOnly: (tool: Tool) => boolean;
  /** Whether the tool is refused to a saved check, because it runs unattended. */
  readonly needsChat: (tool: Tool) => boolean;
  /** Calls a connector's tool as a saved check does. */
  readonly callTool: (
    tool: Pick<Tool, 'connectorId' | 'toolName'>,
    input: PlainRecord,
    signal: AbortSignal,
  ) => Promise<unknown>;
  /**
   * Serves two purposes: with no keys it is asked only for the saved cursor, and with keys it
   * tells which of them are new.
   */
  readonly preview: (
    id: string,
    keys: readonly string[],
    signal: AbortSignal,
  ) => Promise<AutomationCheckPreview>;
  /**
   * Supplies the saved start date and lookback window when the request leaves them out.
   */
  readonly existing: (id: string, signal: AbortSignal) => Promise<AutomationCheckDefinition | undefined>;
  readonly meeting: (meetingId: string, signal: AbortSignal) => Promise<CheckedMeeting | null>;
  readonly tests: AutomationCheckTests;
  /**
   * Fixed for the whole test, so that both runs of a scheduled check get the same input.
   */
  readonly now: number;
}

interface Test {
  readonly ports: CheckTestPorts;
  /** Narrowed to the tools that the script names. */
  readonly request: ScriptRunRequest;
  /** The names of those that can change data; empty without any. */
  readonly writers: string;
  readonly signal: AbortSignal;
}

/**
 * Gives an empty string for an empty list, which the callers use as "none".
 */
const namesOf = (tools: readonly { readonly name: string }[]) => tools.map(({ name }) => name).join(', ');
/**
 * Stands in for the saved record of keys where none is consulted: a check without an automation
 * id, and every meeting test.
 */
const allNew: NewKeys = async (keys) => keys;

/**
 * Finds out which tools the script names, refuses what a saved check couldn't use, and then runs
 * the meeting or the scheduled test. All refusals up to that choice happen before any of the
 * script's code has run, so they report no tool calls.
 */
export async function testAutomationCheck(
  given: ScriptRunRequest,
  ports: CheckTestPorts,
  signal: AbortSignal,
): Promise<ScriptRunResult> {
  // Product tools, browser and computer are taken out of the run here. Even a use that the text
  // search misses finds no such tool.
  const { productTools = [], browser: _browser, computer: _computer, ...run } = given;
  const named = referencedToolNames(run.code);
  // Tools that the script doesn't name are dropped, so they neither cause a refusal nor appear in
  // the result or in the record of a passed test.
  const tools = run.tools.filter(({ name }) => named.includes(name));
  const writers = tools.filter((tool) => !ports.readOnly(tool));
  const attended = tools.filter(ports.needsChat);
  const problem = unusableTools(named, productTools, tools, writers, attended);
  if (problem) return refusal(problem);
  const test = { ports, request: { ...run, tools }, writers: namesOf(writers), signal };
  const meetingId = run.checkTest?.meetingId;
  if (meetingId !== undefined) return testMeetingCheck(test, meetingId);
  // Applies only to scheduled checks, because a meeting check already gets the meeting as its
  // input. A script without connector tools must at least contain a call to one of these three
  // functions.
  if (tools.length === 0 && !/\b(?:listFiles|readFile|fetch)\s*\(/.test(run.code)) {
    return refusal(
      'A check must read something: call a connector tool, listFiles() and readFile(), or fetch().',
    );
  }
  return testScheduledCheck(test);
}

/** From the raw text, so comments and strings count. */
function referencedToolNames(script: string): string[] {
  // Matches tools.name, with spaces allowed around the dot. The bracketed form below needs a
  // quoted name, so a name computed at run time, as in tools[name], isn't found and its tool is
  // left out of the run.
  const dotted = script.matchAll(/\btools\s*\.\s*([\w$]+)/g);
  const bracketed = script.matchAll(/\btools\s*\[\s*(["'`])([^"'`\\]+)\1\s*\]/g);
  // The name is the last group in both patterns: the first group of the dotted one, and the second
  // of the bracketed one, whose first group holds the quote. The set removes repeats.
  return [...new Set([...dotted, ...bracketed].map((match) => match.at(-1) ?? ''))];
}

/**
 * Returns the first problem found, or null. The order matters: product, browser and computer names
 * are not among the connector tools, so they must be caught before the check for unknown names,
 * which would wrongly advise loading a connector.
 */
function unusableTools(
  named: readonly string[],
  productTools: readonly { readonly name: string }[],
  tools: readonly Tool[],
  writers: readonly Tool[],
  needingChat: readonly Tool[],
): string | null {
  const own = namesOf(productTools.filter(({ name }) => named.includes(name)));
  if (own) return `Automation checks can't use Ostrel's own tools (${own}); ${READ_ELSEWHERE}`;
  const attended = named.filter((name) => name === 'browser' || name.startsWith('computer_')).join(', ');
  if (attended) {
    return `Automation checks can't use the browser or computer use (${attended}), which need someone to approve them; ${READ_ELSEWHERE}`;
  }
  // Compared with the tools of the run, so a misspelled name ends up here too.
  const unknown = named.filter((name) => !tools.some((tool) => tool.name === name)).join(', ');
  if (unknown) {
    return `These tools are not available to scripts in this chat: ${unknown}. Load their connector first; blocked tools can't be used.`;
  }
  if (needingChat.length > 0) {
    return `Automation checks run unattended, so they can't use tools that save files or belong to an MCP server which this computer calls itself (${namesOf(needingChat)}); ${READ_ELSEWHERE}`;
  }
  // Only "every_time" rules a writer out, since nobody is there to answer. Writers with any other
  // approval setting may be tested, and the result then carries a warning.
  const guarded = writers.filter(({ approval }) => approval === 'every_time');
  if (guarded.length === 0) return null;
  return `Your organization asks before every change with ${namesOf(guarded)}, so a check, which runs unattended, can't use ${guarded.length > 1 ? 'them' : 'it'}.`;
}

/**
 * Runs the script with the input a saved check would get, a second time if it can't change data,
 * and then works out which items would start work. With an automation id, the cursor and the known
 * keys come from the saved automation; without one, the cursor is null and every key is new.
 */
async function testScheduledCheck(test: Test): Promise<ScriptRunResult> {
  const { ports, request, writers, signal } = test;
  const { automationId: id, ...chosen } = request.checkTest ?? {};
  const saved = id === undefined ? undefined : await ports.existing(id, signal);
  // A value in the request wins over the saved one. With neither, the check starts from the
  // present moment, so older items count as too early.
  const startFrom = chosen.startFrom ?? saved?.startFrom ?? new Date(ports.now).toISOString();
  const lookbackDays = chosen.lookbackDays ?? saved?.lookbackDays ?? DEFAULT_CHECK_LOOKBACK_DAYS;
  const cursor = id === undefined ? null : (await ports.preview(id, [], signal)).cursor;
  // The rest parameter hands the keys and the signal on together.
  const newAmong: NewKeys =
    id === undefined ? allNew : async (...ask) => (await ports.preview(id, ...ask)).newKeys;
  const input = automationCheckInput({ startFrom, lookbackDays }, cursor, ports.now);

  // A failed first run is the answer to the whole test, so nothing is compared or recorded after
  // it.
  const first = await runOnce(test, input, [seenGlobal(newAmong)]);
  if (!first.ok) return first;
  // Under another call id, or its calls would be taken for repeats of the first run's.
  const again = { ...test, request: { ...request, callId: `${request.callId}-r` } };
  // A script with writers is not repeated, because a second run would make its changes twice.
  const second = writers ? null : await runOnce(again, input, [seenGlobal(newAmong)]);

  const { items, processed = [] } = first.output;
  // An item dated exactly at the start still counts. Earlier ones are only counted for the warning
  // and never reach the key lookup.
  const current = items.filter(({ at }) => Date.parse(at) >= Date.parse(startFrom));
  const itemsBeforeStart = items.length - current.length;
  // An object listed twice counts once. Say 10 items come back, 3 of them too early, and the other
  // 7 have 5 distinct keys of which 2 are known: alreadyProcessed is 2, newItems and
  // tasksPerItemMode are 3, and tasksBatchMode is 1.
  const keys = [...new Set(current.map(({ key }) => key))];
  // Without keys the lookup is skipped.
  const unseen = new Set(keys.length === 0 ? [] : await newAmong(keys, signal));
  // Filtering the script's own list keeps its order, whatever order the lookup answers in, so the
  // samples show the first new items.
  const newKeys = keys.filter((key) => unseen.has(key));
  const findings = {
    startFrom,
    lookbackDays,
    items: items.length,
    itemsBeforeStart,
    alreadyProcessed: keys.length - newKeys.length,
    newItems: newKeys.length,
    otherProcessedKeys: processed.length,
    sampleNewKeys: newKeys.slice(0, MAX_SAMPLE_KEYS),
    sampleItem: items.find(({ key }) => key === newKeys[0]) ?? null,
    cursor: first.output.cursor ?? null,
    tasksPerItemMode: newKeys.length,
    tasksBatchMode: Math.min(newKeys.length, 1),
  };
  const warnings = [
    second
      ? stabilityWarning(first, second)
      : `The script can change data with ${writers}, so it ran once and key stability was not checked. ${ASKS_ON_SAVING}`,
    itemsBeforeStart > 0 ? earlyItemsWarning(itemsBeforeStart, startFrom) : null,
  ];
  const nextStep =
    'Nothing was saved. To use this check, call automations.update with check.script set to exactly this script, and the start date and lookback window you tested.';
  // Includes the calls of the second run, even if that run failed.
  const toolCalls = [...first.toolCalls, ...(second?.toolCalls ?? [])];
  return pass(test, { ...first, toolCalls }, findings, warnings, nextStep);
}

/**
 * Runs the script once against a recorded meeting. Neither a saved cursor nor known keys play a
 * part, and there is no start date to compare with, so any item at all means that a run would
 * start.
 */
async function testMeetingCheck(test: Test, meetingId: string): Promise<ScriptRunResult> {
  const { ports, writers, signal } = test;
  const meeting = await ports.meeting(meetingId, signal);
  if (!meeting) {
    return refusal(
      "That meeting isn't recorded on this computer. Find one with meetings.find and test with its id.",
    );
  }
  const globals = [seenGlobal(allNew), transcriptGlobal(meeting)];
  const run = await runOnce(test, meetingCheckInput(meeting, ports.now), globals);
  if (!run.ok) return run;
  // Counts distinct keys, so two items with the same key are one.
  const items = new Set(run.output.items.map(({ key }) => key)).size;
  const findings = { meetingId, items, startsRun: items > 0, sampleItem: run.output.items[0] ?? null };
  const warning = writers ? `The script can change data with ${writers}. ${ASKS_ON_SAVING}` : null;
  const nextStep =
    'Nothing was saved. To use this check, call automations.update on the after-meeting automation with check.script set to exactly this script and mode batch. When a meeting ends, items start one run with the meeting and the items; no items start nothing.';
  return pass(test, run, findings, [warning], nextStep);
}

/**
 * Runs the script through the chat's runner with a check's limits and then validates what it
 * returned. A run that succeeds but returns the wrong form becomes a failure here, so callers need
 * to look only at ok.
 */
async function runOnce(
  { ports, request, signal }: Test,
  input: JsonValue,
  globals: readonly ScriptGrant[],
): Promise<Passed | Failure> {
  // As confined as the saved check, so that nothing passes here and fails there.
  const files = ports.files && { ...ports.files, confined: true };
  // Connector calls are diverted to the port that works like a saved check. Other requests still
  // go the chat's way.
  const call: CheckTestPorts['request'] = (asked, ended) =>
    asked.action === 'connector.execute'
      ? ports.callTool(asked, asked.arguments, ended)
      : ports.request(asked, ended);
  // The order counts: the fields after the spread replace those of the same name in the ports.
  const options = { ...ports, request: call, files, input, globals, limits: AUTOMATION_CHECK_LIMITS };
  const result = await runChatScript(request, options, signal);
  if (!result.ok) return result;
  const output = checkOutput(result);
  // A string is a description of what is wrong with the output. The tool calls are kept, because
  // they did take place.
  return typeof output === 'string' ? refusal(output, result.toolCalls) : { ...result, output };
}

/**
 * Reached only after a run with valid output. Both kinds of test end here, so this is the one
 * place where a script is recorded as tested.
 */
function pass(
  { ports, request }: Test,
  { warnings: ofRun = [], logs = [], toolCalls }: Passed,
  findings: object,
  own: readonly (string | null)[],
  nextStep: string,
): ScriptRunResult {
  // Records the exact code together with the narrowed list of tools, under the session of the
  // chat.
  ports.tests.record(request.sessionId, request.code, request.tools);
  // Warnings of the test come before those of the run. Null entries mark warnings that didn't
  // apply.
  const warnings = [...own.filter((warning) => warning !== null), ...ofRun];
  const value = {
    checkTest: 'passed',
    ...findings,
    tools: request.tools.map(({ name }) => name),
    ...(warnings.length > 0 && { warnings }),
    ...(logs.length > 0 && { logs: logs.slice(-MAX_LOG_LINES) }),
    nextStep,
  };
  return { ok: true, value, toolCalls };
}

/**
 * Returns null when both runs gave the same keys. A failed second run doesn't fail the test; it
 * only means that nothing could be compared.
 */
function stabilityWarning(first: Passed, second: Passed | Failure): string | null {
  if (!second.ok) {
    return 'A second run, used to check that keys are stable, did not return a valid result, so key stability was not checked.';
  }
  // Processed keys count as well as item keys, and their order and repeats don't matter.
  const keysOf = ({ output: { items, processed = [] } }: Passed) =>
    new Set([...items.map(({ key }) => key), ...processed]);
  // Holds the keys that only one run returned: with a, b, c first and a, b, d second, these are c
  // and d.
  const different = [...keysOf(first).symmetricDifference(keysOf(second))];
  if (different.length === 0) return null;
  const keys =
    different.length > MAX_UNSTABLE_KEYS ? [...different.slice(0, MAX_UNSTABLE_KEYS), '…'] : different;
  return `Two runs with the same input returned different keys (${keys.join(', ')}). Keys must be the objects' own stable IDs, never positions or times, or the same object will start work again.`;
}

/**
 * Takes a count of at least 1, and words the sentence for one item or several.
 */
function earlyItemsWarning(count: number, startFrom: string): string {
  const [are, they] = count === 1 ? ['item is', 'it'] : ['items are', 'they'];
  return `${count} ${are} dated before the start date (${startFrom}), so ${they} won't start work. The lookback window only sets how far back the script reads; to include older items, test and save an earlier start date.`;
}

/**
 * Every refusal has this one error kind, whether the script ran or not. The message is cut to 4000
 * characters, as it may hold names taken from the script.
 */
function refusal(message: string, toolCalls: string[] = []): Failure {
  return { ok: false, error: { kind: 'InvalidToolOutput', message: message.slice(0, 4000) }, toolCalls };
}
