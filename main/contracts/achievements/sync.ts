/*
 * Describes the messages that report earned achievements and return the account's unlocks, and
 * checks that a reply fits its request. The schemas judge each message by itself; answersRequest
 * adds the comparison that needs both. Requests accept only keys of the present catalogue, whereas
 * unlocks in a reply may carry any well-formed key.
 */
import { z } from 'zod';
import { areDistinct } from '../values/distinct.ts';
import { ACHIEVEMENT_KEY_PATTERN, ACHIEVEMENT_PRESENTATION_ORDER } from './keys.ts';
import { UuidSchema } from '../values/identifiers.ts';
import { SHA256_HEX_PATTERN } from '../values/text-forms.ts';
import { OffsetDateTimeSchema } from '../values/times.ts';

/** The first catalogue, whose achievements are earned once and select nothing. */
const LEGACY_ACHIEVEMENT_KEYS = [
  'first_task_complete',
  'human_in_loop',
  'workspace_ready',
  'reusable_by_design',
  'flow_architect',
  'skill_builder',
  'workflow_launched',
  'first_run',
  'first_tool',
  'first_permission',
  'first_file_read',
  'first_file_write',
  'first_shell_command',
  'first_web_search',
  'first_upload_used',
  'first_model_change',
  'first_connector',
  'first_skill',
  'tool_chain',
] as const;

/**
 * Shared by the items sent and the acknowledgements, so one reply has room to confirm a full
 * request.
 */
const MAX_ITEMS = 25;
const legacyKeys: ReadonlySet<string> = new Set(LEGACY_ACHIEVEMENT_KEYS);

const key = z.enum(ACHIEVEMENT_PRESENTATION_ORDER);
const digest = z.string().regex(SHA256_HEX_PATTERN);
const moment = OffsetDateTimeSchema.max(40);
/**
 * Spread into both the item and the acknowledgement, which keeps the fields that answersRequest
 * compares the same on both sides.
 */
const version = { key, version: z.int().positive(), payloadHash: digest };

/**
 * The catalogue version decides whether selectionId is needed. first_run passes in version 1 with
 * null or in version 2 with a digest; task_created passes only in version 2, since it is not a
 * legacy key.
 */
const AchievementSyncItemSchema = z
  .strictObject({
    ...version,
    ruleVersion: z.literal(1),
    earnedAt: moment,
    sourceClass: z.enum(['desktop_command', 'desktop_run']),
    catalogueVersion: z.union([z.literal(1), z.literal(2)]),
    selectionId: digest.nullable(),
  })
  .refine((item) =>
    item.catalogueVersion === 1
      ? item.selectionId === null && legacyKeys.has(item.key)
      : item.selectionId !== null,
  );

export const AchievementSyncRequestSchema = z
  .strictObject({
    operation: z.literal('sync'),
    protocolVersion: z.literal(2),
    organizationId: UuidSchema,
    items: z.array(AchievementSyncItemSchema).max(MAX_ITEMS),
    /** Also asks for the account's unlocks. */
    pull: z.boolean(),
  })
  .refine(
    ({ items }) =>
      areDistinct(items.map((item) => item.key)) &&
      areDistinct(items.map(({ selectionId }) => selectionId).filter((id) => id !== null)),
  );
export type AchievementSyncRequest = z.infer<typeof AchievementSyncRequestSchema>;

export const AchievementSyncResultSchema = z.strictObject({
  acknowledged: z.array(z.strictObject(version)).max(MAX_ITEMS),
  unlocks: z
    .array(
      z.strictObject({
        /** Newer catalogues may have keys that this version does not know. */
        key: z.string().regex(ACHIEVEMENT_KEY_PATTERN),
        unlockedAt: moment,
        earnedAt: moment.nullable(),
      }),
    )
    .max(256),
  hasMore: z.boolean(),
});
export type AchievementSyncResult = z.infer<typeof AchievementSyncResultSchema>;

/** Whether the reply confirms only what was sent, each once and in the version sent. */
export function answersRequest(result: AchievementSyncResult, { items }: AchievementSyncRequest): boolean {
  // Keys are unique in a valid request, so no item overwrites another in this map.
  const sent = new Map(items.map((item) => [item.key, item]));
  return (
    areDistinct(result.acknowledged.map((entry) => entry.key)) &&
    areDistinct(result.unlocks.map((unlock) => unlock.key)) &&
    result.acknowledged.every((entry) => {
      // An unknown key yields undefined, which equals no version number, so the reply is refused
      // before payloadHash is read. Items left unacknowledged are no error.
      const item = sent.get(entry.key);
      return item?.version === entry.version && item.payloadHash === entry.payloadHash;
    })
  );
}
