// The requests that an agent's command sends to the data broker, and their answers.
import { z } from 'zod';
import { isNamespace } from '../cloud/local-data.ts';
import { OpaqueIdSchema, SHA256_HEX_PATTERN } from '../values/text-forms.ts';
import { utcTimestampPattern } from '../values/times.ts';
import { BROKER_ERRORS, decodeLogicalUri, STALE_REASONS, type BrokerErrorCode } from './data-broker.ts';

/**
 * Shared by requests, answers and errors, so a new version number changes the whole exchange
 * together.
 */
const schemaVersion = z.literal(1);
const ObjectTypeSchema = z.string().max(64).refine(isNamespace);
const LogicalUriSchema = z
  .string()
  .refine((text) => decodeLogicalUri(text) !== null, 'Expected a canonical Ostrel logical URI.');

/**
 * `operation` picks the shape, and a key of another shape is refused: a `read` with an
 * `objectType` fails. For `list` and `grep` that key must be present, as a type or as null. The
 * 512 in the pattern is written apart from maximumPatternCharacters in the default limits, so a
 * change to one does not move the other.
 */
export const BrokerRequestSchema = z.discriminatedUnion('operation', [
  z.strictObject({ schemaVersion, operation: z.literal('status') }),
  z.strictObject({ schemaVersion, operation: z.literal('list'), objectType: ObjectTypeSchema.nullable() }),
  z.strictObject({ schemaVersion, operation: z.literal('read'), logicalUri: LogicalUriSchema }),
  z.strictObject({
    schemaVersion,
    operation: z.literal('grep'),
    pattern: z.string().regex(/^[^\0\r\n]{1,512}$/, 'Search pattern must be one text line.'),
    ignoreCase: z.boolean(),
    fixedStrings: z.boolean(),
    objectType: ObjectTypeSchema.nullable(),
  }),
]);

/**
 * A reason goes with `stale` alone, and is required there; `complete` with a reason is refused.
 */
const ProjectionStatusSchema = z.discriminatedUnion('state', [
  z.strictObject({ state: z.enum(['building', 'complete']) }),
  z.strictObject({ state: z.literal('stale'), reason: z.enum(STALE_REASONS) }),
]);

const SnapshotSchema = z.strictObject({
  generationId: OpaqueIdSchema,
  snapshotRevision: z.string().regex(SHA256_HEX_PATTERN),
  createdAt: z.string().regex(utcTimestampPattern),
  status: ProjectionStatusSchema,
});

const ReferenceSchema = z.strictObject({
  logicalUri: LogicalUriSchema,
  objectType: ObjectTypeSchema,
  id: OpaqueIdSchema,
  revision: z.int().positive(),
});
const MatchSchema = ReferenceSchema.extend({ lineNumber: z.int().positive(), lineText: z.string() });

/**
 * The `const` parameter keeps the operation a literal type, by which the union below tells its
 * answers apart. Extending the result keeps it strict.
 */
function answerTo<const Operation extends string>(operation: Operation) {
  return z.strictObject({
    schemaVersion,
    ok: z.literal(true),
    operation: z.literal(operation),
    snapshot: SnapshotSchema,
  });
}

/**
 * `truncated` is given in every list and grep answer, while `partlySearched` is either true or
 * left out, since false is refused.
 */
export const BrokerAnswerSchema = z.discriminatedUnion('operation', [
  answerTo('status'),
  answerTo('list').extend({ records: z.array(ReferenceSchema), truncated: z.boolean() }),
  answerTo('read').extend({ document: ReferenceSchema.extend({ content: z.string() }) }),
  answerTo('grep').extend({
    matches: z.array(MatchSchema),
    truncated: z.boolean(),
    /** There was more text than one search reads. Another pattern changes nothing about that, a type does. */
    partlySearched: z.literal(true).optional(),
  }),
]);

/**
 * A plain union, because a failure has no `operation` to choose by; `ok` separates the two sides.
 */
export const BrokerResponseSchema = z.union([
  BrokerAnswerSchema,
  z.strictObject({
    schemaVersion,
    ok: z.literal(false),
    error: z.strictObject({
      code: z.enum(Object.keys(BROKER_ERRORS) as BrokerErrorCode[]),
      message: z.string().min(1).max(256),
    }),
  }),
]);

export type BrokerRequest = z.infer<typeof BrokerRequestSchema>;
export type BrokerAnswer = z.infer<typeof BrokerAnswerSchema>;
export type BrokerSnapshot = z.infer<typeof SnapshotSchema>;
export type BrokerSearchMatch = z.infer<typeof MatchSchema>;
export type ProjectionStatus = z.infer<typeof ProjectionStatusSchema>;

/** As the command prints a match; the broker counts its output bound in these lines. */
export function matchLine({ logicalUri, lineNumber, lineText }: BrokerSearchMatch): string {
  return `${logicalUri}:${lineNumber}:${lineText}\n`;
}
