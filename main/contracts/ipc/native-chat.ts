/*
 * Defines the requests of a native chat and turns an unknown value into a typed one. The `kind` of
 * a request picks its strict schema, and the field groups that several kinds share are spread into
 * them. A file sent in pieces takes a `begin`, then `write` requests with offsets, then `finish`
 * or `cancel`; these name the upload by its id, but each request is judged by itself and the order
 * is not checked here. Requests and uploads pass through `parsed`, which gives one kind of error
 * for whatever fails.
 */
import { z } from 'zod';
import { isMemoryFactName, isMemoryProjectId } from '../agents/memory-facts.ts';
import { MAX_CHAT_ATTACHMENT_BYTES } from '../media/types.ts';
import { areDistinct } from '../values/distinct.ts';
import { OrganizationIdSchema, TaskIdSchema } from '../values/identifiers.ts';
import { HarnessSessionIdSchema, OpaqueAttachmentHandleIdSchema } from '../harness/identifiers.ts';
import { parseProjectFilePath } from '../product-api/projects/values.ts';
import { MIME_TYPE_PATTERN } from './fields.ts';

/** The most bytes of a file that one request brings. */
export const NATIVE_CHAT_CHUNK_BYTES = 256 * 1024;
export const NATIVE_CHAT_FILE_BYTES = MAX_CHAT_ATTACHMENT_BYTES;

const MAX_FILES = 20;
/**
 * The form of a version 4 UUID in either case: the third group starts with 4, the fourth with 8,
 * 9, a or b.
 */
const UPLOAD_ID_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i;

/**
 * The message is fixed and no cause is passed on, so the error tells nothing of the value that
 * failed.
 */
export class NativeChatContractError extends Error {
  override readonly name = 'NativeChatContractError';

  constructor() {
    super('The native chat request is invalid.');
  }
}

/** Raised by whoever carries out a request of a chat. */
export class DesktopChatProductActionError extends Error {
  override readonly name = 'DesktopChatProductActionError';
  readonly code: 'invalid_request' | 'permission_denied' | 'not_authenticated' | 'unavailable';

  /**
   * The message is the same for each code, so a caller has to tell the cases apart by `code`. A
   * cause can travel in `options`.
   */
  constructor(code: DesktopChatProductActionError['code'], options?: ErrorOptions) {
    super('The native chat action is unavailable.', options);
    this.code = code;
  }
}

/**
 * The pattern refuses control characters, line breaks and tabs among them, and `\P{Cc}` needs the
 * `u` flag to be read as a property.
 */
function text(longest: number) {
  return z
    .string()
    .min(1)
    .max(longest)
    .regex(/^\P{Cc}*$/u);
}

const organization = { organizationId: OrganizationIdSchema };
const chat = { ...organization, sessionId: HarnessSessionIdSchema };
const upload = { uploadId: z.string().regex(UPLOAD_ID_PATTERN) };
/**
 * Bounds both the size of a whole file and the offset of a chunk. Both may be 0: an empty file,
 * and the first chunk.
 */
const byteCount = z.int().min(0).max(NATIVE_CHAT_FILE_BYTES);
/**
 * The display name has to be a bare name and not a path: `a/b.txt`, `a\b.txt` and `..` are
 * refused, while `..a` passes.
 */
const file = {
  displayName: text(255).refine((name) => !/[/\\]/.test(name) && name !== '.' && name !== '..'),
  mimeType: text(255).regex(MIME_TYPE_PATTERN),
  byteSize: byteCount,
};
const link = { href: text(4096) };
/**
 * Also serves as the form of `workflowId` in `reject-memory-fact`, so a change here touches both
 * fields.
 */
const projectId = z.string().refine(isMemoryProjectId);

/**
 * Each member is strict, so a field that belongs to another kind refuses the request instead of
 * being dropped. A new kind needs its own literal, since the union finds the schema by it.
 */
const NativeChatRequestSchema = z.discriminatedUnion('kind', [
  /** A link in a task's comments. */
  z.strictObject({ kind: z.literal('resolve-task-file'), taskId: TaskIdSchema, ...link }),
  z.strictObject({
    kind: z.literal('resolve-project-file'),
    projectId,
    path: z
      .unknown()
      .transform((path) => parseProjectFilePath(path))
      .refine((path) => path.length > 0),
  }),
  z.strictObject({ kind: z.literal('open-url'), url: text(4096) }),
  /** Files that the window can name on this computer. */
  z.strictObject({
    kind: z.literal('disk'),
    ...organization,
    files: z
      .array(z.strictObject({ ...file, path: text(32_768) }))
      .min(1)
      .max(MAX_FILES),
  }),
  /** The file that follows chunk by chunk. */
  z.strictObject({ kind: z.literal('begin'), ...organization, ...file }),
  z.strictObject({
    kind: z.literal('write'),
    ...organization,
    ...upload,
    offset: byteCount,
    bytes: z
      .instanceof(Uint8Array)
      .refine(({ byteLength }) => byteLength >= 1 && byteLength <= NATIVE_CHAT_CHUNK_BYTES),
  }),
  z.strictObject({ kind: z.literal('finish'), ...organization, ...upload }),
  z.strictObject({ kind: z.literal('cancel'), ...organization, ...upload }),
  z.strictObject({
    kind: z.literal('release'),
    ...organization,
    attachmentHandleIds: z.array(OpaqueAttachmentHandleIdSchema).min(1).max(MAX_FILES).refine(areDistinct),
  }),
  z.strictObject({
    kind: z.literal('resolve-markdown-image'),
    ...organization,
    source: z.discriminatedUnion('kind', [
      z.strictObject({ kind: z.literal('document'), attachmentHandleId: OpaqueAttachmentHandleIdSchema }),
      z.strictObject({ kind: z.literal('session'), sessionId: HarnessSessionIdSchema }),
    ]),
    ...link,
  }),
  /** Takes back what a chat saved to a project's memory. */
  z.strictObject({
    kind: z.literal('reject-memory-fact'),
    ...chat,
    projectId,
    workflowId: projectId.nullable(),
    name: z.string().refine(isMemoryFactName),
  }),
  /** A link in a chat's messages. */
  z.strictObject({ kind: z.literal('resolve-file'), ...chat, ...link }),
  z.strictObject({ kind: z.literal('save-export'), ...chat }),
]);
const NativeChatUploadSchema = z.strictObject(upload);

export type NativeChatRequest = z.infer<typeof NativeChatRequestSchema>;
export type NativeChatUpload = z.infer<typeof NativeChatUploadSchema>;

export function parseNativeChatRequest(value: unknown): NativeChatRequest {
  return parsed(NativeChatRequestSchema, value);
}

export function parseNativeChatUpload(value: unknown): NativeChatUpload {
  return parsed(NativeChatUploadSchema, value);
}

/** What came of taking back a saved fact. */
export function parseMemoryFactRejection(value: unknown): 'rejected' | 'already_removed' {
  // Throws the same error as the schemas, so callers meet one error class whichever reader they
  // use.
  if (value !== 'rejected' && value !== 'already_removed') throw new NativeChatContractError();
  return value;
}

function parsed<Value>(schema: { parse(value: unknown): Value }, value: unknown): Value {
  try {
    return schema.parse(value);
  } catch {
    // Catches everything, not just Zod's own errors: `parseProjectFilePath` runs inside a
    // transform, and an exception thrown there would leave Zod unchanged.
    throw new NativeChatContractError();
  }
}
