/*
 * Gathers what waits for the member into one grouped list: tasks, chats, automations, failed runs
 * and offered shares. Tasks come from the sections in `WAITING` and are sorted into groups by
 * `waitingTasks`; the rest are turned into `others`, rows that draw themselves. Both meet in
 * `groups`, which feeds the task list, while the panel shows the opened task beside it. Effects
 * read the remaining pages and look after the focus when the last row goes.
 */
import { Gift } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useAccount } from '../../app/account.tsx';
import { useCurrentProject } from '../../app/current-project.ts';
import { OfflineNotice } from '../../app/offline.tsx';
import { useNavigation } from '../../app/route.tsx';
import { useKeptState } from '../../data/kept.tsx';
import { useNow } from '../../data/now.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { catchFocus } from '../../parts/focus.ts';
import { ViewFrame } from '../../parts/frame.tsx';
import { PersonMark } from '../../parts/marks.tsx';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { approvalTitle, failureTitle } from '../automations/notices.tsx';
import { useReview } from '../automations/review.tsx';
import { useCurrentOwnAutomations } from '../automations/waiting.ts';
import { usePendingChats } from '../chats/state/context.tsx';
import type { Chosen } from '../library/item-bar.tsx';
import { OfferButtons, useOfferAnswers } from '../library/received.tsx';
import { useOffers } from '../library/shares.ts';
import { CloudButton } from '../tasks/cloud-button.tsx';
import { useTaskSteps } from '../tasks/commands.ts';
import { faultText } from '../tasks/faults.ts';
import type { OtherItem } from '../tasks/list-items.ts';
import { TaskList, type TaskListHandle } from '../tasks/list.tsx';
import { OtherRow } from '../tasks/row.tsx';
import { useTaskSections } from '../tasks/sections.ts';
import { declinedBy, type Task } from '../tasks/task.ts';
import { useTaskPanel } from '../tasks/use-task-panel.tsx';
import { withVariableLabels } from '../templates/variables.tsx';
import { Answer } from './answer.tsx';
import { AutomationRow } from './automation-row.tsx';
import { ChatRow } from './chat-row.tsx';
import { sharedRow, WAITING, WAITING_GROUPS, waitingTasks } from './waiting.ts';

