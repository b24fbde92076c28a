/*
 * Handles the files of task comments on both sides of sending. Before it, useChosenFiles ties a
 * kept ChosenFiles store to the button, drop and paste through which files arrive, and
 * ChosenFileList shows what the store holds. Afterwards, CommentFiles lists the attachments, saves
 * them through the desktop API and opens pictures in a dialog. Failures in adding or saving are
 * told in a toast, and a failed preview in the dialog itself.
 */
import { Download, Paperclip, X } from 'lucide-react';
import {
  useEffect,
  useRef,
  useState,
  useSyncExternalStore,
  type ClipboardEvent,
  type DragEvent,
  type SyntheticEvent,
} from 'react';
import {
  COMMENT_IMAGE_MIME_TYPES,
  MAX_COMMENT_IMAGE_BYTES,
} from '../../../main/contracts/product/comment-image.ts';
import type { AttachmentView } from '../../../main/contracts/product-api/tasks/comments.ts';
import { useAccount } from '../../app/account.tsx';
import { useRuntime } from '../../data/context.tsx';
import { useKept } from '../../data/kept.tsx';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton, LinkButton } from '../../parts/button.tsx';
import { Dialog } from '../../parts/dialog.tsx';
import { Spinner } from '../../parts/spinner.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { fileSizeText, pastedFiles } from '../../rules/files.ts';
import css from './attachments.module.css';
import { ChosenFiles, type ChosenFile } from './chosen-files.ts';

/**
 * Widened to plain strings so that includes accepts whatever media type an attachment reports.
 */
const IMAGE_TYPES: readonly string[] = COMMENT_IMAGE_MIME_TYPES;

/** What the member wants to send along with the comment that they are writing. */
export function useKeptFiles(taskId: string): ChosenFiles {
  const { desktop } = useRuntime();
  const { organizationId } = useAccount();
  // The key holds the task's id, so each task has its own choice of files, and callers with the
  // same task id ask for the same entry.
  return useKept(`comment-files:${taskId}`, () => new ChosenFiles(desktop.files, organizationId));
}

/**
 * Gives a comment form all that it needs to take in files: the store, its current list, a way to
 * add, and handlers for the element that accepts drops and pastes. A file whose handle is still
 * null is not ready, and isAdding stays true while there is one.
 */
export function useChosenFiles(taskId: string) {
  const { t } = useTexts();
  const toast = useToast();
  const chosen = useKeptFiles(taskId);
  // Both functions are handed over detached from their object, so they must work without it as
  // their receiver.
  const files = useSyncExternalStore(chosen.subscribe, chosen.get);
  const add = async (added: Iterable<File>) => {
    // The copy is made before the first await, while the caller's list is still full. AttachButton
    // relies on this, because it empties its input right after calling add.
    const fault = await chosen.add([...added]);
    if (fault === null) return;
    // Only the text for a file that is too large takes values from the fault; the other kinds have
    // a fixed text.
    const text =
      fault.kind === 'tooLarge' ? t('attachments.tooLarge', fault) : t(`attachments.${fault.kind}`);
    toast({ tone: 'critical', text });
  };
  /** For the place where files may be dropped and pasted. */
  const target = {
    // A browser allows a drop only where dragover was prevented. Drags without files, such as
    // selected text, keep their usual behaviour.
    onDragOver: (event: DragEvent) => {
      if (event.dataTransfer.types.includes('Files')) event.preventDefault();
    },
    onDrop: (event: DragEvent) => take(event, [...event.dataTransfer.files]),
    onPaste: (event: ClipboardEvent) => take(event, pastedFiles(event.clipboardData)),
  };
  // Without files the event is left alone, so that pasting text still works. With files the
  // default is stopped, which for a drop could otherwise open the file in place of the page. The
  // handlers above may name this function before its declaration because they run only after the
  // hook has returned.
  const take = (event: SyntheticEvent, brought: readonly File[]) => {
    if (brought.length === 0) return;
    event.preventDefault();
    void add(brought);
  };
  return { chosen, files, add, target, isAdding: files.some(({ handle }) => handle === null) };
}

interface AttachButtonProps {
  readonly add: (files: Iterable<File>) => Promise<void>;
  readonly off: boolean;
}

/**
 * The browser's file input is hidden, and the visible button opens it by a click through the ref.
 * When off, the button's label gives the reason instead of the action.
 */
export function AttachButton({ add, off }: AttachButtonProps) {
  const { t } = useTexts();
  const input = useRef<HTMLInputElement>(null);
  return (
    <span className={css.attach}>
      <input
        ref={input}
        type="file"
        multiple
        hidden
        onChange={({ currentTarget }) => {
          // Must come before the input is cleared, since clearing it also empties the list of
          // files that it gave out.
          void add(currentTarget.files ?? []);
          // The same file can then be chosen again.
          currentTarget.value = '';
        }}
      />
      <IconButton
        small
        icon={Paperclip}
        off={off}
        label={t(off ? 'tasks.needsCloud' : 'attachments.attach')}
        onClick={() => input.current?.click()}
      />
    </span>
  );
}

interface ChosenFileListProps {
  readonly files: readonly ChosenFile[];
  /** Absent while the files are on their way. */
  readonly onRemove?: (key: string) => void;
}

/**
 * A file without a handle shows a spinner and is marked busy, but it can be removed already if
 * onRemove is given.
 */
