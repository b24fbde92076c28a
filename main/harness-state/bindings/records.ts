/*
 * Defines how chats and a few side facts about them are kept as organization records: their
 * namespaces, schema versions and state keys. A stored chat goes through `decode`, which lays the
 * defaults of its version over it, and then through `parseStoredBinding`, which the store also
 * runs on values about to be saved. The side records hold one small value per key.
 */
import { z } from 'zod';
import { HarnessSessionBindingSchema, type HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import { HarnessSessionIdSchema, timestampOrNull } from '../../contracts/harness/identifiers.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { firstVersionCodec, OrganizationRecords } from '../../local-data/device-records.ts';
import { sha256 } from '../../support/digest.ts';

const UNSUPPORTED = 'Unsupported harness binding schema.';

/** What each older version did not know yet. */
const UPGRADES: ReadonlyMap<number, object> = new Map([
  [
    1,
    {
      parentSessionId: null,
      lifecycle: 'active',
      revertedMessageId: null,
      lastUsedAt: null,
      archivedAt: null,
    },
  ],
  [2, { lastUsedAt: null }],
  [3, {}],
]);

/** `lastStopAt` is an older name for the last use: it is read, and never written. */
export function parseStoredBinding(value: unknown): HarnessSessionBinding {
  if (!isPlainRecord(value)) throw new TypeError(UNSUPPORTED);
  // Taken out before the schema sees the rest, then folded in below: with `lastStopAt` at 10:00
  // and `lastUsedAt` null, the chat comes out as last used at 10:00.
  const { lastStopAt = null, ...rest } = value;
  const binding = HarnessSessionBindingSchema.parse(rest);
  return { ...binding, lastUsedAt: later(binding.lastUsedAt, timestampOrNull.parse(lastStopAt)) };
}

export function later<Time extends string>(left: Time | null, right: Time | null): Time | null {
  // Compares the strings themselves, which gives the order in time only while both have the same
  // format and zone. Null loses to a time, and two nulls give null.
  return left === null || (right !== null && right > left) ? right : left;
}

export const bindingRecords = new OrganizationRecords<HarnessSessionBinding>('harness-sessions', {
  schemaVersion: 3,
  remembers: true,
  encode: (binding) => binding,
  decode(value, version) {
    const upgrade = UPGRADES.get(version);
    if (!upgrade || !isPlainRecord(value)) throw new TypeError(UNSUPPORTED);
    // The upgrade is spread last, so it wins over a field of the same name in the old value.
    return parseStoredBinding({ ...value, ...upgrade });
  },
});

export const taskOrigins = new OrganizationRecords(
  'harness-task-origins',
  firstVersionCodec(z.object({ sessionId: HarnessSessionIdSchema }), 'Unsupported task origin schema.'),
);

const RetryVisibilitySchema = z.object({ launch: z.string().min(1).max(512), enabled: z.boolean() });
/** Whether the agent of one launch is offered the tool that schedules a retry. */
export type RetryVisibility = z.infer<typeof RetryVisibilitySchema>;

export const retryVisibilities = new OrganizationRecords(
  'harness-task-retry-visibility',
  firstVersionCodec(RetryVisibilitySchema, 'Unsupported task retry visibility schema.'),
);

export const inlineUiMarks = new OrganizationRecords(
  'harness-inline-ui',
  firstVersionCodec(z.literal(true), 'Unsupported inline UI schema.'),
);

export const memoryOffMarks = new OrganizationRecords(
  'harness-memory-off',
  firstVersionCodec(z.literal(true), 'Unsupported memory schema.'),
);

export function bindingStateKey(sessionId: string): string {
  // Bindings, retry visibility and both marks share this key; their namespaces keep them apart.
  return `session_${sha256(`ostrel-harness-session\0${sessionId}`)}`;
}

export function taskOriginStateKey(taskId: string): string {
  return `task_${sha256(`ostrel-harness-task-origin\0${taskId}`)}`;
}
