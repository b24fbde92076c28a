// One unattended run of an automation's check.
import type { z } from 'zod';
import {
  AutomationCheckOutputSchema,
  type AutomationCheckDefinition,
  type AutomationCheckOutput,
} from '../../contracts/automations/check.ts';
import { redactCredentialLikeContent } from '../../contracts/safety/credentials.ts';
import type { JsonValue } from '../../contracts/values/json.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import type { ScriptError } from '../../scripts/protocol.ts';
import type { ScriptRunner } from '../../scripts/script-runner.ts';
import { scriptFetchGlobal } from './fetch.ts';
import { scriptFileGlobals, type ScriptFileAccess } from './files.ts';
import {
  decideGlobal,
  seenGlobal,
  transcriptGlobal,
  type CheckedMeeting,
  type Decide,
  type NewKeys,
} from './globals.ts';
import { connectorScriptValue, toolArguments } from './values.ts';

export const AUTOMATION_CHECK_LIMITS = { timeoutMs: 120_000, maxToolCalls: 500, maxOutputBytes: 200_000 };

/** The cloud keeps the message of a failed check, and sends it with every list of checks. */
const MAX_ERROR_LENGTH = 4000;

const OUTPUT_FORM = 'A check must return { items: [{ key, at, data }], processed: [keys], cursor }.';
const NO_FOLDER =
  "This automation's project folder is not on this computer, so the check can't read its files.";

export type AutomationCheckResult = { readonly toolCalls: number } & (
  | ({ readonly ok: true } & AutomationCheckOutput)
  | { readonly ok: false; readonly error: ScriptError }
);

export const CHECK_NOT_RUN: AutomationCheckResult = {
  ok: false,
  error: { kind: 'ExecutionFailure', message: 'The check could not be run.' },
  toolCalls: 0,
};

export interface CheckRun {
  readonly check: AutomationCheckDefinition;
  readonly cursor: JsonValue;
  readonly callTool: (
    tool: AutomationCheckDefinition['tools'][number],
    input: PlainRecord,
    signal: AbortSignal,
  ) => Promise<unknown>;
  readonly newKeys: NewKeys;
  readonly decide: Decide;
  readonly files: ScriptFileAccess | null;
  /** For a check that runs after a meeting. */
  readonly meeting?: CheckedMeeting | undefined;
  readonly now: number;
}

/** Mails and pages may hold the character NUL. The cloud cannot keep it, and would refuse the whole run. */
const withoutNul = <Value>(value: Value): Value =>
  JSON.parse(
    JSON.stringify(value, (_key, part) => (typeof part === 'string' ? part.replaceAll('\0', '') : part)),
  );

/** The items become part of a task's instructions. No agent is sent a key, and many a link in a mail holds one. */
function withoutKeys({ items, ...output }: AutomationCheckOutput): AutomationCheckOutput {
  return {
    ...output,
    items: items.map(({ data, ...item }) => ({
      ...item,
      ...(data !== undefined && { data: redactCredentialLikeContent(data) }),
    })),
  };
}

/** Rejects only when it is cancelled: a failed check is a result, and the cloud counts it. */
export async function runAutomationCheck(
  runner: Pick<ScriptRunner, 'run'>,
  { check, cursor, callTool, newKeys, decide, files, meeting, now }: CheckRun,
  signal: AbortSignal,
): Promise<AutomationCheckResult> {
  const request = {
    code: check.script,
    input: meeting ? meetingCheckInput(meeting, now) : automationCheckInput(check, cursor, now),
    limits: AUTOMATION_CHECK_LIMITS,
    globals: [
      scriptFetchGlobal(),
      seenGlobal(newKeys),
      decideGlobal(decide, files),
      ...scriptFileGlobals(files, NO_FOLDER),
      ...(meeting ? [transcriptGlobal(meeting)] : []),
    ],
    tools: check.tools.map((tool) => ({
      name: tool.name,
      call: async (input: unknown, ended: AbortSignal) =>
        connectorScriptValue(await callTool(tool, toolArguments(input), ended)),
    })),
  };
  const result = await runner.run(request, signal);
  const toolCalls = result.toolCalls.length;
  const failed = ({ message, ...error }: ScriptError): AutomationCheckResult => ({
    ok: false,
    error: { ...error, message: cutWhole(withoutNul(message), MAX_ERROR_LENGTH) },
    toolCalls,
  });
  if (!result.ok) return failed(result.error);
  const output = checkOutput(result);
  return typeof output === 'string'
    ? failed({ kind: 'InvalidToolOutput', message: output })
    : { ok: true, ...withoutKeys(withoutNul(output)), toolCalls };
}

export function automationCheckInput(
  { startFrom, lookbackDays }: Pick<AutomationCheckDefinition, 'startFrom' | 'lookbackDays'>,
  cursor: JsonValue,
  now: number,
): JsonValue {
  return { cursor, startFrom, lookbackDays, now: new Date(now).toISOString() };
}

export function meetingCheckInput({ details }: CheckedMeeting, now: number): JsonValue {
  return { meeting: details, now: new Date(now).toISOString() };
}

/** What the script returned, or what is wrong with it. */
export function checkOutput(run: {
  readonly value?: unknown;
  readonly truncated?: boolean;
}): AutomationCheckOutput | string {
  // The sandbox cuts a value that is too large to text.
  if (run.truncated && typeof run.value === 'string') {
    return `${OUTPUT_FORM} result: The whole result must stay under ${AUTOMATION_CHECK_LIMITS.maxOutputBytes} bytes. Return fewer items or less data.`;
  }
  const { data, error } = AutomationCheckOutputSchema.safeParse(run.value);
  return data ?? `${OUTPUT_FORM} ${error.issues.slice(0, 3).map(issueText).join('; ')}`;
}

function issueText(issue: z.core.$ZodIssue): string {
  const place = issue.path.join('.') || 'result';
  if (issue.code === 'unrecognized_keys') {
    return `${place}: unexpected field${issue.keys.length > 1 ? 's' : ''} ${issue.keys.join(', ')}`;
  }
  const isDate = issue.path.at(-1) === 'at';
  return `${place}: ${isDate ? 'Use an ISO date-time with an offset, or YYYY-MM-DD.' : issue.message}`;
}
