/*
 * Checks that a failure keeps its meaning as it passes through envelopes, plain texts and chains
 * of causes. Each code in the table is put through the envelope schema and then looked up by its
 * message alone, as happens once the engine has turned a failure into text. The later tables start
 * from foreign errors and loose wording, and expect a diagnostic cause or the reason shown in a
 * chat. The tests share only constants, so their order does not matter.
 */
import { expect, test } from 'vitest';
import { CAPABILITY_FAILURES, type CapabilityFailureCode } from './capability-failure-table.ts';
import {
  CapabilityFailure,
  CapabilityFailureEnvelopeSchema,
  capabilityDiagnosticCause,
  capabilityFailureUserSummary,
  safeCapabilityFailure,
} from './failures.ts';
import type { CapabilityDiagnostics } from './operation-diagnostics.ts';
import { toolArgumentError } from './tool-arguments.ts';
import { toolIssueReason } from './tool-issue-reason.ts';
import { capabilityFailurePresentation, toolOutcomeReason } from './tool-outcome.ts';

const codes = Object.keys(CAPABILITY_FAILURES) as CapabilityFailureCode[];
const diagnostics: CapabilityDiagnostics = {
  origin: 'capability_bridge',
  stage: 'capability_handler',
  cause: 'timeout',
  execution: 'unknown',
  recovery: 'inspect_operation_status',
};

test('every failure fits its envelope, and can be told from its text', () => {
  // A fixed count, so adding or dropping a code fails here until the number is changed with it.
  expect(codes).toHaveLength(56);
  for (const code of codes) {
    expect(
      CapabilityFailureEnvelopeSchema.parse(safeCapabilityFailure(new CapabilityFailure(code))),
    ).toMatchObject({
      error: { code },
    });
    const { message } = CAPABILITY_FAILURES[code];
    // Uses the same prefix test as capabilityFailureUserSummary, which takes the first code that
    // fits. If one message were `Not found.` and another `Not found. Try again.`, the longer text
    // would fit both and the table's order would decide; exactly one hit rules that out.
    expect(codes.filter((other) => message.startsWith(CAPABILITY_FAILURES[other].message))).toEqual([code]);
  }
});

test('an envelope tells nothing of the cause', () => {
  const failure = new CapabilityFailure('browser_page_timeout', diagnostics);
  const envelope = safeCapabilityFailure(failure);
  expect(envelope).toMatchObject({ schemaVersion: 2, ok: false, error: { diagnostics } });
  expect(CapabilityFailureEnvelopeSchema.safeParse(envelope).success).toBe(true);
  // The envelope's own version overrides the literal, which only gives the key a place in the
  // type. Without a version the second contract does not fit, and the first is strict and refuses
  // `diagnostics`.
  const { schemaVersion: _, ...unversioned } = { schemaVersion: 2, ...envelope };
  expect(CapabilityFailureEnvelopeSchema.safeParse(unversioned).success).toBe(false);
  expect(JSON.stringify(safeCapabilityFailure(new Error('password=1234'), 'cancelled'))).not.toContain(
    '1234',
  );
});

test('the member reads about a tool, not about its arguments', () => {
  const { message, recovery, summary } = CAPABILITY_FAILURES.browser_reference_stale;
  expect(capabilityFailureUserSummary(`${message} ${recovery}`)).toBe(summary);
  expect(capabilityFailureUserSummary(new CapabilityFailure('browser_reference_stale'))).toBe(summary);
  // Here the message itself is the summary, and the recovery advice after it is dropped. A text
  // that begins with no known message comes back unchanged.
  const plain = CAPABILITY_FAILURES.browser_page_timeout;
  expect(capabilityFailureUserSummary(`${plain.message} ${plain.recovery}`)).toBe(plain.message);
  expect(capabilityFailureUserSummary('ENOENT: no such file')).toBe('ENOENT: no such file');
});

// A DOMException has a numeric `code` that is no system code, so its name decides. `fetch failed`
// gives `network` only as a fallback: the search goes on into the cause, where ETIMEDOUT wins.
// Diagnostics come before the code's own entry, which is why `unavailable` gives `timeout`.
test.each([
  [new DOMException('Aborted', 'AbortError'), 'cancelled'],
  [AbortSignal.abort().reason, 'cancelled'],
  [new DOMException('Late', 'TimeoutError'), 'timeout'],
  [new TypeError('fetch failed', { cause: Object.assign(new Error(), { code: 'ECONNREFUSED' }) }), 'network'],
  [new TypeError('fetch failed', { cause: Object.assign(new Error(), { code: 'ETIMEDOUT' }) }), 'timeout'],
  [new TypeError('fetch failed', { cause: new Error('other side closed') }), 'network'],
  [Object.assign(new Error(), { code: 'ENOSPC' }), 'storage_failure'],
  [new CapabilityFailure('unavailable', diagnostics), 'timeout'],
  [new CapabilityFailure('permission_denied'), 'access_denied'],
  [new TypeError('x is not a function'), 'unknown'],
  [undefined, 'unknown'],
])('the cause of %s is %s', (error, cause) => {
  expect(capabilityDiagnosticCause(error)).toBe(cause);
});

// Near misses mark the edges of the rules: 403 counts as a status, but not inside `x4031`, and
// `workspace` changes the reason only when it stands before `not found`. In the argument error,
// the words `missing permission` must not outweigh `invalid`.
test.each([
  ['The request timed out', 'timeout'],
  ['spawn rg ENOENT', 'native_dependency'],
  ['spawn /opt/tool EACCES', 'native_launch'],
  ['Launch the app.\nIt was denied', 'unknown'],
  ['status 403 from the service', 'access'],
  ['order x4031', 'unknown'],
  ['The workspace folder was not found', 'workspace_unavailable'],
  ['not found: workspace', 'missing'],
  ['rate limited', 'temporary'],
  ['Invalid regular expression: /(/', 'invalid_pattern'],
  [toolArgumentError('bad "name"\n', [{ path: ['a', 0], message: 'missing permission' }]), 'invalid'],
  [CAPABILITY_FAILURES.skill_arguments_invalid.message, 'skill_arguments'],
  [CAPABILITY_FAILURES.skill_not_found.message, 'skill_selection'],
  [CAPABILITY_FAILURES.browser_tab_unavailable.message, 'missing'],
  ['browser_tab_unavailable', 'missing'],
])('%j is shown as %s', (text, reason) => {
  expect(toolIssueReason(text)).toBe(reason);
});

// The second argument counts when there is no code. The last line expects the same reason that
// CONNECTOR_FAILURE_REASONS gives for that code.
test('a code has its own reason before its words are read', () => {
  expect(toolOutcomeReason('connector_tool_disabled', 'timeout')).toBe('connector_personal_tool');
  expect(toolOutcomeReason(undefined, 'timeout')).toBe('timeout');
  expect(capabilityFailurePresentation('mailbox_sender_denied')).toEqual({ reason: 'connector_policy' });
});

test('a long line made to be slow is read as fast as any other', () => {
  // Each word starts a phrase that is never completed, repeated to between 900,000 and 1,500,000
  // characters. A pattern that searched on to the end from every repetition would take time that
  // grows with the square of the length.
  for (const word of ['workspace ', 'spawn rg ', 'ripgrep launch ']) {
    expect(toolIssueReason(word.repeat(100_000))).toBe('unknown');
  }
});
