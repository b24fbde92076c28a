/*
 * Draws the message box of a chat and turns its draft into a prompt for onSend. The draft lives in
 * the record's cell and not in component state: typing, dictation, pickers, chips and history
 * recall all change it through editDraft or helpers that are given the record, and the box redraws
 * from the cell. Typing tracks the text up to the caret, which the mention picker reads, so code
 * that sets text and opens a picker has to tell it as well. Enter and the send button both end in
 * send, which passes the prompt on at once or, while the models are still being read, keeps it as
 * an early message that an effect sends later.
 */
import { ArrowUp, AtSign, Clock, FileText, Paperclip, ScrollText, Square, X } from 'lucide-react';
import {
  lazy,
  Suspense,
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useState,
  type DragEvent,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
} from 'react';
import type { OpaqueWorkspaceHandleId } from '../../../../main/contracts/harness/identifiers.ts';
import { MAX_PART_TEXT_LENGTH } from '../../../../main/contracts/harness/prompt-text.ts';
import { containsCredentialLikeValue } from '../../../../main/contracts/safety/credentials.ts';
import { useCell } from '../../../data/cell.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { IconButton } from '../../../parts/button.tsx';
import { classes } from '../../../parts/classes.ts';
import { FaultLine } from '../../../parts/fault-line.tsx';
import { Spinner } from '../../../parts/spinner.tsx';
import { pastedFiles } from '../../../rules/files.ts';
import { DictationButton, useDictation } from '../../voice/dictation-button.tsx';
import { returnFocusToBox } from '../focus.ts';
import { useChats } from '../state/context.tsx';
import { editDraft, isBlank, withoutLostFiles, type ChatRecord, type ReadyPrompt } from '../state/prompts.ts';
import { Thumbnail } from '../thumbnail.tsx';
import css from './composer.module.css';
import { useEarlyMessage } from './early-messages.tsx';
import { useMentions } from './mentions.tsx';
import { ModelPicker } from './model-picker.tsx';
import { useModelChoice } from './models.ts';
import { AgentStateNote, LimitNote, Note } from './notes.tsx';
import { ResourcePicker } from './resource-picker.tsx';
import { useSkillPicker } from './skill-picker.ts';
import { useTyping } from './typing.ts';
import { useAttachments } from './use-attachments.ts';

/**
 * Loaded when a dictation first exists. Its Suspense has no fallback, so the box simply shows
 * nothing extra until the module is there.
 */
const DictationStatus = lazy(() => import('../../voice/dictation-status.tsx'));

interface ComposerProps {
  /**
   * Also the key under which an early message is kept, so the same chat must keep passing the same
   * object.
   */
  readonly record: ChatRecord;
  readonly input: RefObject<HTMLTextAreaElement | null>;
  /**
   * Handed to the model choice together with the draft, and kept with an early message so that the
   * same choice can be made after this box has gone.
   */
  readonly chatModelId?: string | null;
  readonly placeholder: string;
  readonly autoFocus: boolean;
  /** Why the last message was not sent. */
  readonly failure: string | null;
  /** A message cannot be taken at the moment. */
  readonly held: boolean;
  /**
   * Asked by the mention search each time it runs; null makes that search count as failed.
   */
  readonly resolveWorkspace: () => Promise<OpaqueWorkspaceHandleId | null>;
  readonly onSend: (prompt: ReadyPrompt) => void;
  /** Given while the agent works. */
  readonly onStop?: (() => void) | undefined;
  readonly onCheckLimit?: () => Promise<void>;
  /** For a chat inside another view: the names of what that view shows. */
  readonly resources?: readonly string[] | undefined;
  /** A single line until the member enters it. */
  readonly line?: boolean;
  /** Stands after the model picker. */
  readonly children?: ReactNode;
  /** Stands before the send button. */
  readonly trailing?: ReactNode;
}

/**
 * Chooses between a thumbnail and a file icon by the ending of the name alone. A handle without a
 * known name is tested as an empty string and gets the icon.
 */
const PICTURE_NAME = /\.(?:png|jpe?g|gif|webp|avif|bmp)$/i;

/**
 * Adds a space only where the text does not already end in one: "see" and "@" give "see @", while
 * an empty text gives just "@". The mention pattern needs that gap, since an "@" inside a word
 * opens no picker.
 */
const appended = (text: string, more: string) => `${text}${/(?:^|\s)$/.test(text) ? '' : ' '}${more}`;

