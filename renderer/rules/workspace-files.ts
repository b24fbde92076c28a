import type { HarnessWorkspaceReference } from '../../main/contracts/harness/references.ts';
import type { Translate } from '../i18n/texts.ts';

type FileReference = Pick<HarnessWorkspaceReference, 'id' | 'workspaceHandleId' | 'displayName'>;

export interface MentionDraft<Reference extends FileReference> {
  /** Up to the caret. */
  readonly text: string;
  readonly fileReferences: readonly Reference[];
  readonly mentionedFileIds: readonly string[];
}

interface Composer {
  readonly workspaceHandleId: string | null;
  /** The member is typing the word that opened the picker. */
  readonly typingMention: boolean;
  readonly t: Translate;
  readonly showError: (text: string) => void;
}

const MAX_MENTIONED_FILES = 64;

/** The draft with the picked file mentioned in it, or the same draft when that cannot be. */
export function addWorkspaceFileMention<Reference extends FileReference>(
  draft: MentionDraft<Reference>,
  file: Reference,
  { workspaceHandleId, typingMention, t, showError }: Composer,
): MentionDraft<Reference> {
  if (workspaceHandleId === null || file.workspaceHandleId !== workspaceHandleId) return draft;
  const { text, fileReferences, mentionedFileIds } = draft;
  const known = mentionedFileIds.includes(file.id);
  if (!known && mentionedFileIds.length >= MAX_MENTIONED_FILES) {
    showError(t('chats.tooManyWorkspaceFiles'));
    return draft;
  }
  return {
    text: typingMention ? text.replace(/(?<=^|\s)@\S*$/, () => file.displayName) : text,
    fileReferences: [...fileReferences.filter(({ id }) => id !== file.id), file],
    mentionedFileIds: known ? mentionedFileIds : [...mentionedFileIds, file.id],
  };
}
