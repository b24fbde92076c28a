/*
 * Holds what a member can do to a chat, as hooks that bind the commands to one session. A command
 * calls the engine through the relay; writes pass through write or change, which bring the
 * directory in line with the outcome before the caller goes on. Failures end either in a notice
 * or, for commands run by a dialog, in a returned sentence. Outbox, navigation and drafts are
 * shared state that is mostly touched after the engine has agreed, so a refused command leaves
 * them as they were.
 */
import type { HarnessMessage } from '../../../main/contracts/harness/messages.ts';
import type { HarnessSession, HarnessSessionLifecycle } from '../../../main/contracts/harness/sessions.ts';
import { MAX_PINNED_HARNESS_SESSIONS } from '../../../main/contracts/harness/ui-state.ts';
import { cutText } from '../../../main/contracts/values/text.ts';
import { useTexts } from '../../i18n/context.tsx';
import { useToast, type Toast } from '../../parts/toasts.tsx';
import { useUndoOffers, type UndoOffer } from '../../parts/undo.ts';
import { useChats, useOpenChat } from './state/context.tsx';
import { failureKey } from './state/failures.ts';
import { editDraft, withPromptWithdrawn, type Prompt } from './state/prompts.ts';
import { resultOf, type Result } from './state/relay.ts';
import { chatTitle, MAX_TITLE_LENGTH } from './titles.ts';

/** Tells the member of a failure, with what else the notice offers, and passes the result on. */
export function useReportFailure() {
  const { t } = useTexts();
  const toast = useToast();
  return <Value>(result: Result<Value>, offer?: Partial<Toast>): Result<Value> => {
    // The offer is spread last, so it can add an action or a lifetime and also replace the tone or
    // the text.
    if (!result.ok) toast({ tone: 'warning', text: t(failureKey(result.code)), ...offer });
    return result;
  };
}

/** Lets the member choose a folder, in which the new chat then begins. Returns whether they did. */
export function useWorkInFolder() {
  const { workspaces, newChat } = useChats();
  const report = useReportFailure();
  return async (): Promise<boolean> => {
    // nextAdded is read after the attempt has ended, so it concerns a later folder. The refusal
    // thus outlasts a choice that is closed without a folder and goes once one is added.
    const added = report(await workspaces.add(), { until: workspaces.nextAdded });
    // A successful result without a value means that no folder was chosen; that is no failure and
    // gets no notice.
    if (!added.ok || !added.value) return false;
    newChat.placeIn(added.value.id);
    return true;
  };
}

