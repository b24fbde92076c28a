/*
 * Describes the files, workspaces and previews that pass over the bridge. Files and folders are
 * named by opaque handles and a display name, not by a path. A picked attachment's handle goes
 * into a prepare request; the prepared preview has a handle of its own, which the read and close
 * requests then use. Chunks carry bytes as base64 text, and the limits below bound both the single
 * fields and the whole.
 */
import { z } from 'zod';
import {
  count,
  OpaqueAttachmentHandleIdSchema,
  OpaqueWorkspaceHandleIdSchema,
  schemaVersion,
} from '../harness/identifiers.ts';
import { workspaceRequests } from '../harness/workspaces.ts';
import { base64Text } from '../media/base64.ts';
import { MAX_CHAT_ATTACHMENT_BYTES } from '../media/types.ts';
import { opaqueBrand, OrganizationIdSchema } from '../values/identifiers.ts';
import { trimmedText } from '../values/trimmed-text.ts';

/**
 * Bounds the picked list and the release request alike, so one request can release a full
 * selection.
 */
export const RUNTIME_BRIDGE_MAX_NATIVE_ATTACHMENTS = 20;
export const RUNTIME_BRIDGE_MAX_NATIVE_ATTACHMENT_BYTES = MAX_CHAT_ATTACHMENT_BYTES;
export const RUNTIME_BRIDGE_MAX_ARTIFACT_PREVIEW_CHUNK_BYTES = 262_144;
export const RUNTIME_BRIDGE_MAX_ARTIFACT_PREVIEW_BYTES = MAX_CHAT_ATTACHMENT_BYTES;
export const RUNTIME_BRIDGE_MAX_ARTIFACT_PREVIEW_TEXT_CHARS = 524_288;
/** A prepared preview's JSON text: the longest text, and room for what stands around it. */
const MAX_PREVIEW_CHARS = RUNTIME_BRIDGE_MAX_ARTIFACT_PREVIEW_TEXT_CHARS + 65_536;

/**
 * Takes a bare type and subtype. Parameters are refused, since "text/plain; charset=utf-8" has a
 * semicolon and a space that the pattern lacks. An over-long text stops before the pattern runs.
 */
