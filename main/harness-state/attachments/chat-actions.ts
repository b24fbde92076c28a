import { chatAttachmentByteLimit } from '../../contracts/media/types.ts';
import { DesktopChatProductActionError, type NativeChatRequest } from '../../contracts/ipc/native-chat.ts';
import type { HarnessOpaqueResourceRegistry, PublicAttachment } from '../resources/registry.ts';
import { assertScope, sessionIdentity, type MemberSession } from './member-scope.ts';

const MAX_URL_LENGTH = 4096;

type RequestOf<Kind extends NativeChatRequest['kind']> = Extract<NativeChatRequest, { kind: Kind }>;
type DiskFiles = Pick<RequestOf<'disk'>, 'organizationId' | 'files'>;

export interface ChatProductActionsOptions {
  readonly session: MemberSession;
  readonly resources: HarnessOpaqueResourceRegistry;
  /** Opens an address with the system's browser. */
  readonly openExternalUrl: (address: string) => Promise<void>;
}

/** What a window's chats and comments ask of the computer. Each action ends when another member takes over. */
export class DesktopChatProductActions {
  readonly #options: ChatProductActionsOptions;

  constructor(options: ChatProductActionsOptions) {
    this.#options = options;
  }

  async openExternalUrl({ url }: Pick<RequestOf<'open-url'>, 'url'>): Promise<void> {
    const address = parseChatExternalUrl(url);
    if (sessionIdentity(this.#options.session.snapshot) === null) {
      throw new DesktopChatProductActionError('unavailable');
    }
    await this.#options.openExternalUrl(address);
  }

  async ingestDiskAttachments({ organizationId, files }: DiskFiles): Promise<readonly PublicAttachment[]> {
    const { resources, session } = this.#options;
    const identity = assertScope(session, organizationId);
    if (
      files.some(
        ({ byteSize, mimeType, displayName }) => byteSize > chatAttachmentByteLimit(mimeType, displayName),
      )
    ) {
      throw new DesktopChatProductActionError('invalid_request');
    }
    const attachments = await resources.registerInputAttachments(
      files.map(({ path, mimeType, displayName }) => ({ organizationId, path, mimeType, displayName })),
    );
    const isAsSeen = attachments.every(({ byteSize }, index) => byteSize === files[index]?.byteSize);
    if (isAsSeen && sessionIdentity(session.snapshot) === identity) return attachments;
    resources.releaseInputAttachments({
      organizationId,
      attachmentHandleIds: attachments.map(({ attachmentHandleId }) => attachmentHandleId),
    });
    throw new DesktopChatProductActionError(isAsSeen ? 'unavailable' : 'invalid_request');
  }

  /** Answers the handles that nobody holds any more. */
  async releaseAttachments(
    request: Pick<RequestOf<'release'>, 'organizationId' | 'attachmentHandleIds'>,
  ): Promise<readonly string[]> {
    assertScope(this.#options.session, request.organizationId);
    return this.#options.resources.releaseInputAttachments(request);
  }

  /** No chat can be exported before there are chats. */
  async saveSessionExport(): Promise<never> {
    throw new DesktopChatProductActionError('unavailable');
  }
}

/** An ordinary web address, written as the system's browser will get it. */
function parseChatExternalUrl(text: string): string {
  const url = /^https?:\/\/[^\s\\\p{Cc}]+$/iu.test(text) ? URL.parse(text) : null;
  if (
    url &&
    text.length <= MAX_URL_LENGTH &&
    url.href.length <= MAX_URL_LENGTH &&
    url.username === '' &&
    url.password === ''
  ) {
    return url.href;
  }
  throw new DesktopChatProductActionError('invalid_request');
}
