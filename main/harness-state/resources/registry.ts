import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { isUuid } from '../../contracts/values/identifiers.ts';
import { inspectFile, parseDisplayName, parseMimeType, type LocalFile } from './local-files.ts';
import { HarnessResourceRegistryError } from './registry-error.ts';

const MAX_REGISTRY_ENTRIES = 10_000;
const MOST_FILES = 20;

export interface InputAttachmentFile {
  readonly organizationId: string;
  readonly path: string;
  readonly mimeType: string;
  readonly displayName?: string;
}

/** All that anybody outside this process learns of a file. */
export interface PublicAttachment {
  readonly attachmentHandleId: string;
  readonly mimeType: string;
  readonly displayName: string;
  readonly byteSize: number;
}

interface AttachmentEntry extends PublicAttachment, LocalFile {
  readonly accountId: string;
  readonly organizationId: string;
  readonly registrationKey: string;
  referenceCount: number;
}

interface ResourceRegistryOptions {
  /** The account that works in the organization now. Fails when nobody does. */
  readonly accountId: (organizationId: string) => string;
}

const refusal = (code: HarnessResourceRegistryError['code']) => new HarnessResourceRegistryError(code);

/** Knows which local file stands behind which handle. A path never leaves this process. */
export class HarnessOpaqueResourceRegistry {
  readonly #accountId: ResourceRegistryOptions['accountId'];
  readonly #attachments = new Map<string, AttachmentEntry>();
  /** The handle under which a file was chosen last. */
  readonly #inputHandles = new Map<string, string>();

  constructor({ accountId }: ResourceRegistryOptions) {
    this.#accountId = accountId;
  }

  /** Gives handles to files that the member chose: to all of them, or to none. */
  async registerInputAttachments(
    files: readonly InputAttachmentFile[],
  ): Promise<readonly PublicAttachment[]> {
    if (files.length < 1 || files.length > MOST_FILES) throw refusal('invalid_resource');
    const inspected = await Promise.all(files.map((file) => this.#inspect(file)));
    if (new Set(inspected.map(({ registrationKey: key }) => key)).size !== inspected.length) {
      throw refusal('invalid_resource');
    }
    if (this.#attachments.size + inspected.length > MAX_REGISTRY_ENTRIES) throw refusal('capacity_exceeded');
    for (const { organizationId, accountId } of inspected) this.#assertAccount(organizationId, accountId);
    return Object.freeze(
      inspected.map((file) => {
        const known = this.#attachments.get(this.#inputHandles.get(file.registrationKey) ?? '');
        if (known && isSame(known, file)) {
          known.referenceCount += 1;
          return publicAttachment(known);
        }
        // A file that changed, or that is named otherwise, leaves whoever holds its old handle alone.
        const attachmentHandleId = `attachment_${randomUUID().replaceAll('-', '')}`;
        const entry = { ...file, attachmentHandleId, referenceCount: 1 };
        this.#attachments.set(attachmentHandleId, entry);
        this.#inputHandles.set(file.registrationKey, attachmentHandleId);
        return publicAttachment(entry);
      }),
    );
  }

  /** Answers the handles that nobody holds any more. */
  releaseInputAttachments({
    organizationId,
    attachmentHandleIds,
  }: {
    readonly organizationId: string;
    readonly attachmentHandleIds: readonly string[];
  }): readonly string[] {
    const handles = new Set(attachmentHandleIds);
    if (handles.size < 1 || handles.size > MOST_FILES || handles.size !== attachmentHandleIds.length) {
      throw refusal('invalid_resource');
    }
    const entries = attachmentHandleIds.map((handle) => this.#entry(organizationId, handle));
    return entries.flatMap((entry) => {
      entry.referenceCount -= 1;
      if (entry.referenceCount > 0) return [];
      this.#forget(entry);
      return [entry.attachmentHandleId];
    });
  }

  /** The file behind a handle, if it is still the one that was chosen. */
  async resolveInputAttachment({
    organizationId,
    attachmentHandleId,
  }: {
    readonly organizationId: string;
    readonly attachmentHandleId: string;
  }) {
    const entry = this.#entry(organizationId, attachmentHandleId);
    const now = await inspectFile(entry.canonicalPath);
    this.#entry(organizationId, attachmentHandleId);
    const { canonicalPath, fileIdentity, mimeType, displayName, byteSize } = entry;
    if (now.canonicalPath !== canonicalPath || now.fileIdentity !== fileIdentity) {
      throw refusal('invalid_resource');
    }
    return { uri: pathToFileURL(canonicalPath).href, mimeType, displayName, byteSize };
  }

  clearOrganization(organizationId: string): void {
    for (const entry of this.#attachments.values()) {
      if (entry.organizationId === organizationId.toLowerCase()) this.#forget(entry);
    }
  }

  async #inspect(file: InputAttachmentFile) {
    if (!isUuid(file.organizationId)) throw refusal('invalid_resource');
    const organizationId = file.organizationId.toLowerCase();
    const accountId = this.#accountId(organizationId);
    const displayName = parseDisplayName(file.displayName ?? path.basename(file.path));
    const mimeType = parseMimeType(file.mimeType, displayName);
    const local = await inspectFile(file.path);
    const registrationKey = `${organizationId}\0${local.canonicalPath}`;
    return { ...local, accountId, organizationId, displayName, mimeType, registrationKey };
  }

  #entry(organizationId: string, handle: string): AttachmentEntry {
    const entry = this.#attachments.get(handle);
    if (!entry) throw refusal('not_found');
    if (entry.organizationId !== organizationId.toLowerCase()) throw refusal('permission_denied');
    this.#assertAccount(entry.organizationId, entry.accountId);
    return entry;
  }

  #assertAccount(organizationId: string, accountId: string): void {
    if (this.#accountId(organizationId) !== accountId) throw refusal('permission_denied');
  }

  #forget({ attachmentHandleId, registrationKey }: AttachmentEntry): void {
    this.#attachments.delete(attachmentHandleId);
    if (this.#inputHandles.get(registrationKey) === attachmentHandleId) {
      this.#inputHandles.delete(registrationKey);
    }
  }
}

const IDENTIFYING = ['accountId', 'fileIdentity', 'mimeType', 'displayName'] as const;

function isSame(known: AttachmentEntry, file: Pick<AttachmentEntry, (typeof IDENTIFYING)[number]>): boolean {
  return IDENTIFYING.every((field) => known[field] === file[field]);
}

function publicAttachment(entry: AttachmentEntry): PublicAttachment {
  const { attachmentHandleId, mimeType, displayName, byteSize } = entry;
  return Object.freeze({ attachmentHandleId, mimeType, displayName, byteSize });
}