/** The message box, with the notes that concern sending above it. */
export function Composer(props: ComposerProps) {
  const { record, input, placeholder, autoFocus, failure, held, resolveWorkspace, onSend, onStop } = props;
  const { t } = useTexts();
  const { fileNames } = useChats();
  const { draft: saved, history } = useCell(record);
  // What is shown and sent leaves out files whose names are no longer known, while the cell still
  // holds the saved draft. Further down, draft === saved is the test for whether anything was left
  // out.
  const draft = withoutLostFiles(saved, fileNames);
  const { models, choice, isReading } = useModelChoice(draft, props.chatModelId);
  const [early, setEarly] = useEarlyMessage(record);
  const [error, showError] = useState<string | null>(null);
  const [dropping, setDropping] = useState(false);
  const attachments = useAttachments(record, showError);
  const typing = useTyping(record, input);
  const mentions = useMentions({ record, typing, resolveWorkspace, showError });
  const skills = useSkillPicker(record, draft, typing);
  // Stores the text and drops the lost files from the saved draft in the same edit, so the note
  // about them goes once the member types.
  const setText = (text: string) =>
    editDraft(record, (current) => ({ ...withoutLostFiles(current, fileNames), text }));
  // Works on the current draft inside the edit, not on the one of this render, because spoken text
  // can arrive after the member has typed more. It depends only on the record and the input, so
  // ordinary typing does not give useDictation a new callback.
  const addDictated = useCallback(
    (spoken: string) => {
      editDraft(record, (current) => ({ ...current, text: appended(current.text, spoken) }));
      // Only from the microphone button: the member may have gone elsewhere meanwhile.
      if (input.current?.parentElement?.contains(document.activeElement)) input.current.focus();
    },
    [record, input],
  );
  const { dictation, start: startDictation } = useDictation(addDictated);
  const blank = isBlank(draft);
  // A message can go out when it has content, the chat can take it and no attachment is still
  // being added. The send button and send itself both rely on this.
  const isWhole = !blank && !held && !attachments.adding;
  // The early message counts only while the box still holds exactly the text that was sent. An
  // attachment being added merely suspends it, since the text is unchanged.
  const isEarly = isWhole && early === draft.text;
  // Any edit withdraws an early message: "hi" sent early and then changed to "hi!" is taken back.
  // The blank test covers a message of files only, whose text stays "" when its last file is
  // removed.
  const isTakenBack = early !== null && (blank || early !== draft.text);

  // A box that appears with a draft in it has its caret at the start, where typing on would garble the text.
  useLayoutEffect(() => {
    // A layout effect runs before the browser paints, so the caret is not seen to jump.
    const box = input.current;
    box?.setSelectionRange(box.value.length, box.value.length);
  }, [input]);

  // The order of the checks matters: dictation first, then whether the message is whole, then the
  // check for secrets, and only then is the old error cleared and anything stored or sent.
  const send = () => {
    // What is being dictated belongs to this message.
    const phase = dictation?.state.get().phase;
    // This press only ends the recording. The spoken text is added to the draft afterwards, so
    // sending now would leave it out.
    if (phase === 'listening') return void dictation?.finish();
    if (!isWhole || phase === 'transcribing') return;
    // The runtime refuses it, without saying why.
    if (containsCredentialLikeValue(draft.text)) return showError(t('chats.composer.secret'));
    showError(null);
    // Keeps the untrimmed text, because it is compared with draft.text to see whether the member
    // changed it. When the models are already known this clears an earlier entry, so the message
    // cannot go out twice.
    setEarly(isReading ? { text: draft.text, chatModelId: props.chatModelId ?? null, send: onSend } : null);
    // Without a model the draft stays in the box, untouched.
    if (!choice) return;
    // The choice is spread after the draft, so its model wins over the one stored there. "  hi "
    // goes out as "hi"; a draft with files but only spaces for text gets a fixed sentence instead.
    onSend({ ...draft, ...choice, text: draft.text.trim() || t('chats.composer.filesOnly') });
  };

  // An effect event sees the draft and choice of the latest render, so the effect below need not
  // list them and does not run again at each keystroke.
  const sendEarly = useEffectEvent(send);
  // Runs send a second time once the models have been read. By then isReading is false, so the
  // entry is cleared and the prompt goes out if there is a choice.
  useEffect(() => {
    if (isEarly && !isReading) sendEarly();
  }, [isEarly, isReading]);
  const forgetEarly = useEffectEvent(() => setEarly(null));
  // Forgetting the entry makes early null and isTakenBack false again, so this settles after one
  // round.
  useEffect(() => {
    if (isTakenBack) forgetEarly();
  }, [isTakenBack]);

  /** With nothing of their own in the box, the arrow keys walk through what the member sent before. */
  const recall = (step: -1 | 1, { selectionStart, selectionEnd, value }: HTMLTextAreaElement): boolean => {
    // An empty box stands one past the newest entry. With three entries, Up goes from 3 to 2 and
    // then to 1, and Down from 2 reaches 3. Text that matches no entry gives -1 and is never
    // overwritten; among equal entries the latest counts.
    const place = value === '' ? history.length : history.findLastIndex(({ text }) => text === value);
    // In a text of several lines the arrows must still move the caret. Up recalls only from the
    // first line and Down only from the last: in "a\nb" with the caret after "b", Up finds a line
    // break before it and is left to the browser.
    const beyondCaret = step < 0 ? value.slice(0, selectionStart) : value.slice(selectionEnd);
    if (place < 0 || place + step < 0 || place + step > history.length || beyondCaret.includes('\n'))
      return false;
    // The place just past the newest entry has no text, so stepping down to it empties the box
    // again.
    setText(history[place + step]?.text ?? '');
    return true;
  };

  const onKeyDown = (event: KeyboardEvent<HTMLTextAreaElement>) => {
    // The Enter that confirms a composed character sends nothing.
    if (event.nativeEvent.isComposing) return;
    const { key, shiftKey, currentTarget } = event;
    // The first helper that takes the key ends the chain. They come before Enter and the arrows,
    // so an open picker can use those keys without sending the message or recalling an old one.
    const isSpent = mentions.onKeyDown(event) || skills.onKeyDown(event) || typing.onKeyDown(event);
    if (isSpent) event.preventDefault();
    else if (shiftKey) return;
    else if (key === 'Enter') {
      // Keeps the line break out of the box. Shift+Enter has already returned above, so the
      // browser still inserts one there.
      event.preventDefault();
      send();
    } else if (
      (key === 'ArrowUp' || key === 'ArrowDown') &&
      recall(key === 'ArrowUp' ? -1 : 1, currentTarget)
    ) {
      // Only when something was recalled; otherwise the caret moves as usual.
      event.preventDefault();
    }
  };

  const onDragOver = (event: DragEvent) => {
    // Dragged text is left to the browser, which can drop it into the textarea itself.
    if (!event.dataTransfer.types.includes('Files')) return;
    // Without this the browser does not accept a drop here.
    event.preventDefault();
    setDropping(true);
  };
  const onDrop = (event: DragEvent) => {
    setDropping(false);
    // A drop without files keeps its default behaviour; with files the default is prevented, or
    // the browser might open them in place of the app.
    if (event.dataTransfer.files.length === 0) return;
    event.preventDefault();
    input.current?.focus();
    attachments.add([...event.dataTransfer.files]);
  };
  // Does by code what typing the sign would do. Setting the value fires no change event, so typing
  // is told the new text and a caret at its end, or no picker would open.
  const startMention = (sign: '@' | '/') => {
    const text = appended(draft.text, sign);
    setText(text);
    typing.start(text, text.length);
    input.current?.focus();
  };
  const nameOf = (handle: string) => fileNames.get(handle) ?? '';
  // A fresh error of the box itself comes first, then the note about lost files, and the reason
  // the last message failed only when no files were lost.
  const shownError = error ?? (draft === saved ? failure : t('chats.composer.filesLost'));

  return (
    <>
      <AgentStateNote />
      {choice && <LimitNote modelId={choice.selectedModelId} onCheck={props.onCheckLimit} />}
      {isEarly && <Note icon={Clock} text={t('chats.composer.early')} />}
      <div
        role="group"
        aria-label={t('chats.composer.label')}
        className={classes(css.composer, props.line && css.line)}
        onDragOver={onDragOver}
        onDragLeave={() => setDropping(false)}
        onDrop={onDrop}
        onFocus={returnFocusToBox}
      >
        {mentions.picker}
        {skills.picker}
        {dropping && <p className={css.drop}>{t('chats.composer.drop')}</p>}
        <ul className={css.chips}>
          {draft.attachmentHandleIds.map((handle) => (
            <Chip
              key={handle}
              icon={
                PICTURE_NAME.test(nameOf(handle)) ? (
                  <Thumbnail handle={handle} />
                ) : (
                  <FileText size={14} strokeWidth={1.75} aria-hidden="true" />
                )
              }
              name={nameOf(handle)}
              onRemove={() => attachments.remove(handle)}
            />
          ))}
          {draft.workspaceReferenceIds.map((id) => (
            <Chip
              key={id}
              icon={<AtSign size={14} strokeWidth={1.75} aria-hidden="true" />}
              name={nameOf(id)}
              onRemove={() =>
                editDraft(record, (current) => ({
                  ...current,
                  workspaceReferenceIds: current.workspaceReferenceIds.filter((other) => other !== id),
                }))
              }
            />
          ))}
          {skills.chosen.map(({ libraryBranchId: id, label }) => (
            <Chip
              key={id}
              icon={<ScrollText size={14} strokeWidth={1.75} aria-hidden="true" />}
              name={label}
              onRemove={() => skills.remove(id)}
            />
          ))}
          {attachments.adding && (
            <li className={css.chip} aria-busy>
              <Spinner />
              <span>{t('chats.composer.adding')}</span>
            </li>
          )}
        </ul>
        <textarea
          ref={input}
          rows={1}
          data-message-box
          aria-label={t('chats.composer.message')}
          placeholder={placeholder}
          autoFocus={autoFocus}
          maxLength={MAX_PART_TEXT_LENGTH}
          value={draft.text}
          className={css.input}
          {...mentions.inputProps}
          {...skills.inputProps}
          onChange={({ currentTarget: { value, selectionStart } }) => {
            setText(value);
            typing.start(value, selectionStart);
          }}
          onSelect={({ currentTarget }) => typing.follow(currentTarget.selectionStart)}
          onKeyDown={onKeyDown}
          onPaste={(event) => {
            // Only pasted files are taken over; with none, the browser pastes the text normally.
            const files = pastedFiles(event.clipboardData);
            if (files.length === 0) return;
            event.preventDefault();
            attachments.add(files);
          }}
        />
        {shownError && <FaultLine>{shownError}</FaultLine>}
        <Suspense>{dictation && <DictationStatus dictation={dictation} />}</Suspense>
        <div className={css.bar}>
          <IconButton
            small
            icon={Paperclip}
            label={t('attachments.attach')}
            onClick={() => {
              // The member types on when the dialog has closed.
              input.current?.focus();
              attachments.choose();
            }}
          />
          <IconButton
            small
            icon={AtSign}
            label={t('chats.mention.button')}
            onClick={() => startMention('@')}
          />
          <IconButton
            small
            icon={ScrollText}
            label={t('skills.picker.button')}
            onClick={() => startMention('/')}
          />
          {props.resources && <ResourcePicker labels={props.resources} record={record} input={input} />}
          {choice && (
            <ModelPicker
              models={models}
              choice={choice}
              onChange={(chosen) => editDraft(record, (current) => ({ ...current, ...chosen }))}
            />
          )}
          {props.children}
          <div className={css.end}>
            {props.trailing}
            <DictationButton dictation={dictation} start={startDictation} />
            {(!onStop || !blank) && (
              <IconButton
                label={t(onStop ? 'chats.composer.queue' : 'chats.composer.send')}
                look="filled"
                off={!isWhole || !(choice || isReading)}
                className={classes(css.send, blank && choice !== null && css.idle)}
                onClick={send}
              >
                <ArrowUp size={16} strokeWidth={2} aria-hidden="true" />
              </IconButton>
            )}
            {onStop && (
              <IconButton
                label={t('chats.composer.stop')}
                look={blank ? 'filled' : 'outlined'}
                className={css.send}
                onClick={onStop}
              >
                <Square size={12} fill="currentColor" aria-hidden="true" />
              </IconButton>
            )}
          </div>
        </div>
      </div>
    </>
  );
}

interface ChipProps {
  readonly icon: ReactNode;
  readonly name: string;
  readonly onRemove: () => void;
}

/**
 * The same chip serves attachments, mentioned files and skills; the caller decides what removal
 * means. The name is also the title, so that a shortened one can be read in full.
 */
function Chip({ icon, name, onRemove }: ChipProps) {
  const { t } = useTexts();
  return (
    <li className={css.chip}>
      {icon}
      <span title={name}>{name}</span>
      <IconButton small label={t('attachments.remove', { name })} onClick={onRemove}>
        <X size={14} strokeWidth={1.75} aria-hidden="true" />
      </IconButton>
    </li>
  );
}
