// What the tools print while signing in. None of it is shown to the member; only these readings are.
import type { PlanCliId } from '../../contracts/ipc/plan-providers.ts';
import { isPlanAuthUrl } from '../../contracts/ipc/plan-sign-in-pages.ts';
import type { PlanAuthSnapshot } from '../../contracts/ipc/plan-view.ts';
import { parseJson } from '../../contracts/values/json.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import type { ProcessExit } from '../../support/child-process.ts';
import { diedOfOldProcessor } from '../process/spawn.ts';
import { isNetworkFailure } from '../text/failure-codes.ts';

/**
 * Merged over the current snapshot. The id and revision are left out because only the controller
 * sets them.
 */
export type AuthPatch = Partial<Omit<PlanAuthSnapshot, 'id' | 'revision'>>;
export type AuthFailure = PlanAuthSnapshot['failure'];

export interface CommandResult {
  readonly exit: ProcessExit;
  readonly stdout: string;
  readonly stderr: string;
}

/** The window refuses a longer one, and the whole view with it. */
const MAX_ADDRESS_LENGTH = 4096;
// oxlint-disable no-control-regex -- terminal sequences
const HYPERLINK = /\u001b\]8;([^\u0007\u001b]*)(?:\u0007|\u001b\\)/g;
const CONTROL_SEQUENCE = /\u001b\[[\d;?]*[ -/]*[@-~]/g;
// oxlint-enable no-control-regex
const BUSY_PORT =
  /already in use|address in use|eaddrinuse|only one usage of each socket address|os error 10048/i;

/**
 * Spread into a patch to clear what guided an earlier sign-in.
 */
export const NO_GUIDE = { authorizationUrl: null, deviceCode: null, acceptsCode: false } as const;
export const SIGNED_OUT = {
  state: 'signed-out',
  method: 'none',
  plan: null,
  ...NO_GUIDE,
  failure: 'none',
} as const;

/**
 * Leaves method and plan out, so a merge keeps their previous values.
 */
export function failed(failure: AuthFailure): AuthPatch {
  return { state: 'error', failure, ...NO_GUIDE };
}

/**
 * The exit is looked at first, as a tool that died this way may have printed nothing readable.
 * Codex is read from both streams; the other's stdout must parse as JSON, so stderr is not mixed
 * in.
 */
export function readStatus(id: PlanCliId, { exit, stdout, stderr }: CommandResult): AuthPatch {
  if (diedOfOldProcessor(exit)) return failed('cpu-unsupported');
  return id === 'codex' ? readCodexStatus(`${stdout}\n${stderr}`) : readClaudeStatus(stdout);
}

function readClaudeStatus(output: string): AuthPatch {
  const status = parseJson(output);
  if (!isPlainRecord(status)) return failed('failed');
  const { loggedIn, authMethod, subscriptionType: plan } = status;
  // Only the boolean true counts: the string "true" reads as signed out, while output that is no
  // JSON object is an error.
  if (loggedIn !== true) return SIGNED_OUT;
  return {
    ...signedIn(
      typeof authMethod === 'string' ? authMethod : '',
      /claude\.?ai|oauth|subscription/i,
      /api.?key|console/i,
    ),
    plan: typeof plan === 'string' && /^[\w .-]{1,40}$/.test(plan) ? plan : null,
  };
}

function readCodexStatus(output: string): AuthPatch {
  // Must come first, since "Not logged in" also contains "logged in".
  if (/not logged in/i.test(output)) return SIGNED_OUT;
  return /logged in/i.test(output) ? signedIn(output, /chatgpt/i, /api key/i) : failed('failed');
}

function signedIn(text: string, subscription: RegExp, apiKey: RegExp): AuthPatch {
  // The subscription pattern wins when both match, and text that fits neither gives "other".
  const method = subscription.test(text) ? 'subscription' : apiKey.test(text) ? 'api-key' : 'other';
  return { ...SIGNED_OUT, state: 'signed-in', method };
}

export function readLoginLine(id: PlanCliId, line: string) {
  const text = line
    .replace(HYPERLINK, (_, fields: string) => `${fields.slice(fields.lastIndexOf(';') + 1)} `)
    .replace(CONTROL_SEQUENCE, '');
  const candidate = /https:\/\/[^\s"'<>]+/.exec(text)?.[0] ?? '';
  const address = candidate.length > MAX_ADDRESS_LENGTH ? '' : candidate.replace(/[.,;)]+$/, '');
  // An address may hold something that looks like a code.
  const deviceCode = /\b[A-Z\d]{4,5}-[A-Z\d]{4,6}\b/.exec(text.replace(/https?:\/\/\S+/g, ''))?.[0];
  // An address that is not one of this tool's sign-in pages is reported as null, so the caller
  // never gets to open it.
  return {
    address: isPlanAuthUrl(id, address) ? address : null,
    deviceCode: id === 'codex' ? (deviceCode ?? null) : null,
    promptsForCode: id === 'claude-code' && /paste code/i.test(text),
  };
}

export function signInFailure(id: PlanCliId, { exit, stdout, stderr }: CommandResult): AuthFailure {
  const output = `${stdout}\n${stderr}`;
  // Success outranks the text, which may mention a problem the tool got over.
  if (exit.code === 0) return 'none';
  if (diedOfOldProcessor(exit)) return 'cpu-unsupported';
  if (/git.?bash/i.test(output)) return 'shell-missing';
  // Asked only for codex; for the other tool such text falls through to the last line.
  if (id === 'codex' && BUSY_PORT.test(output)) return 'port-busy';
  return isNetworkFailure(output) ? 'network' : 'failed';
}
