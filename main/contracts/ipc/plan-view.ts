/*
 * Reads the state of the plan tools for display: the download and sign-in of each, with a notice
 * to reconnect and one of a nearing limit, either of which may be null. The record readers check
 * each field alone; the functions around them then compare fields with one another.
 * `parsePlanProvidersView` draws all of it together, so one bad snapshot refuses the whole view.
 */
import { nullable } from '../values/field-kit.ts';
import {
  boundedText,
  choice,
  flag,
  invalid,
  listOf,
  strictRecord,
  wholeNumber,
} from '../values/strict-records.ts';
import { OPAQUE_ID_PATTERN } from '../values/text-forms.ts';
import { openRecord } from './open-record.ts';
import { parsePlanCliId, PLAN_CLI_IDS } from './plan-providers.ts';
import { isPlanAuthUrl } from './plan-sign-in-pages.ts';

const VIEW = 'plan providers';
const TOOL = 'plan tool status';
const AUTH = 'plan sign-in status';
/**
 * 1,073,741,824 bytes. `downloadedBytes` needs no cap of its own, because it may not exceed
 * `totalBytes`.
 */
const MAX_TOOL_BYTES = 1024 ** 3;

/**
 * Strict, so an unknown field refuses the snapshot, whereas the open records further down leave
 * extras behind. The version is three plain numbers, as in `1.2.3`; a suffix such as `-beta`
 * fails.
 */
const readTool = strictRecord(TOOL, {
  /** Grows with every change, like that of the sign-in. */
  revision: wholeNumber(TOOL),
  id: parsePlanCliId,
  version: boundedText(TOOL, 64, 5, /^\d+\.\d+\.\d+$/),
  state: choice(TOOL, [
    'unsupported',
    'not-downloaded',
    'downloading',
    'verifying',
    'installing',
    'ready',
    'paused',
    'error',
  ]),
  downloadedBytes: wholeNumber(TOOL),
  totalBytes: wholeNumber(TOOL, 0, MAX_TOOL_BYTES),
  failure: choice(TOOL, ['none', 'download', 'integrity', 'signature', 'disk-space', 'unsupported']),
  /** A chat or task runs the tool now. */
  inUse: flag(TOOL),
});
export type PlanCliSnapshot = ReturnType<typeof readTool>;

export function parsePlanCliSnapshot(value: unknown): PlanCliSnapshot {
  const tool = readTool(value);
  // Equal counts pass, as at the end of a download; with a total of 0 only 0 downloaded bytes fit.
  if (tool.downloadedBytes > tool.totalBytes) throw invalid(TOOL);
  return tool;
}

/**
 * The address is merely bounded text at this stage. Which hosts are allowed depends on `id`, so
 * that test waits until the whole record is read.
 */
const readAuth = strictRecord(AUTH, {
  revision: wholeNumber(AUTH),
  id: parsePlanCliId,
  state: choice(AUTH, ['unknown', 'signed-out', 'signing-in', 'signed-in', 'error']),
  method: choice(AUTH, ['none', 'subscription', 'api-key', 'other']),
  /** The plan's name as the tool tells it. */
  plan: nullable(boundedText(AUTH, 40, 1, /^[\w .-]+$/)),
  authorizationUrl: nullable(boundedText(AUTH, 4096)),
  deviceCode: nullable(boundedText(AUTH, 24, 4, /^[A-Z\d-]+$/)),
  /** The tool waits for a code that the member pastes. */
  acceptsCode: flag(AUTH),
  failure: choice(AUTH, [
    'none',
    'tool-missing',
    'no-account',
    'timeout',
    'failed',
    'shell-missing',
    'network',
    'cpu-unsupported',
    'port-busy',
  ]),
});
export type PlanAuthSnapshot = ReturnType<typeof readAuth>;

export function parsePlanAuthSnapshot(value: unknown): PlanAuthSnapshot {
  const auth = readAuth(value);
  // The hosts are looked up by the snapshot's own id, so a page of one vendor is refused for the
  // tool of the other. Null means that there is no page and skips the test.
  if (auth.authorizationUrl !== null && !isPlanAuthUrl(auth.id, auth.authorizationUrl)) throw invalid(AUTH);
  return auth;
}

/**
 * Names a chat or a task, or is null; no rule here ties the two fields that use it to each other.
 */
const owner = nullable(boundedText(VIEW, 128, 1, OPAQUE_ID_PATTERN));

/** A chat or task needed a plan that is not ready here. */
const parseReconnect = openRecord(VIEW, {
  id: parsePlanCliId,
  reason: choice(VIEW, ['sign-in', 'unavailable']),
  sessionId: owner,
  taskId: owner,
  sequence: wholeNumber(VIEW, 1),
});

/** A plan nears a limit of its vendor. */
const parseLimit = openRecord(VIEW, {
  id: parsePlanCliId,
  window: choice(VIEW, ['five-hour', 'weekly', 'other']),
  usedPercent: nullable(wholeNumber(VIEW, 0, 100)),
  resetsAt: nullable((value) => {
    // `Date.parse` gives NaN for text it cannot read. The text itself is kept, not a `Date`.
    if (typeof value !== 'string' || Number.isNaN(Date.parse(value))) throw invalid(VIEW);
    return value;
  }),
  sequence: wholeNumber(VIEW, 1),
});

const readProvider = openRecord(VIEW, {
  id: parsePlanCliId,
  /** The organization offers this plan. */
  permitted: flag(VIEW),
  tool: parsePlanCliSnapshot,
  auth: parsePlanAuthSnapshot,
});

export const parsePlanProvidersView = openRecord(VIEW, {
  providers: listOf(VIEW, PLAN_CLI_IDS.length, (value) => {
    const provider = readProvider(value);
    // The id stands in three places and all must agree, or the state of one tool could appear
    // under the name of the other.
    if (provider.tool.id !== provider.id || provider.auth.id !== provider.id) throw invalid(VIEW);
    return provider;
  }),
  reconnect: nullable(parseReconnect),
  limit: nullable(parseLimit),
});
export type PlanProvidersView = ReturnType<typeof parsePlanProvidersView>;
