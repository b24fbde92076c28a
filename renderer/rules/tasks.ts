import type { HarnessSession } from '../../main/contracts/harness/sessions.ts';
import { compareCodeUnits } from '../../main/contracts/values/text.ts';
import type { PlainTextKey } from '../i18n/texts.ts';
import type { ShownStatus, StatusGroup } from '../parts/status.tsx';

const GROUPS: ReadonlyMap<string, StatusGroup> = new Map([
  ['error', 'failed'],
  ['needs_attention', 'needs_someone'],
  ['needs_input', 'needs_someone'],
  ['needs_review', 'needs_someone'],
  ['in_progress', 'in_progress'],
  ['blocked', 'blocked'],
  ['waiting', 'waiting'],
  ['completed', 'done'],
  ['cancelled', 'done'],
]);

/** Where a task stands in lists: what has to happen next, rather than its exact status. */
export function taskStatusGroup(status: string, agentWorks: boolean): StatusGroup {
  if (status === 'in_progress' && agentWorks) return 'agent_working';
  return GROUPS.get(status) ?? 'not_started';
}

/** The status that a task's icon and its label show. A skipped task counts as done, but nobody did it. */
export function shownStatus(
  status: string,
  group: StatusGroup,
  skippedAt?: string,
): { readonly status: ShownStatus; readonly label: PlainTextKey } {
  if (skippedAt !== undefined) return { status: 'cancelled', label: 'tasks.cards.skipped' };
  return status === 'cancelled'
    ? { status, label: 'tasks.cancelled' }
    : { status: group, label: `tasks.groups.${group}` };
}

/** Tasks are often named after their item, which stands above them already. */
export function withoutItem(task: string, item: string): string {
  if (!task.endsWith(item)) return task;
  const rest = task.slice(0, -item.length);
  return /[:–—-]\s*$/.test(rest) ? rest.replace(/\s*[:–—-]\s*$/, '') || task : task;
}

type TaskChat = Pick<HarnessSession, 'id' | 'createdAt' | 'state' | 'parentSessionId' | 'isSubagent'>;

/** The chat that opens with a task. Null stands for a list that is loading or could not be read. */
export function pickTaskChatSession<Chat extends TaskChat>(
  task: { readonly status: string },
  chats: readonly Chat[] | null,
): Chat | null {
  if (!chats) return null;
  if (task.status === 'needs_attention') {
    const waiting = chats.find(({ state }) => state === 'awaiting_question' || state === 'awaiting_approval');
    return waiting ?? chats[0] ?? null;
  }
  const [newest = null] = chats
    .filter(({ isSubagent, parentSessionId }) => isSubagent !== true && parentSessionId === null)
    .toSorted(
      (left, right) =>
        compareCodeUnits(right.createdAt, left.createdAt) || compareCodeUnits(left.id, right.id),
    );
  return newest;
}