export function ChosenFileList({ files, onRemove }: ChosenFileListProps) {
  const { t, region } = useTexts();
  if (files.length === 0) return null;
  return (
    <ul className={css.files}>
      {files.map(({ key, name, byteSize, handle }) => (
        <li key={key} aria-busy={handle === null}>
          {handle === null && <Spinner />}
          <span className={css.name}>{name}</span>
          <span className={css.size}>{fileSizeText(byteSize, region)}</span>
          {onRemove && (
            <IconButton small label={t('attachments.remove', { name })} onClick={() => onRemove(key)}>
              <X size={14} strokeWidth={1.75} aria-hidden="true" />
            </IconButton>
          )}
        </li>
      ))}
    </ul>
  );
}

interface CommentFilesProps {
  readonly taskId: string;
  readonly commentId: string;
  readonly attachments: readonly AttachmentView[];
}

/** The files of a comment that was sent: each can be saved, and a picture be looked at in place. */
export function CommentFiles({ taskId, commentId, attachments }: CommentFilesProps) {
  const { t, region } = useTexts();
  const { desktop } = useRuntime();
  const toast = useToast();
  // The id of the one attachment being saved. While it is set, the save buttons of the whole list
  // are off, and only its own row shows progress.
  const [saving, setSaving] = useState<string | null>(null);
  const [shown, setShown] = useState<AttachmentView | null>(null);
  // Has to stay below the hooks, which React needs to be called in the same order on each render.
  if (attachments.length === 0) return null;

  const save = async ({ id, name }: AttachmentView) => {
    setSaving(id);
    const selection = { taskId, commentId, attachmentId: id };
    const outcome = await settle(desktop.product['tasks.downloadAttachment'](selection));
    // Cleared before the outcome is looked at, so that a failed save also turns the buttons on
    // again.
    setSaving(null);
    // An outcome that is ok but has a status other than "saved" gets no toast, as nothing failed
    // and nothing was written. Both toasts use the attachment's id as their topic.
    if (!outcome.ok) toast({ tone: 'critical', text: t('attachments.saveFailed', { name }), topic: id });
    else if (outcome.value.status === 'saved') {
      toast({ tone: 'success', text: t('attachments.saved', { name }), topic: id });
    }
  };

  return (
    <>
      <ul className={css.files}>
        {attachments.map((attachment) => {
          const { id, name, byteSize } = attachment;
          const isSaving = saving === id;
          return (
            <li key={id}>
              <Paperclip size={12} strokeWidth={1.75} aria-hidden="true" />
              {isPicture(attachment) ? (
                <LinkButton
                  className={css.name}
                  aria-label={t('attachments.open', { name })}
                  onClick={() => setShown(attachment)}
                >
                  {name}
                </LinkButton>
              ) : (
                <span className={css.name}>{name}</span>
              )}
              <span className={css.size}>{fileSizeText(byteSize, region)}</span>
              <IconButton
                small
                working={isSaving}
                off={saving !== null}
                label={t(isSaving ? 'attachments.saving' : 'attachments.save', { name })}
                onClick={() => void save(attachment)}
              >
                {!isSaving && <Download size={14} strokeWidth={1.75} aria-hidden="true" />}
              </IconButton>
            </li>
          );
        })}
      </ul>
      {shown && (
        <PictureDialog
          taskId={taskId}
          commentId={commentId}
          attachment={shown}
          onClose={() => setShown(null)}
        />
      )}
    </>
  );
}

/**
 * Decides whether a name opens the picture dialog or is plain text. The type is compared in lower
 * case, so "IMAGE/PNG" counts like "image/png". An empty file or one above the size limit can
 * still be saved, but not looked at.
 */
function isPicture({ mediaType, byteSize }: AttachmentView): boolean {
  return IMAGE_TYPES.includes(mediaType.toLowerCase()) && byteSize > 0 && byteSize <= MAX_COMMENT_IMAGE_BYTES;
}

/**
 * Fetches the picture when it opens and shows a spinner, an error or the image. It is mounted only
 * while an attachment is chosen, so opening one again starts over from "loading" and a failed
 * preview can be retried that way.
 */
function PictureDialog({
  taskId,
  commentId,
  attachment: { id: attachmentId, name },
  onClose,
}: Omit<CommentFilesProps, 'attachments'> & {
  readonly attachment: AttachmentView;
  readonly onClose: () => void;
}) {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  // The two strings stand for the states without a picture, which is why the image is drawn only
  // when this is an object.
  const [picture, setPicture] = useState<{ readonly dataUrl: string } | 'loading' | 'failed'>('loading');
  useEffect(() => {
    // The request is not cancelled on closing. The flag makes a late answer go unused, as it does
    // when the effect runs again for another attachment.
    let isOpen = true;
    const selection = { taskId, commentId, attachmentId };
    void settle(desktop.product['tasks.previewAttachment'](selection)).then((outcome) => {
      if (isOpen) setPicture(outcome.ok ? outcome.value : 'failed');
    });
    return () => {
      isOpen = false;
    };
  }, [desktop, taskId, commentId, attachmentId]);
  return (
    <Dialog title={name} width={860} onClose={onClose}>
      <div className={css.picture}>
        {picture === 'loading' && (
          <span role="status" aria-label={t('attachments.loading')}>
            <Spinner />
          </span>
        )}
        {picture === 'failed' && <p role="alert">{t('attachments.showFailed')}</p>}
        {typeof picture === 'object' && <img src={picture.dataUrl} alt={name} />}
      </div>
    </Dialog>
  );
}
