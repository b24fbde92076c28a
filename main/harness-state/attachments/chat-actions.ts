import type { MemberSession } from '../../cloud/session.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import { elapsedMilliseconds } from '../../contracts/diagnostics/performance.ts';
import type { PublicAttachment } from '../../contracts/harness/private-records.ts';
import { HarnessSessionExportSchema } from '../../contracts/harness/sessions.ts';
import { DesktopChatProductActionError, type NativeChatRequest } from '../../contracts/ipc/native-chat.ts';
import { chatAttachmentByteLimit } from '../../contracts/media/types.ts';
import { monotonicClock } from '../../support/clock.ts';
import type { DesktopNativeDialogController } from '../dialogs.ts';
import type { HarnessOpaqueResourceRegistry } from '../resources/registry.ts';
import { asChatAction, MemberWatch } from './member-scope.ts';
import { recordSelection } from './timing.ts';
import { transcriptName, writeTranscript } from './transcript-file.ts';

const MAX_URL_LENGTH = 4096;

export type RequestOf<Kind extends NativeChatRequest['kind']> = Omit<
  Extract<NativeChatRequest, { kind: Kind }>,
  'kind'
>;

interface ChatProductActionsOptions {
  readonly session: MemberSession;
  /** Of the web application whose invitations open before an organization is chosen. */
  readonly invitationWebOrigin: string | null;
  readonly resources: HarnessOpaqueResourceRegistry;
  readonly dialog: Pick<DesktopNativeDialogController, 'text' | 'showSaveDialog'>;
  /** Opens an address with the system's browser. */
  readonly openExternalUrl: (address: string) => Promise<void>;
  readonly loadSessionExport: (sessionId: string) => Promise<unknown>;
  readonly record: RecordDiagnostic;
}

/** What a window's chats and comments ask of the computer. Each action ends when another member takes over. */
export class DesktopChatProductActions {
  readonly #options: ChatProductActionsOptions;
  readonly #member: MemberWatch;

  constructor(options: ChatProductActionsOptions) {
    this.#options = options;
    this.#member = new MemberWatch(options.session);
  }

  openExternalUrl({ url }: RequestOf<'open-url'>): Promise<void> {
    return asChatAction(async () => {
      const link = parseChatExternalUrl(url);
      const check = this.#isPendingInvitation(link) ? this.#member.beginSignedIn() : this.#member.begin();
      await this.#options.openExternalUrl(link.href);
      check();
    });
  }

  /** Files that the member dropped or pasted, and that have a place on the disk. */
  async ingestDiskAttachments(request: RequestOf<'disk'>): Promise<readonly PublicAttachment[]> {
    const startedAt = monotonicClock();
    let attachments: readonly PublicAttachment[] = [];
    try {
      attachments = await this.registerFiles(request);
      return attachments;
    } finally {
      recordSelection(this.#options.record, attachments, {
        operation: 'drop',
        reason: attachments.length > 0 ? 'selected' : 'failed',
        registerms: elapsedMilliseconds(startedAt, monotonicClock()),
      });
    }
  }

  /** All files or none; one whose size is not what the window saw refuses them all. */
  registerFiles({ organizationId, files }: RequestOf<'disk'>): Promise<readonly PublicAttachment[]> {
    return asChatAction(async () => {
      const { resources } = this.#options;
      const check = this.#member.begin(organizationId);
      if (files.some((file) => file.byteSize > chatAttachmentByteLimit(file.mimeType, file.displayName))) {
        throw new DesktopChatProductActionError('invalid_request');
      }
      const attachments = await resources.registerInputAttachments(
        files.map(({ path, mimeType, displayName }) => ({ organizationId, path, mimeType, displayName })),
      );
      try {
        check();
        if (attachments.every(({ byteSize }, index) => byteSize === files[index]?.byteSize))
          return attachments;
        throw new DesktopChatProductActionError('invalid_request');
      } catch (error) {
        const attachmentHandleIds = attachments.map(({ attachmentHandleId }) => attachmentHandleId);
        resources.releaseInputAttachments({ organizationId, attachmentHandleIds });
        throw error;
      }
    });
  }

  /** Returns the handles that nobody holds any more. */
  async releaseAttachments(request: RequestOf<'release'>): Promise<readonly string[]> {
    this.#member.begin(request.organizationId);
    return this.#options.resources.releaseInputAttachments(request);
  }

  saveSessionExport({ organizationId, sessionId }: RequestOf<'save-export'>) {
    return asChatAction(async (): Promise<{ readonly status: 'saved' | 'cancelled' }> => {
      const { dialog, loadSessionExport } = this.#options;
      const check = this.#member.begin(organizationId);
      const transcript = HarnessSessionExportSchema.parse(await loadSessionExport(sessionId));
      check();
      if (transcript.sessionId !== sessionId) throw new DesktopChatProductActionError('invalid_request');
      const { exportChatTitle, exportChatButton } = dialog.text();
      const choice = await dialog.showSaveDialog({
        title: exportChatTitle,
        buttonLabel: exportChatButton,
        defaultPath: transcriptName(transcript.suggestedFileName),
        filters: [{ name: 'Markdown', extensions: ['md'] }],
        properties: ['createDirectory', 'showOverwriteConfirmation', 'dontAddToRecent'],
      });
      check();
      if (choice.canceled) return { status: 'cancelled' };
      await writeTranscript(choice.filePath, transcript.content, check);
      check();
      return { status: 'saved' };
    });
  }

  dispose(): void {
    this.#member.dispose();
  }

  #isPendingInvitation({ origin, pathname, hash, searchParams }: URL): boolean {
    const { invitationWebOrigin, session } = this.#options;
    const isInvitation = origin === invitationWebOrigin && pathname === '/accept-invite' && hash === '';
    const token = isInvitation && searchParams.size === 1 ? searchParams.get('token') : null;
    return token !== null && session.snapshot.pendingInvitations.some(({ id }) => id === token);
  }
}

/** An ordinary web address, as the system's browser will get it. */
function parseChatExternalUrl(text: string): URL {
  const isPlain = /^https?:\/\/[^\\\p{Cc}]+$/iu.test(text) && text === text.trim();
  const url = isPlain && text.length <= MAX_URL_LENGTH ? URL.parse(text) : null;
  if (url && url.href.length <= MAX_URL_LENGTH && url.username === '' && url.password === '') return url;
  throw new DesktopChatProductActionError('invalid_request');
}
