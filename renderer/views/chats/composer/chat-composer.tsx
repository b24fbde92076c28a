/*
 * Connects the general message box to an existing chat. Draft, waiting follow-ups and the last
 * failure come from the chat's outbox, which also takes what the member sends. Project and folder
 * data serve to turn a failure code into a sentence that names the actual obstacle. While the chat
 * is busy the box offers to stop the run, and a full queue holds the box back.
 */
import { useEffect, useState, type RefObject } from 'react';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { useProjects } from '../../../app/current-project.ts';
import { useCell, useCellValue } from '../../../data/cell.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { useChatCommands } from '../commands.ts';
import { useChats, useWaitsByChat } from '../state/context.tsx';
import type { Conversation } from '../state/conversation.ts';
import { isBusy } from '../state/directory.ts';
import { refusalKey } from '../state/failures.ts';
import { MAX_FOLLOW_UPS } from '../state/outbox.ts';
import { hasFiles } from '../state/prompts.ts';
import { Composer } from './composer.tsx';
import { ContextRing } from './context-ring.tsx';
import { FollowUps } from './follow-ups.tsx';
import { useLastModel } from './models.ts';
import { FinishedTaskNote } from './notes.tsx';

interface ChatComposerProps {
  readonly session: HarnessSession;
  readonly conversation: Conversation;
  readonly input: RefObject<HTMLTextAreaElement | null>;
  readonly resources: readonly string[] | undefined;
}

export function ChatComposer({ session, conversation, input, resources }: ChatComposerProps) {
  const { t } = useTexts();
  const commands = useChatCommands(session);
  const chats = useChats();
  const outbox = chats.outbox(session.id);
  const { failure } = useCell(outbox.sending);
  // A full queue both holds the box and takes the place of any other failure text, because it is
  // what the member has to resolve first.
  const queueFull = useCellValue(outbox.record, ({ followUps }) => followUps.length >= MAX_FOLLOW_UPS);
  const withFiles = useCellValue(outbox.record, ({ draft }) => hasFiles(draft));
  // Whoever walks through the list by keyboard stays in it.
  const [autoFocus] = useState(() => !document.activeElement?.matches('[data-row]:focus-visible'));
  const chatModelId = useLastModel(session);
  const busy = isBusy(session);
  const isWaiting = useWaitsByChat().has(session.id);
  const { value: projects } = useProjects();
  // While the projects are still unknown this is false, so the chat is treated as one outside a
  // shared project until they arrive.
  const isOfProject =
    projects?.some(({ id, kind }) => id === session.projectId && kind === 'shared') ?? false;
  const isFolderOut = failure === 'project-folder-missing';
  const folder = useCellValue(chats.workspaces.state, (folders) =>
    folders.find(({ id }) => id === session.workspaceHandleId),
  );
  useEffect(() => {
    // The folder's availability may be older than the failure, and the choice of text below
    // depends on it, so the folders are read again.
    if (isFolderOut) void chats.workspaces.reload();
  }, [chats, isFolderOut]);
  // One that is gone for good has to be linked on the project's Files page.
  const unreachable = isFolderOut && (!isOfProject || folder?.availability === 'unavailable') && folder;
  // Needs a loaded project list: without one, every gives undefined and the comparison fails. A
  // missing right alone is not enough; the chat's project must also be absent from the list.
  const isProjectGone =
    failure === 'not-authorized' && projects?.every(({ id }) => id !== session.projectId) === true;
  // From the most specific to the general: a folder that cannot be reached, a project that is
  // gone, then the text for the code. For example, a missing folder in a shared project is named
  // here only if it is "unavailable"; otherwise the general text applies. Without a failure the
  // result is null.
  const refusal = unreachable
    ? t('chats.failures.folderUnreachable', { folder: unreachable.displayName })
    : isProjectGone && session.projectId && folder
      ? t('projects.gone', { name: folder.displayName })
      : failure && t(refusalKey(failure, withFiles, isOfProject));
  return (
    <>
      <FollowUps outbox={outbox} busy={busy} answerFirst={isWaiting} onEdit={() => input.current?.focus()} />
      {session.taskId && <FinishedTaskNote taskId={session.taskId} sessionId={session.id} />}
      <Composer
        record={outbox.record}
        chatModelId={chatModelId}
        input={input}
        autoFocus={autoFocus}
        placeholder={t(busy ? 'chats.composer.whileWorking' : 'chats.composer.placeholder')}
        failure={queueFull ? t('chats.queue.full', { count: MAX_FOLLOW_UPS }) : refusal}
        held={queueFull}
        resolveWorkspace={() => Promise.resolve(session.workspaceHandleId)}
        onSend={(prompt) => void outbox.submit(prompt)}
        onStop={busy ? () => void commands.stop() : undefined}
        onCheckLimit={() => conversation.readUsage(true)}
        trailing={<ContextRing session={session} conversation={conversation} />}
        resources={resources}
      />
    </>
  );
}
