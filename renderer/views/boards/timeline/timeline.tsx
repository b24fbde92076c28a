/*
 * Draws the history of an item as a folded list of chapters. The steps of replaced tasks and of
 * the current stages are gathered first; their ids fetch the chats, and toChapters joins both and
 * drops stages without begun work. Chats that belong to no task come last, under a heading of
 * their own. Within a run the order is its status line, its chats and its hand-off.
 */
import { CornerDownRight } from 'lucide-react';
import type { TaskHandoff } from '../../../../main/contracts/work-items/handoff.ts';
import { useNow } from '../../../data/now.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Fold } from '../../../parts/fold.tsx';
import { StatusIcon } from '../../../parts/status.tsx';
import { momentText } from '../../../rules/days.ts';
import AgentReply, { HandoffFiles } from '../../tasks/agent/reply.tsx';
import { useTaskChats } from '../../tasks/agent/use-task-chats.ts';
import { shownStep, type Step, type Workflow } from '../../workflows/steps.ts';
import { toChapters, type Run, type Stage } from './chapters.ts';
import { TimelineChat } from './chat.tsx';
import css from './timeline.module.css';

interface ItemTimelineProps {
  readonly workflow: Workflow;
  readonly stages: readonly Stage[];
}

/** An item's runs stage by stage, with their chats and hand-offs, then the chats about the item itself. */
export default function ItemTimeline({ workflow, stages }: ItemTimelineProps) {
  const { t } = useTexts();
  // A replaced task no longer has a place on the board.
  const earlier = { id: '', name: t('boards.timeline.earlier'), steps: workflow.earlierRuns ?? [] };
  // Replaced tasks come first as a stage of their own, which toChapters removes when it has no
  // begun run.
  const all = [earlier, ...stages];
  // Chats are fetched for tasks that are not the member's own. The steps of users stay in `all`,
  // since a hand-off still brings them into a chapter.
  const agentTaskIds = all.flatMap(({ steps }) =>
    steps.filter(({ execution }) => execution !== 'user').map(({ id }) => id),
  );
  // The rest of this component takes the last chat of this list for the newest. toReversed makes a
  // copy, so the array from the hook is left as it is.
  const chats = useTaskChats(agentTaskIds, workflow.id).toReversed();
  const chapters = toChapters(all, chats);
  // toChapters looks chats up by step id, so those with a null task would otherwise appear
  // nowhere.
  const itemChats = chats.filter(({ taskId }) => taskId === null);
  if (chapters.length === 0 && itemChats.length === 0) return null;
  // The comparison is with the whole list, not with the chats of one run, so at most one chat of
  // the item starts unfolded.
  const listed = (shown: Run['chats']) =>
    shown.map((chat) => <TimelineChat key={chat.id} chat={chat} newest={chat === chats.at(-1)} />);
  return (
    <Fold label={t('chats.title')}>
      <ol className={css.chapters}>
        {chapters.map(({ id, name, runs }) => (
          <li key={id}>
            <h4>{name}</h4>
            {runs.map((run) => (
              <div key={run.step.id} className={css.run}>
                <RunLine step={run.step} />
                {listed(run.chats)}
                {run.step.handoff && <Handoff taskId={run.step.id} handoff={run.step.handoff} />}
              </div>
            ))}
          </li>
        ))}
        {itemChats.length > 0 && (
          <li>
            <h4>{t('boards.timeline.about')}</h4>
            <div className={css.run}>{listed(itemChats)}</div>
          </li>
        )}
      </ol>
    </Fold>
  );
}

function RunLine({ step }: { readonly step: Step }) {
  const texts = useTexts();
  const now = useNow();
  const { status, label } = shownStep(step);
  // A step that has not ended leaves this empty, and the filter below then drops it together with
  // the separator.
  const ended = step.completedAt && momentText(new Date(step.completedAt), now, texts);
  return (
    <p className={css.runLine}>
      <StatusIcon status={status} label={texts.t(label)} />
      <b>{step.title}</b>
      <small>{[step.owner.name, ended].filter(Boolean).join(' · ')}</small>
    </p>
  );
}

function Handoff({ taskId, handoff }: { readonly taskId: string; readonly handoff: TaskHandoff }) {
  const { t } = useTexts();
  return (
    <div className={css.handoff}>
      <h5>
        <CornerDownRight size={14} strokeWidth={1.75} aria-hidden="true" />
        {t('boards.timeline.handoff')}
      </h5>
      {handoff.summary !== null && <AgentReply taskId={taskId} text={handoff.summary} />}
      {handoff.files.length > 0 && <HandoffFiles taskId={taskId} files={handoff.files} />}
    </div>
  );
}
