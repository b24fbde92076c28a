/*
 * Offers one menu entry for a chat: the way to its task, or a command that makes a task of it.
 * Making one sends the command with the model of the chat's draft, has the chat directory reload
 * and reports by toast, whose action opens the new task or tries again.
 */
import { SquareCheck } from 'lucide-react';
import type { HarnessSession } from '../../../main/contracts/harness/sessions.ts';
import { useNavigation } from '../../app/route.tsx';
import { useIsOffline, useRuntime } from '../../data/context.tsx';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { MenuItem } from '../../parts/menu.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { faultText } from '../tasks/faults.ts';
import { useChats } from './state/context.tsx';

/** Leads from a chat to its task, or makes one whose agent goes on in this chat. */
export function ChatTaskItem({ session }: { readonly session: HarnessSession }) {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  const { go } = useNavigation();
  const offline = useIsOffline();
  const toast = useToast();
  const chats = useChats();
  const { id: sessionId, taskId } = session;
  if (taskId) {
    return (
      <MenuItem icon={SquareCheck} onSelect={() => go({ view: 'tasks', taskId })}>
        {t('taskAgent.openTask')}
      </MenuItem>
    );
  }
  // Comes after the check for a task, so a subagent's chat that has one still leads to it.
  if (session.isSubagent) return null;

  // The runtime makes one task of a chat, however often it is asked.
  const makeTask = async () => {
    const modelId = chats.outbox(sessionId).record.get().draft.selectedModelId;
    const command = { kind: 'create_from_chat', sessionId, modelId } as const;
    const outcome = await settle(desktop.product['tasks.execute']({ command }, crypto.randomUUID()));
    // Not awaited, and done after a failure too, since the command may have taken effect all the
    // same.
    void chats.directory.reload();
    if (outcome.ok) {
      const action = {
        label: t('taskAgent.openTask'),
        run: () => go({ view: 'tasks', taskId: outcome.value.id }),
      };
      toast({ tone: 'success', text: t('taskAgent.madeOfChat'), action });
    } else if (outcome.fault !== 'saved') {
      // The outcome `saved` shows no toast. Retry runs the whole function again, so it reads the
      // draft's model anew and sends a new id.
      const text = outcome.fault === 'offline' ? faultText(t, 'offline') : t('taskAgent.notMadeOfChat');
      toast({ tone: 'critical', text, action: { label: t('common.retry'), run: () => void makeTask() } });
    }
  };
  // Compared with false on purpose: where `hasMessages` is undefined, the entry stays on.
  const isOff = offline || session.hasMessages === false || session.lifecycle === 'archived';
  return (
    <MenuItem icon={SquareCheck} off={isOff} onSelect={() => void makeTask()}>
      {t('taskAgent.makeOfChat')}
    </MenuItem>
  );
}
