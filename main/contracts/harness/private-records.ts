// What the harness learns of this computer. Local paths stand in these records, so none may reach a page.
import { z } from 'zod';
import { LibrarySkillIdSchema } from '../agents/skill-ids.ts';
import { MIME_TYPE_PATTERN } from '../ipc/fields.ts';
import { isPlanProviderKey } from '../plans/providers.ts';
import { areDistinct } from '../values/distinct.ts';
import { isUuid } from '../values/identifiers.ts';
import { GeneralChatWorkspaceSchema } from './bindings.ts';
import {
  count,
  OpaqueAttachmentHandleIdSchema,
  OpaqueWorkspaceFileReferenceIdSchema,
} from './identifiers.ts';
import { MAX_PROMPT_IMAGE_DATA_URL_LENGTH } from './limits.ts';
import { validPromptImageDataUrl } from './prompt-images.ts';

export const MAX_PRIVATE_URI_LENGTH = 16_384;
const ABSOLUTE_DESKTOP_PATH = /^(?:\/|[A-Za-z]:[\\/]|\\\\[^\\])[^\0]*$/;

/** Where a chat's engine session runs. */
export const PrivateLocationSchema = z.strictObject({
  directory: z.string().max(4096).regex(ABSOLUTE_DESKTOP_PATH),
  generalWorkspace: GeneralChatWorkspaceSchema.exactOptional(),
  workspaceId: z.string().min(1).max(256).exactOptional(),
});
export type PrivateLocation = z.infer<typeof PrivateLocationSchema>;

/** The URL, when the text names a file on this computer and nothing else. */
export function plainFileUrl(text: string): URL | null {
  const url = text.length <= MAX_PRIVATE_URI_LENGTH ? URL.parse(text) : null;
  return url?.protocol === 'file:' && url.host === '' && url.search === '' && url.hash === '' ? url : null;
}

const fileFacts = {
  mimeType: z.string().max(128).regex(MIME_TYPE_PATTERN),
  displayName: z.string().min(1).max(255),
  byteSize: count,
};
const uri = z
  .string()
  .overwrite((text) => plainFileUrl(text)?.href ?? '')
  .min(1);

/** A local file that the engine may read for a prompt. */
export const PrivateAttachmentSchema = z
  .strictObject({
    uri,
    /** The bytes of a media file that is small enough to travel in the prompt. */
    dataUrl: z.string().max(MAX_PROMPT_IMAGE_DATA_URL_LENGTH).exactOptional(),
    ...fileFacts,
  })
  .refine(
    ({ dataUrl, mimeType, byteSize }) =>
      dataUrl === undefined || validPromptImageDataUrl(dataUrl, mimeType, byteSize),
  );
export type PrivateAttachment = z.infer<typeof PrivateAttachmentSchema>;

export const PrivateWorkspaceReferenceSchema = z.strictObject({
  referenceId: OpaqueWorkspaceFileReferenceIdSchema,
  uri,
  ...fileFacts,
});
export type PrivateWorkspaceReference = z.infer<typeof PrivateWorkspaceReferenceSchema>;

/** All that a page learns of a file. */
export const PublicAttachmentSchema = z.strictObject({
  attachmentHandleId: OpaqueAttachmentHandleIdSchema,
  ...fileFacts,
});
export type PublicAttachment = z.infer<typeof PublicAttachmentSchema>;

const PLAN_MODEL_OPTION_PATTERN = /^[A-Za-z0-9][A-Za-z0-9._:[\]-]{0,255}$/;

/** The model route of one prompt, and the Library skills that it pins. */
export const PromptAuthorizationSchema = z
  .strictObject({
    providerId: z.string().regex(/^[A-Za-z0-9][A-Za-z0-9._-]{0,95}$/),
    modelId: z.string(),
    skills: z
      .array(z.strictObject({ name: z.string().regex(/^[\w-]{1,160}$/), id: LibrarySkillIdSchema }))
      .max(64)
      .refine((skills) => areDistinct(skills.map(({ id }) => id)))
      .exactOptional(),
  })
  .refine(({ providerId, modelId }) =>
    isPlanProviderKey(providerId) ? PLAN_MODEL_OPTION_PATTERN.test(modelId) : isUuid(modelId),
  );
export type PromptAuthorization = z.infer<typeof PromptAuthorizationSchema>;
