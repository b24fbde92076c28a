/*
 * Holds the id schemas and small shared schemas from which the harness records are built. Each id
 * gets its own brand name, and the types further down are inferred from the schemas, so a changed
 * bound or brand is made in one place and reaches every record that uses it.
 */
import { z } from 'zod';
import { opaqueBrand, SchemaVersionSchema } from '../values/identifiers.ts';
import { UtcTimestampSchema } from '../values/times.ts';

/** Carried by every harness record and request. */
export const HARNESS_SCHEMA_VERSION = 1;
/** Announced in the harness's capabilities. */
export const HARNESS_CONTRACT_VERSION = 2;

const MAX_ID_LENGTH = 160;
/**
 * Handles need at least 16 where the other ids need 1, so a short id does not pass as a handle.
 */
const MIN_HANDLE_LENGTH = 16;

export const HarnessApprovalIdSchema = opaqueBrand<'HarnessApprovalId'>(1, MAX_ID_LENGTH);
export const HarnessMessageIdSchema = opaqueBrand<'HarnessMessageId'>(1, MAX_ID_LENGTH);
export const HarnessMessagePartIdSchema = opaqueBrand<'HarnessMessagePartId'>(1, MAX_ID_LENGTH);
export const HarnessQuestionIdSchema = opaqueBrand<'HarnessQuestionId'>(1, MAX_ID_LENGTH);
export const HarnessSessionIdSchema = opaqueBrand<'HarnessSessionId'>(1, MAX_ID_LENGTH);
export const HarnessTodoIdSchema = opaqueBrand<'HarnessTodoId'>(1, MAX_ID_LENGTH);
export const HarnessToolCallIdSchema = opaqueBrand<'HarnessToolCallId'>(1, MAX_ID_LENGTH);

// Handles stand for local files and folders: a path never leaves the main process.
export const OpaqueAttachmentHandleIdSchema = opaqueBrand<'OpaqueAttachmentHandleId'>(
  MIN_HANDLE_LENGTH,
  MAX_ID_LENGTH,
);
export const OpaqueWorkspaceFileReferenceIdSchema = opaqueBrand<'OpaqueWorkspaceFileReferenceId'>(
  MIN_HANDLE_LENGTH,
  MAX_ID_LENGTH,
);
export const OpaqueWorkspaceHandleIdSchema = opaqueBrand<'OpaqueWorkspaceHandleId'>(
  MIN_HANDLE_LENGTH,
  MAX_ID_LENGTH,
);

export type HarnessMessageId = z.infer<typeof HarnessMessageIdSchema>;
export type HarnessSessionId = z.infer<typeof HarnessSessionIdSchema>;
export type OpaqueAttachmentHandleId = z.infer<typeof OpaqueAttachmentHandleIdSchema>;
export type OpaqueWorkspaceFileReferenceId = z.infer<typeof OpaqueWorkspaceFileReferenceIdSchema>;
export type OpaqueWorkspaceHandleId = z.infer<typeof OpaqueWorkspaceHandleIdSchema>;

// Used in nearly every record, so made once.
export const schemaVersion = SchemaVersionSchema;
export const timestamp = UtcTimestampSchema;
/**
 * The key must still be present: null is accepted, a missing value is not.
 */
export const timestampOrNull = UtcTimestampSchema.nullable();
/**
 * Zero passes; -1, 1.5 and integers beyond the safe range fail.
 */
export const count = z.int().min(0);
