/*
 * Shows what a chat is waiting for and how far its to-do list has come. The waits are read anew on
 * each render, and one piece of local state, the member's last choice, decides which of them is
 * open; the others appear as folded lines. Opening or folding goes through one function, which
 * stores the choice and then moves the focus into the changed entry. The to-do list below has its
 * own expanded flag, kept in the chat's record.
 */
import {
  CircleCheck,
  CircleDashed,
  CircleQuestionMark,
  CircleSlash,
  ListTodo,
  ShieldCheck,
} from 'lucide-react';
import { useRef, useState } from 'react';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import type { HarnessTodo } from '../../../../main/contracts/harness/todos.ts';
import { useCellValue } from '../../../data/cell.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { classes } from '../../../parts/classes.ts';
import { focusSoon } from '../../../parts/focus.ts';
import { CircleProgress } from '../../../parts/status.tsx';
import { useChats, useWaitsByChat } from '../state/context.tsx';
import type { Conversation } from '../state/conversation.ts';
import { isBusy } from '../state/directory.ts';
import type { ChatRecord } from '../state/prompts.ts';
import { isApproval, waitId, type Wait } from '../state/waits.ts';
import { ApprovalCard } from './approval-card.tsx';
import { approvalHeading } from './approval-texts.ts';
import { FoldedLine } from './card-frame.tsx';
import css from './dock.module.css';
import { QuestionCard } from './question-card.tsx';

const isOpenTodo = ({ status }: HarnessTodo) => status === 'pending' || status === 'in_progress';

interface DockProps {
  readonly session: HarnessSession;
  readonly conversation: Conversation;
  readonly onAnswered: () => void;
}

/** The one card above the composer: what waits for the member, of which the oldest is open, and the to-do list. */
export function Dock({ session, conversation, onAnswered }: DockProps) {
  const { t } = useTexts();
  const chats = useChats();
  // Waits are looked up under the root of this session's chat, while the to-do list and its record
  // belong to the session itself.
  const waits = useWaitsByChat().get(chats.rootOf(session.id)) ?? [];
  const todos = useCellValue(conversation.progress, (progress) => progress.todos);
  const [choice, setChoice] = useState<{ readonly id: string; readonly folded: boolean } | null>(null);
  const dock = useRef<HTMLElement>(null);
  // The choice is matched by id on every render. Once the chosen wait is answered and leaves the
  // list, the match fails and the choice loses its effect without being reset.
  const chosen = waits.find((wait) => waitId(wait) === choice?.id);
  // With waits A, B and C and no choice, A is open. Choosing B opens B alone, and folding B leaves
  // all three folded, since the choice still points at B. When B is gone, A opens again.
  const open = chosen ? (choice?.folded ? undefined : chosen) : waits[0];
  // A finished list stays visible while the session is busy and disappears once it is idle.
  const showsTodos = todos.some(isOpenTodo) || (todos.length > 0 && isBusy(session));
  const headingOf = (wait: Wait) =>
    isApproval(wait) ? approvalHeading(wait, t) : wait.questions[0]?.question;

  const show = (wait: Wait, folded: boolean) => {
    setChoice({ id: waitId(wait), folded });
    // The id is escaped because it may hold characters that mean something in a selector.
    const place = `[data-wait="${CSS.escape(waitId(wait))}"] button`;
    // The open card and the folded line are different elements, so the new button exists only
    // after React has rendered the choice. The search therefore waits for a frame and runs inside
    // the callback.
    requestAnimationFrame(() => focusSoon(() => dock.current?.querySelector(place)));
  };
  const card = (wait: Wait) => {
    const props = { onAnswered, onFold: () => show(wait, true) };
    // Comparing by identity works because open is taken from the same array in the same render.
    if (wait === open)
      return isApproval(wait) ? (
        <ApprovalCard wait={wait} {...props} />
      ) : (
        <QuestionCard wait={wait} {...props} />
      );
    return (
      <FoldedLine
        icon={isApproval(wait) ? ShieldCheck : CircleQuestionMark}
        label={
          isApproval(wait)
            ? t('chats.dock.approval')
            : t('chats.dock.questions', { count: wait.questions.length })
        }
        detail={headingOf(wait)}
        onClick={() => show(wait, false)}
      />
    );
  };
  // The status line stays mounted even when it is empty, because screen readers announce a change
  // inside an existing live region more reliably than a region that has just appeared.
  return (
    <>
      <p role="status" className="visually-hidden">
        {waits.length > 0 && t('shell.waiting', { count: waits.length })}
      </p>
      {(waits.length > 0 || showsTodos) && (
        <section
          ref={dock}
          aria-label={t(waits.length > 0 ? 'chats.dock.label' : 'chats.todos.label')}
          className={classes(css.dock, waits.length > 0 && css.waiting)}
        >
          {waits.map((wait) => (
            <div key={waitId(wait)} data-wait={waitId(wait)} className={css.wait}>
              {card(wait)}
            </div>
          ))}
          {showsTodos && <Todos todos={todos} record={chats.outbox(session.id).record} />}
        </section>
      )}
    </>
  );
}

function Todos({ todos, record }: { readonly todos: readonly HarnessTodo[]; readonly record: ChatRecord }) {
  const { t } = useTexts();
  // The flag lives in the record rather than in component state, so it does not depend on this
  // component staying mounted.
  const expanded = useCellValue(record, ({ todoExpanded }) => todoExpanded);
  // Cancelled items count neither as done nor towards the total: of four items with two completed
  // and one cancelled, the label gets 2 of 3. The expanded list still shows all four.
  const counted = todos.filter(({ status }) => status !== 'cancelled');
  const done = counted.filter(({ status }) => status === 'completed').length;
  // The item in progress is preferred; without one, the first pending item is named.
  const current = todos.find(({ status }) => status === 'in_progress') ?? todos.find(isOpenTodo);
  return (
    <div>
      <FoldedLine
        icon={ListTodo}
        label={t('chats.todos.progress', { done, count: counted.length })}
        detail={expanded ? undefined : current?.content}
        expanded={expanded}
        onClick={() => record.change((entry) => ({ ...entry, todoExpanded: !expanded }))}
      />
      {expanded && (
        <ol className={css.todos} tabIndex={0} aria-label={t('chats.todos.label')}>
          {todos.map((todo) => (
            <li key={todo.id} className={isOpenTodo(todo) ? undefined : css.closed}>
              <span role="img" aria-label={t(`chats.todos.${todo.status}`)}>
                <TodoIcon status={todo.status} />
              </span>
              {todo.content}
            </li>
          ))}
        </ol>
      )}
    </div>
  );
}

function TodoIcon({ status }: Pick<HarnessTodo, 'status'>) {
  // This has to return before the lookup below, which has no icon for in_progress.
  if (status === 'in_progress') return <CircleProgress size={16} />;
  const Icon = { completed: CircleCheck, pending: CircleDashed, cancelled: CircleSlash }[status];
  return (
    <Icon
      size={16}
      strokeWidth={1.75}
      color={status === 'completed' ? 'var(--success)' : 'var(--quiet)'}
      aria-hidden="true"
    />
  );
}
