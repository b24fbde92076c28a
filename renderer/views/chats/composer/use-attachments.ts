/*
 * Puts files into a chat's draft and gives back the handles that the draft does not keep. The
 * system's dialog and files handed over directly both lead to `take`, which waits for the reply,
 * records the names, merges the handles into the draft and releases those beyond the limit. Errors
 * go out through `showError`, which `take` first calls with null to clear the last one.
 */
import { useState } from 'react';
import type { OpaqueAttachmentHandleId } from '../../../../main/contracts/harness/identifiers.ts';
import {
  attachmentRefusal,
  oversizedChatAttachment,
  type NativeAttachmentSelection,
} from '../../../../main/contracts/ipc/attachments.ts';
import type { IpcResult } from '../../../../main/contracts/ipc/envelope.ts';
import { obstacleIn } from '../../../../main/contracts/product/local-obstacles.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { useChats } from '../state/context.tsx';
import { failureKey } from '../state/failures.ts';
import { editDraft, MAX_ATTACHMENTS, withoutLostFiles, type ChatRecord } from '../state/prompts.ts';
import { resultOf, type Result } from '../state/relay.ts';

type Failed = Extract<Result<never>, { ok: false }>;

/** Adds files to a draft, from the system's dialog or as they are dropped and pasted. */
export function useAttachments(record: ChatRecord, showError: (text: string | null) => void) {
  const { t } = useTexts();
  const { relay, fileNames } = useChats();
  const { files } = relay.desktop;
  const { organizationId } = relay;
  // A count and not a flag, since additions can overlap: with two running, the first to end leaves
  // 1 and `adding` stays true.
  const [adding, setAdding] = useState(0);
  const tooMany = t('chats.composer.tooManyFiles', { count: MAX_ATTACHMENTS });

  const release = (attachmentHandleIds: OpaqueAttachmentHandleId[]) => {
    if (attachmentHandleIds.length > 0) void resultOf(files.release({ organizationId, attachmentHandleIds }));
  };

  // Null shows no error, as when a dialog is open already. An obstacle in the message is looked
  // for before the message is read as a refusal.
  function failureText({ code, message = '' }: Failed): string | null {
    if (obstacleIn(message)) return t(failureKey(code));
    const refusal = attachmentRefusal(message);
    if (refusal.reason === 'size') return t('chats.composer.tooLarge', { name: refusal.name });
    if (refusal.reason === 'dialog-open') return null;
    return refusal.reason === 'count' ? tooMany : t('chats.composer.attachFailed');
  }

  async function take(reply: Promise<IpcResult<readonly NativeAttachmentSelection[]>>): Promise<void> {
    showError(null);
    setAdding((count) => count + 1);
    const taken = await resultOf(reply);
    setAdding((count) => count - 1);
    if (!taken.ok) return showError(failureText(taken));
    for (const { attachmentHandleId, displayName } of taken.value)
      fileNames.touch(attachmentHandleId, displayName);
    const handles = taken.value.map(({ attachmentHandleId }) => attachmentHandleId);
    // Read after the wait, so that files added or removed in the meantime are respected.
    const draft = withoutLostFiles(record.get().draft, fileNames);
    // The draft's own handles come first and a repeated one counts once, so the newest are cut
    // off. With one place free and two new files, the first is kept and the second released.
    const all = [...new Set([...draft.attachmentHandleIds, ...handles])];
    editDraft(record, (current) => ({
      ...withoutLostFiles(current, fileNames),
      attachmentHandleIds: all.slice(0, MAX_ATTACHMENTS),
    }));
    release(all.slice(MAX_ATTACHMENTS));
    if (all.length > MAX_ATTACHMENTS) showError(tooMany);
  }

  return {
    adding: adding > 0,
    choose: () => void take(files.selectAttachments()),

    add(chosen: readonly File[]): void {
      // One file that is too large turns away the whole batch before anything is attached. The
      // count below covers this batch alone; `take` counts it together with the draft.
      const large = chosen.find(({ name, type, size }) =>
        oversizedChatAttachment({
          displayName: name,
          mimeType: type || 'application/octet-stream',
          byteSize: size,
        }),
      );
      if (large) showError(t('chats.composer.tooLarge', { name: large.name }));
      else if (chosen.length > MAX_ATTACHMENTS) showError(tooMany);
      else if (chosen.length > 0) void take(files.attach(organizationId, chosen));
    },

    remove(handle: OpaqueAttachmentHandleId): void {
      editDraft(record, (draft) => ({
        ...draft,
        attachmentHandleIds: draft.attachmentHandleIds.filter((id) => id !== handle),
      }));
      release([handle]);
    },
  };
}