/** What a member does to a chat. Commands that a dialog runs return the sentence of their failure, or null. */
export function useChatCommands(session: HarnessSession) {
  const { t } = useTexts();
  const toast = useToast();
  const report = useReportFailure();
  const openChat = useOpenChat();
  const undos = useUndoOffers('chats');
  const chats = useChats();
  const { relay, directory } = chats;
  const chat = { schemaVersion: 1, sessionId: session.id } as const;

  /** A failed write may have been made all the same, so the list is read again before another try is offered. */
  async function write<Value>(call: Promise<Result<Value>>): Promise<Result<Value>> {
    const result = await call;
    if (!result.ok) await directory.reload();
    return result;
  }

  // Only for calls that answer with a session, which replaces the one in the directory. Deletion
  // has no session to put there and uses write directly.
  async function change(call: Promise<Result<HarnessSession>>): Promise<Result<HarnessSession>> {
    const result = await write(call);
    if (result.ok) directory.put(result.value);
    return result;
  }

  const refusal = (result: Result<unknown>) => (result.ok ? null : t(failureKey(result.code)));

  // Fetches a sent message in the form the message box needs. Null means that the failure has
  // already been reported, so callers just stop.
  async function readPrompt(message: HarnessMessage): Promise<Prompt | null> {
    const snapshot = report(await relay.call('messages.restore', { ...chat, messageId: message.id }));
    if (!snapshot.ok) return null;
    // Files need a name to be shown in the box. Handles without a known name get a general one
    // first; the loop after this one then passes on the names that the message itself has for its
    // attachments.
    for (const handle of [...snapshot.value.attachmentHandleIds, ...snapshot.value.workspaceReferenceIds]) {
      chats.fileNames.touch(handle, chats.fileNames.get(handle) ?? t('chats.composer.savedFile'));
    }
    for (const part of message.parts) {
      if (part.kind === 'attachment') chats.fileNames.touch(part.attachmentHandleId, part.displayName);
    }
    // Takes off the fields that address the message, so that only the prompt itself is left.
    const { schemaVersion: _version, sessionId: _chat, messageId: _message, ...prompt } = snapshot.value;
    return prompt;
  }

  // The second parameter is set only when an "Undo" calls this again. It carries the same offer
  // through each try and marks the call as an undo.
  async function setLifecycle(lifecycle: HarnessSessionLifecycle, again?: UndoOffer): Promise<void> {
    const restore = (offer: UndoOffer) => void setLifecycle('active', offer);
    const undo = again ?? undos.offer([session.id], t('chats.undo'), restore);
    // If an undo fails, its offer goes into the warning, so the member can press "Undo" again. A
    // first try has no offer to pass and shows a plain warning.
    const changed = report(await change(relay.call('sessions.lifecycle', { ...chat, lifecycle })), again);
    if (!changed.ok) return;
    if (lifecycle === 'active') {
      void chats.outbox(session.id).drain();
      // Archiving took the chat out of view, so an undo opens it again. Restoring from the menu
      // leaves the selection alone.
      if (again) openChat(session.id);
      return;
    }
    // Pin and selection go only after the engine has archived the chat; a refusal keeps both. An
    // undo does not bring the pin back.
    pin(false);
    if (chats.navigation.get().selectedSessionId === session.id) chats.select(null);
    toast({ tone: 'success', text: t('chats.archived'), ...undo });
  }

  function pin(pinned: boolean): void {
    // Leaving out the chat's own id first keeps it from being listed twice or counted against the
    // limit. Pinning a pinned chat moves it to the end. Unpinning skips the limit check.
    const others = chats.navigation.get().pinnedSessionIds.filter((id) => id !== session.id);
    if (pinned && others.length >= MAX_PINNED_HARNESS_SESSIONS) {
      toast({ tone: 'info', text: t('chats.tooManyPinned', { count: MAX_PINNED_HARNESS_SESSIONS }) });
      return;
    }
    chats.navigation.change((value) => ({
      ...value,
      pinnedSessionIds: pinned ? [...others, session.id] : others,
    }));
  }

  return {
    pin,
    setLifecycle,
    readPrompt,

    rename: async (title: string) => refusal(await change(relay.call('sessions.rename', { ...chat, title }))),

    async remove(): Promise<string | null> {
      const deleted = await write(relay.call('sessions.delete', chat));
      // write has asked for the list again by now. If the chat is no longer in it, the deletion
      // did happen despite the failed answer, and the cleanup below still has to run.
      if (!deleted.ok && directory.get(session.id)) return refusal(deleted);
      // An "Undo" left over from archiving would otherwise try to restore a chat that no longer
      // exists.
      undos.withdraw([session.id]);
      chats.forget(session.id);
      return null;
    },

    /** Copies the whole chat, or what lies before one of the member's messages, which then waits in the message box. */
    async fork(before?: HarnessMessage): Promise<void> {
      const prompt = before && (await readPrompt(before));
      // Undefined and null differ here: undefined means that the whole chat is copied and no
      // message is needed, null that the message could not be read.
      if (prompt === null) return;
      // The wording for a copy lengthens the title, so a title already near the limit has to be
      // cut again.
      const title = cutText(t('chats.forkTitle', { title: chatTitle(session, t) }), MAX_TITLE_LENGTH);
      const request = { ...chat, messageId: before?.id ?? null, title };
      const fork = report(await change(relay.call('sessions.fork', request)));
      if (!fork.ok) return;
      if (prompt) chats.outbox(fork.value.id).restore(prompt);
      // By now change has put the copy into the directory and its outbox holds the prompt, so the
      // page finds both when it opens.
      openChat(fork.value.id);
    },

    /** Takes back a message of the member and all that followed; the message returns to the message box. */
    async revert(message: HarnessMessage): Promise<boolean> {
      // Read before anything is taken back: if the message cannot be restored to the box, the
      // conversation stays untouched.
      const prompt = await readPrompt(message);
      if (!prompt) return false;
      const request = { ...chat, messageId: message.id, partId: null };
      const reverted = report(await change(relay.call('sessions.revert', request)));
      if (reverted.ok) chats.outbox(session.id).restore(prompt);
      return reverted.ok;
    },

    async unrevert(): Promise<void> {
      const messageId = session.revertedMessageId;
      // A failure here is not reported and does not stop the command. The messages still come
      // back; only the draft then keeps the text that the revert had put there.
      const prompt = messageId && (await relay.call('messages.restore', { ...chat, messageId }));
      const back = report(await change(relay.call('sessions.unrevert', chat)));
      if (back.ok && prompt?.ok) {
        editDraft(chats.outbox(session.id).record, (draft) => withPromptWithdrawn(draft, prompt.value));
      }
    },

    async compact(): Promise<void> {
      const conversation = chats.conversation(session.id);
      // Set before the call so that the progress shows at once. Success only means that compacting
      // has started, so the mark is cleared here just for a refusal.
      conversation.progress.patch({ compaction: 'running' });
      const started = report(await relay.call('sessions.compact', chat));
      if (!started.ok) conversation.progress.patch({ compaction: null });
    },

    async exportToFile(): Promise<void> {
      const request = { organizationId: relay.organizationId, sessionId: session.id };
      // Saving goes through the desktop's files and not the relay, so resultOf brings the answer
      // into the same form. An answer with a status other than "saved" gets no notice.
      const saved = await resultOf(relay.desktop.files.saveSessionExport(request));
      if (!saved.ok) toast({ tone: 'warning', text: t('chats.exportFailed') });
      else if (saved.value.status === 'saved') toast({ tone: 'success', text: t('chats.exported') });
    },

    async stop(): Promise<void> {
      const messageId = chats.conversation(session.id).latestPromptId;
      if (!messageId) return;
      // Pausing comes before the cancellation; otherwise a waiting follow-up could go out as soon
      // as the run ends.
      chats.outbox(session.id).pause();
      const stopped = report(await relay.call('messages.cancel', { ...chat, messageId }));
      // Without an engine no event says that the run is over.
      if (!stopped.ok) await directory.verify();
    },
  };
}
