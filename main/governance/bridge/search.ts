import { z } from 'zod';
import { LocalSearchProgressSchema } from '../../contracts/agents/search-progress.ts';
import { ChatIdSchema, SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { PathSchema, text } from '../records/fields.ts';

/** The most that the JSON text of one saved checkpoint may take. */
export const SEARCH_CHECKPOINT_BYTES = 786_432;

const MAX_ENTRIES = 50_000;
const position = z.int().min(0).max(MAX_ENTRIES);
const warnings = z.array(z.string().max(300)).max(32);

export const SearchQuerySchema = z.strictObject({
  pattern: text(512),
  path: PathSchema,
  include: z.string().max(512).exactOptional(),
  /** True for a search of contents, false for one of names. */
  contents: z.boolean(),
});
export type SearchQuery = z.infer<typeof SearchQuerySchema>;

/** The saved progress of one search. */
export const SearchCheckpointSchema = z.strictObject({
  version: z.literal(1),
  directory: PathSchema,
  /** The stamp of the tool policy; under another one the search starts afresh. */
  policy: z.string().max(128),
  query: SearchQuerySchema,
  root: PathSchema.nullable(),
  rootIsFile: z.boolean(),
  queue: z.array(PathSchema).max(MAX_ENTRIES),
  seen: z.array(PathSchema).max(MAX_ENTRIES),
  cursor: position,
  enumerated: z.boolean(),
  candidates: z.array(z.strictObject({ path: PathSchema, mtime: z.number() })).max(MAX_ENTRIES),
  nextFile: position,
  results: z.array(z.string().max(6200)).max(101),
  warnings,
  bytes: z.int().min(0).max(134_217_728),
  progress: LocalSearchProgressSchema,
  finished: z.boolean(),
  /** One for each call that was answered, so that a repeated call gets the same answer. */
  receipts: z
    .array(
      z.strictObject({
        call: z.string().max(128),
        revision: z.int().positive(),
        count: z.int().min(0).max(101),
        progress: LocalSearchProgressSchema,
        warnings,
        finished: z.boolean(),
      }),
    )
    .max(64),
});
export type SearchCheckpoint = z.infer<typeof SearchCheckpointSchema>;

/** Saves with a revision and a checkpoint, loads with neither. */
export const SearchCheckpointRequestSchema = z
  .strictObject({
    action: z.literal('local_search.checkpoint'),
    sessionId: ChatIdSchema,
    operation: z.string().regex(SHA256_HEX_PATTERN),
    expectedRevision: z.int().min(0).exactOptional(),
    checkpoint: SearchCheckpointSchema.exactOptional(),
  })
  .refine(
    ({ expectedRevision, checkpoint }) => (expectedRevision === undefined) === (checkpoint === undefined),
    'A checkpoint is saved with the revision that it replaces.',
  );
export type SearchCheckpointRequest = z.infer<typeof SearchCheckpointRequestSchema>;

export const SearchCheckpointResponseSchema = z
  .strictObject({ revision: z.int().positive(), checkpoint: SearchCheckpointSchema })
  .nullable();
export type SearchCheckpointResponse = z.infer<typeof SearchCheckpointResponseSchema>;
