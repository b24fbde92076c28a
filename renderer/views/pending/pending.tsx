import { useEffect, useMemo, useRef } from 'react';
import { OfflineNotice } from '../../app/offline.tsx';
import { useNavigation } from '../../app/route.tsx';
import { useKeptState } from '../../data/kept.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { catchFocus } from '../../parts/focus.ts';
import { ViewFrame } from '../../parts/frame.tsx';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { WaitingChats } from '../chats/list/waiting-chats.tsx';
import { usePendingChats } from '../chats/state/context.tsx';
import type { Chosen } from '../library/item-bar.tsx';
import { ReceivedShares } from '../library/received.tsx';
import { useOffers } from '../library/shares.ts';
import { faultText } from '../tasks/commands.ts';
import { TaskList, type TaskListHandle } from '../tasks/list.tsx';
import { useTaskSections } from '../tasks/sections.ts';
import { useTaskPanel } from '../tasks/use-task-panel.tsx';
import { Answer } from './answer.tsx';
import css from './pending.module.css';
import { WAITING, WAITING_GROUPS, waitingTasks } from './waiting.ts';

export default function Pending() {
  const { t } = useTexts();
  const { go } = useNavigation();
  const list = useRef<TaskListHandle>(null);
  const panel = useTaskPanel('pending', list);
  const { sections, states } = useTaskSections(WAITING);
  const groups = useMemo(
    () =>
      WAITING_GROUPS.map((id) => ({
        id,
        label: t(`pending.groups.${id}`),
        tasks: waitingTasks(states, id),
      })).filter(({ tasks }) => tasks.length > 0),
    [states, t],
  );
  // What waits longest is on the last page.
  useEffect(() => {
    for (const { id, more, loading, fault } of states) if (more && !loading && !fault) sections.readMore(id);
  }, [sections, states]);

  const hasRows = groups.length > 0;
  useEffect(() => {
    // The last row takes the focus with it.
    return hasRows ? catchFocus : undefined;
  }, [hasRows]);

  const chatsWait = usePendingChats().length > 0;
  const offersWait = useOffers().length > 0;
  const [, showInLibrary] = useKeptState<Chosen | null>('library:all', () => null);
  const openOffer = ({ id, componentType }: Chosen) => {
    showInLibrary({ id, componentType });
    go({ view: 'library' });
  };
  const fault = states.find((state) => state.fault)?.fault;
  const content = hasRows ? (
    <TaskList
      ref={list}
      label={t('pending.title')}
      groups={groups}
      openId={panel.openId}
      onOpen={panel.open}
      onEnter={panel.enter}
      onEscape={panel.close}
      action={(task) => <Answer task={task} onOpen={panel.open} />}
    />
  ) : fault && fault !== 'saved' ? (
    <Failure title={t('tasks.listFailed')} text={faultText(t, fault)} onRetry={sections.reload} />
  ) : states.some(({ loading }) => loading) ? (
    <SkeletonRows count={6} />
  ) : chatsWait || offersWait ? null : (
    <Empty
      title={t('pending.empty')}
      text={t('pending.emptyText')}
      action={<Button onClick={() => go({ view: 'tasks' })}>{t('pending.allTasks')}</Button>}
    />
  );
  return (
    <ViewFrame title={t('pending.title')} strip={<OfflineNotice />} detail={panel.panel}>
      <div className={css.lists}>
        <WaitingChats />
        <ReceivedShares type={null} className={css.offers} onOpen={openOffer} />
        {content && <div className={css.tasks}>{content}</div>}
      </div>
    </ViewFrame>
  );
}