export const RuntimeBridgeArtifactPreviewMimeTypeSchema = z
  .string()
  .max(128, { abort: true })
  .regex(/^[A-Za-z\d][\w!#$&^.+-]*\/[A-Za-z\d][\w!#$&^.+-]*$/);

const fileFields = {
  displayName: trimmedText(255),
  mimeType: RuntimeBridgeArtifactPreviewMimeTypeSchema,
  byteSize: count.max(MAX_CHAT_ATTACHMENT_BYTES),
};

/** A file that the member picked on this computer. */
export const RuntimeBridgeNativeAttachmentSelectionSchema = z.strictObject({
  schemaVersion,
  attachmentHandleId: OpaqueAttachmentHandleIdSchema,
  ...fileFields,
});

export const RuntimeBridgeNativeAttachmentSelectionListSchema = z
  .array(RuntimeBridgeNativeAttachmentSelectionSchema)
  .max(RUNTIME_BRIDGE_MAX_NATIVE_ATTACHMENTS)
  .superRefine((selections, context) => {
    // Reports each repeat at its own index and goes on: three equal handles give issues at 1 and
    // 2.
    const seen = new Set<string>();
    for (const [index, { attachmentHandleId }] of selections.entries()) {
      if (seen.has(attachmentHandleId)) {
        context.addIssue({
          code: 'custom',
          path: [index, 'attachmentHandleId'],
          message: 'Native attachment selections must contain unique opaque handles.',
        });
      }
      seen.add(attachmentHandleId);
    }
  });

export const RuntimeBridgeAttachmentReleaseRequestSchema = z.strictObject({
  schemaVersion,
  organizationId: OrganizationIdSchema,
  attachmentHandleIds: z
    .array(OpaqueAttachmentHandleIdSchema)
    .min(1)
    .max(RUNTIME_BRIDGE_MAX_NATIVE_ATTACHMENTS),
});

export const RuntimeBridgeWorkspaceSelectionSchema = z.strictObject({
  workspaceHandleId: OpaqueWorkspaceHandleIdSchema,
  displayName: trimmedText(255),
});

/** The colour stays as it was sent. */
export const RuntimeBridgeWorkspaceSaveRequestSchema = workspaceRequests.save.extend({
  color: z.string().regex(/^#[\da-f]{6}$/i),
});

export const RuntimeBridgeArtifactPreviewHandleIdSchema = opaqueBrand<'RuntimeBridgeArtifactPreviewHandleId'>(
  1,
  160,
);
const preview = { schemaVersion, previewHandleId: RuntimeBridgeArtifactPreviewHandleIdSchema };

export const RuntimeBridgeArtifactPrepareRequestSchema = z.strictObject({
  schemaVersion,
  attachmentHandleId: OpaqueAttachmentHandleIdSchema,
});
/**
 * Offsets count from 0 and a read asks for at least one byte. At full length, a file of 600,000
 * bytes takes three reads, at 0, 262,144 and 524,288.
 */
export const RuntimeBridgeArtifactReadRequestSchema = z.strictObject({
  ...preview,
  offset: count,
  length: z.int().min(1).max(RUNTIME_BRIDGE_MAX_ARTIFACT_PREVIEW_CHUNK_BYTES),
});
export const RuntimeBridgeArtifactHandleRequestSchema = z.strictObject(preview);

const truncated = z.boolean();
const line = z.string().max(4096);

/**
 * The binary kind names its medium and holds no bytes. The unsupported kind gives a reason in
 * place of content, so a preview that cannot be shown is still a valid answer.
 */
export const RuntimeBridgeArtifactPreviewContentSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('binary'), media: z.enum(['image', 'pdf']) }),
  z.strictObject({
    kind: z.literal('document'),
    paragraphs: z.array(z.string().max(8192)).max(1000),
    truncated,
  }),
  z.strictObject({
    kind: z.literal('presentation'),
    slides: z
      .array(
        z.strictObject({
          number: z.int().min(1),
          title: z.string().max(1024).nullable(),
          lines: z.array(line).max(500),
        }),
      )
      .min(1)
      .max(100),
    truncated,
  }),
  z.strictObject({
    kind: z.literal('spreadsheet'),
    sheets: z
      .array(
        z.strictObject({
          name: trimmedText(128),
          rows: z.array(z.array(line).max(50)).max(200),
          truncated,
        }),
      )
      .min(1)
      .max(20),
    truncated,
  }),
  z.strictObject({
    kind: z.literal('text'),
    language: z.enum(['json', 'markdown', 'plain', 'source', 'yaml']),
    text: z.string().max(RUNTIME_BRIDGE_MAX_ARTIFACT_PREVIEW_TEXT_CHARS),
    truncated,
  }),
  z.strictObject({
    kind: z.literal('unsupported'),
    reasonCode: z.enum([
      'html-requires-isolation',
      'invalid-content',
      'preview-too-large',
      'unsupported-format',
    ]),
  }),
]);

/**
 * The field limits alone would allow far more: 1000 paragraphs of 8192 characters come to over
 * eight million. The JSON text is therefore held to 524,288 + 65,536 = 589,824 characters. Escapes
 * count, so a text of 524,288 line breaks doubles in length and is refused.
 */
export const RuntimeBridgePreparedArtifactPreviewSchema = z
  .strictObject({ ...preview, ...fileFields, content: RuntimeBridgeArtifactPreviewContentSchema })
  .refine(({ content }) => JSON.stringify(content).length <= MAX_PREVIEW_CHARS, {
    path: ['content'],
    error: 'Artifact preview content is too large.',
  });

// The base64 text of a full chunk has room for two bytes more than the chunk.
export const RuntimeBridgeArtifactPreviewChunkBase64Schema = base64Text(
  RUNTIME_BRIDGE_MAX_ARTIFACT_PREVIEW_CHUNK_BYTES,
).refine((text) => {
  // "==" is tested first, because such a text also ends in "=".
  const padding = text.endsWith('==') ? 2 : text.endsWith('=') ? 1 : 0;
  // Four characters hold three bytes, less the padding. With 349,528 characters the product is
  // 262,146: "==" brings it to 262,144, which fits, and a single "=" to 262,145, which does not.
  // The sum presumes a length that is a multiple of four.
  return (text.length / 4) * 3 - padding <= RUNTIME_BRIDGE_MAX_ARTIFACT_PREVIEW_CHUNK_BYTES;
}, 'Artifact preview chunk is too large.');

export const RuntimeBridgeArtifactPreviewChunkSchema = z.strictObject({
  ...preview,
  offset: count,
  bytesBase64: RuntimeBridgeArtifactPreviewChunkBase64Schema,
  /** The chunk ends the file. */
  eof: z.boolean(),
});
