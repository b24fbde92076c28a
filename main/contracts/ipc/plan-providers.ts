/*
 * Lists the plan tools and the actions on them, and reads requests, tool ids and pasted sign-in
 * codes. A request is first held to the schema version, then its action decides which of three
 * shapes it must have. A shape that does not fit falls through to the error at the end, while a
 * bad id or code throws the error of its own reader.
 */
import { hasExactKeys, isPlainRecord } from '../values/records.ts';
import { DESKTOP_IPC_SCHEMA_VERSION } from './envelope.ts';

/** The vendors' own command-line agents that a member may run on a plan of theirs. */
export const PLAN_CLI_IDS = ['claude-code', 'codex'] as const;
export type PlanCliId = (typeof PLAN_CLI_IDS)[number];

const PLAIN_ACTIONS = ['load', 'dismiss-reconnect', 'dismiss-limit'] as const;
const TOOL_ACTIONS = [
  'download',
  'cancel-download',
  'remove',
  'sign-in',
  'sign-in-device',
  'use-code',
  'open-sign-in-page',
  'cancel-sign-in',
  'sign-out',
] as const;

interface Versioned {
  readonly schemaVersion: typeof DESKTOP_IPC_SCHEMA_VERSION;
}
export type PlanProvidersRequest = Versioned &
  (
    | { readonly action: (typeof PLAIN_ACTIONS)[number] }
    | { readonly action: (typeof TOOL_ACTIONS)[number]; readonly id: PlanCliId }
    | { readonly action: 'submit-code'; readonly id: PlanCliId; readonly code: string }
  );

/**
 * Printable ASCII without the space, 4 to 2048 characters long.
 */
const SIGN_IN_CODE_PATTERN = /^[!-~]{4,2048}$/;

export function parsePlanCliId(value: unknown): PlanCliId {
  // `find` returns the listed constant, which gives the narrow type without a cast.
  const id = PLAN_CLI_IDS.find((known) => known === value);
  if (!id) throw new Error('Invalid plan tool');
  return id;
}

/** The code that a vendor's page shows, as a member pastes it. */
export function parsePlanAuthCode(value: unknown): string {
  // Trimmed before the test, so a pasted ` ab12 ` counts as `ab12`; a space inside still fails.
  const code = typeof value === 'string' ? value.trim() : '';
  if (!SIGN_IN_CODE_PATTERN.test(code)) throw new Error('Invalid sign-in code');
  return code;
}

export function parsePlanProvidersRequest(value: unknown): PlanProvidersRequest {
  if (isPlainRecord(value) && value.schemaVersion === DESKTOP_IPC_SCHEMA_VERSION) {
    // Compares the whole set of keys, so a `load` that also carries an `id` is refused, not
    // stripped.
    const has = (...keys: string[]) => hasExactKeys(value, ['schemaVersion', 'action', ...keys]);
    const schemaVersion = DESKTOP_IPC_SCHEMA_VERSION;
    const plain = PLAIN_ACTIONS.find((known) => known === value.action);
    if (plain && has()) return { schemaVersion, action: plain };
    const tool = TOOL_ACTIONS.find((known) => known === value.action);
    if (tool && has('id')) return { schemaVersion, action: tool, id: parsePlanCliId(value.id) };
    if (value.action === 'submit-code' && has('id', 'code')) {
      const id = parsePlanCliId(value.id);
      return { schemaVersion, action: value.action, id, code: parsePlanAuthCode(value.code) };
    }
  }
  throw new Error('Invalid plan provider request');
}
