import type { ReactNode } from 'react';
import type { TaskCommentView } from '../../../../main/contracts/product-api/tasks/comments.ts';
import { cutText } from '../../../../main/contracts/values/text.ts';
import { useReading } from '../../../data/context.tsx';
import { loadable } from '../../../parts/loadable.tsx';
import { FIRST_COMMENTS } from '../comment-outbox.ts';
import css from '../panel.module.css';
import type { Task } from '../task.ts';

/** More than four lines hold. */
const MAX_QUOTED = 1000;

export const quoted = (text: string) => cutText(text, MAX_QUOTED);

export const AgentReply = loadable(() => import('./reply.tsx'));

/** An agent's reply is published under the account of the task's owner. */
export function isAgentReply({ kind, sessionName }: TaskCommentView): boolean {
  return kind === 'automated' && Boolean(sessionName);
}

interface LastWordsProps {
  readonly task: Task;
  readonly kind: 'result' | 'question';
  /** When the run's chat began, if it lies on this computer: what came before was said in a run that was reset. */
  readonly since: string | undefined;
  /** Shown where the agent has said nothing. */
  readonly children?: ReactNode;
}

/** How the agent's result or question begins. Its latest reply holds what the task itself does not. */
export function LastWords({ task, kind, since, children }: LastWordsProps) {
  const { value } = useReading('tasks.comments', { taskId: task.id, page: FIRST_COMMENTS });
  const reply = value?.items.find(isAgentReply);
  const isOld = reply && since !== undefined && Date.parse(reply.createdAt) < Date.parse(since);
  const words = (kind === 'result' && task.result) || (isOld ? null : reply?.body);
  if (!words) return children;
  return (
    <div className={css.lastWords}>
      <AgentReply taskId={task.id} text={quoted(words)} />
    </div>
  );
}
