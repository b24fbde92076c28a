/*
 * Describes the calls that go to edge functions and to object storage, apart from tables and
 * procedures. Function replies come back as `unknown`, so whoever calls must check their shape
 * before use. Downloads resolve to the bytes themselves and uploads to nothing, so a failed upload
 * can show itself only by rejecting.
 */
import type { PlainRecord } from '../../contracts/values/records.ts';

export interface StoredObjectUpload {
  readonly objectPath: string;
  readonly content: Blob;
  readonly mimeType: string;
  readonly byteSize: number;
  /** Kept with the object, where the backend compares it with what it reserved. */
  readonly uploadUserMetadata: unknown;
  readonly signal?: AbortSignal | undefined;
}

/**
 * Names an object by its path alone; the methods decide which kind of object is meant.
 */
export interface StoredObjectRequest {
  readonly objectPath: string;
  readonly signal?: AbortSignal | undefined;
}

/** What the backend offers beside tables and procedures: its edge functions and its stored objects. */
export interface EdgeCalls {
  deliverInvitation(
    invitation: { readonly inviteId: string; readonly inviteToken: string },
    signal?: AbortSignal,
  ): Promise<unknown>;
  resourceControl(command: PlainRecord, signal?: AbortSignal): Promise<unknown>;
  mcpOAuthStart(command: PlainRecord, signal?: AbortSignal): Promise<unknown>;
  libraryUsageIngest(events: readonly unknown[], signal?: AbortSignal): Promise<unknown>;
  downloadSkillPackage(request: StoredObjectRequest): Promise<Uint8Array>;
  downloadAuditExport(request: StoredObjectRequest): Promise<Uint8Array>;
  uploadBugEvidence(request: StoredObjectUpload): Promise<void>;
  validateBugEvidence(request: {
    readonly intentId: string;
    readonly signal?: AbortSignal | undefined;
  }): Promise<unknown>;
  uploadCommentAttachment(request: StoredObjectUpload & { readonly intentId: string }): Promise<void>;
  /**
   * Resolves to an address for fetching the attachment, not to its content.
   */
  createCommentAttachmentDownloadUrl(
    request: StoredObjectRequest & { readonly fileName: string },
  ): Promise<string>;
}
