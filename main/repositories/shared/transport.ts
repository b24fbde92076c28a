import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { CloudTransport } from '../../cloud/transport.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';

interface Upload {
  readonly objectPath: string;
  readonly content: Blob;
  readonly mimeType: string;
  readonly byteSize: number;
  readonly uploadUserMetadata: unknown;
  readonly signal?: AbortSignal | undefined;
}

interface Download {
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
  downloadSkillPackage(request: Download): Promise<Uint8Array>;
  downloadAuditExport(request: Download): Promise<Uint8Array>;
  uploadBugEvidence(request: Upload): Promise<unknown>;
  validateBugEvidence(request: {
    readonly intentId: string;
    readonly signal?: AbortSignal | undefined;
  }): Promise<unknown>;
  uploadCommentAttachment(request: Upload & { readonly intentId: string }): Promise<unknown>;
  createCommentAttachmentDownloadUrl(request: Download & { readonly fileName: string }): Promise<string>;
}

/** What repositories are built on. A transport may do without edge calls; using one then says so. */
export type RepositoryTransport = CloudTransport & Partial<EdgeCalls>;

export function edgeCall<Name extends keyof EdgeCalls>(
  transport: Partial<EdgeCalls>,
  name: Name,
): NonNullable<Partial<EdgeCalls>[Name]> {
  const call = transport[name];
  if (call) return call.bind(transport) as NonNullable<Partial<EdgeCalls>[Name]>;
  throw new CloudSupabaseError('unavailable', 'This version cannot reach that service yet.');
}

/** Makes operations of a repository out of functions over its transport. */
export function operationsOver(transport: () => RepositoryTransport) {
  return <Input extends readonly unknown[], Result>(
    operation: (transport: RepositoryTransport, ...input: Input) => Result,
  ) =>
    (...input: Input): Result =>
      operation(transport(), ...input);
}
