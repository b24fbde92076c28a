/*
 * Checks attachment records with zod on their way into and out of the organization's records. The
 * same copy fields describe the attached file and the resources of its preview bundle, so one
 * verifier can serve both. Encoding and decoding use one schema, which makes its limits hold for
 * stored and new records alike.
 */
import { z } from 'zod';
import { HarnessSessionIdSchema } from '../../contracts/harness/identifiers.ts';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { validVirtualPath } from '../../contracts/values/virtual-path.ts';
import { OrganizationRecords } from '../../local-data/device-records.ts';

/**
 * The handle also becomes a folder name, and this pattern leaves no room for a separator or dots
 * in it.
 */
export const HANDLE_PATTERN = /^attachment_[0-9a-f]{32}$/;
export const MAX_RECORDS = 10_000;
export const MAX_CHATS_PER_RECORD = 10_000;
const MAX_RESOURCE_BYTES = 256 * 1024 * 1024;
const MAX_BUNDLE_BYTES = 512 * 1024 * 1024;

const copyFields = {
  byteSize: z.int().min(0),
  /** Of the copy, as it was last verified. */
  fileIdentity: z.string().regex(/^\d+:\d+:\d+:-?\d+$/),
  contentSha256: z.string().regex(SHA256_HEX_PATTERN).exactOptional(),
};
export type CopyFacts = z.infer<z.ZodObject<typeof copyFields>>;

const virtualPath = z.string().refine(validVirtualPath);

const PreviewResourceSchema = z.object({
  path: virtualPath,
  filename: z.string().regex(/^preview-\d+$/),
  ...copyFields,
  byteSize: copyFields.byteSize.max(MAX_RESOURCE_BYTES),
});

/**
 * Paths must differ, the entry page must be among them, and the sizes are added up: two resources
 * of 256 MiB just fit, one byte more fails. An empty list fails too, having no entry page.
 */
const PreviewBundleSchema = z
  .object({ entryPath: virtualPath, resources: z.array(PreviewResourceSchema).max(256) })
  .refine(({ entryPath, resources }) => {
    const paths = new Set(resources.map(({ path }) => path));
    const bytes = resources.reduce((sum, { byteSize }) => sum + byteSize, 0);
    return paths.size === resources.length && paths.has(entryPath) && bytes <= MAX_BUNDLE_BYTES;
  }, 'Invalid preview bundle');
export type PreviewBundleRecord = z.infer<typeof PreviewBundleSchema>;

const AttachmentRecordSchema = z.object({
  attachmentHandleId: z.string().regex(HANDLE_PATTERN).brand<'OpaqueAttachmentHandleId'>(),
  displayName: z.string().min(1).max(255),
  mimeType: z.string().max(128),
  ...copyFields,
  /** The copy lives as long as one of these chats does. */
  sessions: z.array(HarnessSessionIdSchema).min(1).max(MAX_CHATS_PER_RECORD),
  previewBundle: PreviewBundleSchema.exactOptional(),
});
export type AttachmentRecord = z.infer<typeof AttachmentRecordSchema>;

export const attachmentRecords = new OrganizationRecords<AttachmentRecord>('harness-chat-attachments', {
  schemaVersion: 2,
  encode: (record) => AttachmentRecordSchema.parse(record),
  // Nothing is converted: a version 1 value must already satisfy the current schema, where the
  // bundle may be absent.
  decode(value, version) {
    if (version !== 1 && version !== 2) throw new TypeError('Invalid attachment record');
    return AttachmentRecordSchema.parse(value);
  },
});