export default function Pending() {
  const texts = useTexts();
  const { t } = texts;
  const now = useNow();
  const { go } = useNavigation();
  // Shared by the panel and `onSpread`. It is null while the list is not rendered, hence the
  // optional call below.
  const list = useRef<TaskListHandle>(null);
  const panel = useTaskPanel({ view: 'pending' }, list);
  const { sections, states, reload } = useTaskSections(WAITING);
  const { userId } = useAccount();
  const chats = usePendingChats();
  const offers = useOffers();
  const { projects } = useCurrentProject();
  const automations = useCurrentOwnAutomations();
  const { review, dialog } = useReview();
  const [, showInLibrary] = useKeptState<Chosen | null>('library:all', () => null);
  const answers = useOfferAnswers(({ id, componentType }) => {
    // Stored before `go`, so that the choice is already there when the library opens.
    showInLibrary({ id, componentType });
    go({ view: 'library' });
  });
  // Chats and automations stand in the same group, so their keys carry a prefix that keeps equal
  // ids apart. A group without an entry here falls back to an empty list further down.
  const others: Partial<Record<(typeof WAITING_GROUPS)[number], readonly OtherItem[]>> = {
    questions: [
      ...chats.map((chat) => ({
        key: `chat:${chat[0]}`,
        show: (tabIndex: number) => <ChatRow chat={chat} tabIndex={tabIndex} />,
      })),
      ...automations.waiting.map((automation) => ({
        key: `automation:${automation.id}`,
        show: (tabIndex: number) => (
          <AutomationRow
            name={automation.title}
            title={approvalTitle(automation, t)}
            place={automation.title}
            tabIndex={tabIndex}
            onOpen={() => void review(automation)}
          />
        ),
      })),
    ],
    failures: automations.failures.map((run) => ({
      key: `run:${run.instanceId}`,
      // The place stays empty when the run's project is not among the member's current projects.
      show: (tabIndex) => (
        <AutomationRow
          failed
          name={run.title}
          title={failureTitle(run, now, texts)}
          place={projects.find(({ id }) => id === run.projectId)?.name ?? ''}
          tabIndex={tabIndex}
          onOpen={() => go({ view: 'automations' })}
        />
      ),
    })),
    shares: offers.map((share) => ({
      key: `offer:${share.id}`,
      // Without an `onOpen`, this row is answered through its buttons alone.
      show: (tabIndex) => (
        <OtherRow
          icon={<Gift size={16} strokeWidth={1.75} aria-hidden="true" />}
          title={withVariableLabels(share.title)}
          place={t('library.from', { name: share.sender.name })}
          action={<OfferButtons share={share} answers={answers} tabIndex={tabIndex} />}
          end={<PersonMark person={share.sender} />}
          tabIndex={tabIndex}
        />
      ),
    })),
  };
  // Holds the keys from `sharedRow`, not task ids, so the steps stay listed one by one even when
  // the first of them is done and leaves.
  const [spread, setSpread] = useState<ReadonlySet<string>>(() => new Set());
  const onSpread = (task: Task) => {
    // React skips the update when it gets the same object back, so the key goes into a copy of the
    // set.
    setSpread((current) => new Set(current).add(sharedRow(task)));
    // The button goes with the shared row.
    list.current?.focus();
  };
  // Groups appear in the order of `WAITING_GROUPS`. One with neither tasks nor other rows is
  // dropped, which lets `hasRows` go by the number of groups alone.
  const groups = WAITING_GROUPS.map((id) => ({
    id,
    label: t(`pending.groups.${id}`),
    others: others[id] ?? [],
    ...waitingTasks(states, id, userId, spread),
    person: id === 'declined' ? declinedBy : undefined,
    onSpread,
  })).filter((group) => group.tasks.length + group.others.length > 0);
  // What waits longest is on the last page.
  useEffect(() => {
    // Each page that arrives changes `states` and runs this again until no section has more. A
    // section that is loading is not asked twice, and one with a fault is left alone, as it would
    // otherwise be asked again and again.
    for (const { id, more, loading, fault } of states) if (more && !loading && !fault) sections.readMore(id);
  }, [sections, states]);

  const hasRows = groups.length > 0;
  // `catchFocus` is handed back as the cleanup, so it runs when the rows go or the view is left,
  // not when they appear.
  useEffect(() => {
    // The last row takes the focus with it.
    return hasRows ? catchFocus : undefined;
  }, [hasRows]);

  // Looked at only when there are no rows, so a fault in one section does not hide what the others
  // brought. The fault `saved` is passed over, and the skeleton or the empty state shows instead.
  const fault = states.find((state) => state.fault)?.fault;
  // A row that stands for several steps offers only to show each of them, because an answer would
  // reach just its first task. Of the others, a step that has not begun gets the start button
  // unless it is a pending share or was declined; the rest get `Answer`. A task missing from
  // `equal` counts as one.
  const content = hasRows ? (
    <TaskList
      ref={list}
      label={t('pending.title')}
      groups={groups}
      openId={panel.openId}
      onOpen={panel.open}
      onEnter={panel.enter}
      onEscape={panel.close}
      action={(task) =>
        groups.some(({ equal }) => (equal.get(task.id) ?? 1) > 1) ? (
          <Button small onClick={() => onSpread(task)}>
            {t('pending.showEach')}
          </Button>
        ) : task.status === 'not_started' && task.assignmentStatus !== 'pending' && !declinedBy(task) ? (
          <Begin task={task} onOpen={panel.open} />
        ) : (
          <Answer task={task} onOpen={panel.open} />
        )
      }
    />
  ) : fault && fault !== 'saved' ? (
    <Failure title={t('tasks.listFailed')} text={faultText(t, fault)} onRetry={reload} />
  ) : states.some(({ loading }) => loading) ? (
    <SkeletonRows count={6} />
  ) : (
    <Empty
      title={t('pending.empty')}
      text={t('pending.emptyText')}
      action={<Button onClick={() => go({ view: 'tasks' })}>{t('pending.allTasks')}</Button>}
    />
  );
  // The question and the review dialog stand outside the content, so they stay when the last row
  // goes and the empty state replaces the list.
  return (
    <ViewFrame title={t('pending.title')} strip={<OfflineNotice />} detail={panel.panel}>
      {content}
      {answers.question}
      {dialog}
    </ViewFrame>
  );
}

/** Whoever begins a step wants to see what it asks for. */
function Begin({ task, onOpen }: { readonly task: Task; readonly onOpen: (task: Task) => void }) {
  const { t } = useTexts();
  const steps = useTaskSteps();
  return (
    <CloudButton
      small
      working={steps.working !== null}
      onClick={() => {
        // The task opens first and the command is not awaited, so the panel does not wait for the
        // answer.
        onOpen(task);
        void steps.runAndTell({ kind: 'start', taskId: task.id, expectedRevision: task.revision });
      }}
    >
      {t('tasks.start')}
    </CloudButton>
  );
}
