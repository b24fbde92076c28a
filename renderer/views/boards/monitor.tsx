/*
 * Shows the current project's items on one workflow board and opens an item, or one of its tasks,
 * in a drawer beside it. The route holds the open workflowId and taskId, so opening, switching and
 * closing are calls to go, and the render follows. useShownBoard supplies the board and its
 * choices, while the search text and the mine switch reach Board through its filter. Control also
 * runs the other way: ShownBoard reads the open item and reports its branchId to chooseOfItem, so
 * a route that names just an item can still settle which board belongs to it.
 */
import { Plus, Users } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { useCurrentProject } from '../../app/current-project.ts';
import { OfflineNotice } from '../../app/offline.tsx';
import { useNavigation } from '../../app/route.tsx';
import { useIsOffline, useReading } from '../../data/context.tsx';
import { useDelayed } from '../../data/delayed.ts';
import { useKeptState } from '../../data/kept.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton } from '../../parts/button.tsx';
import { Drawer } from '../../parts/drawer.tsx';
import { SearchField } from '../../parts/field.tsx';
import { focusSoon } from '../../parts/focus.ts';
import { ViewFrame } from '../../parts/frame.tsx';
import { Select } from '../../parts/menu.tsx';
import { EntityIcon } from '../../parts/stage.tsx';
import { Empty, Failure } from '../../parts/states.tsx';
import { ProjectChat } from '../chats/area/project-chat.tsx';
import { TaskPanel } from '../tasks/panel.tsx';
import { ProjectPlace } from '../projects/place.tsx';
import { WorkflowProject } from '../workflows/workflow-project.tsx';
import { Board, ColumnSkeletons } from './board.tsx';
import css from './board.module.css';
import { useEntityName, useShownBoard } from './choices.ts';
import { boardFaultText } from './faults.ts';
import { ItemPanel } from './item.tsx';
import { BoardMembers } from './members.tsx';
import { newItemText } from './names.ts';
import { NewItem } from './new-item.tsx';
import { itemRequest, type Card } from './requests.ts';
import { WhoseSwitcher } from './whose.tsx';

/** The items that the current project has on one board, stage by stage. */
export default function Monitor() {
  const texts = useTexts();
  const { t } = texts;
  const { route, go } = useNavigation();
  const offline = useIsOffline();
  const { project, loading } = useCurrentProject();
  const projectId = project?.id;
  const { board, choose, chooseOfItem, choices, read, fault, reload } = useShownBoard(projectId);
  // The keys of both kept values name no project or board, so the values carry over when the board
  // changes. Choosing a board in the Select clears the search text but leaves mine as it was.
  const [mine, setMine] = useKeptState('monitor-mine', () => false);
  const [typed, setTyped] = useKeptState('monitor-search', () => '');
  // The field shows typed at once; the filter gets the trimmed text 200 ms later, so " peru " is
  // searched as "peru".
  const search = useDelayed(typed.trim(), 200);
  // One value for both dialogs, so they cannot be open together. Each also needs a board before it
  // renders.
  const [layer, setLayer] = useState<'new' | 'members' | null>(null);
  // The card last opened from the board, undefined if the item was reached by its route alone.
  // ItemPanel gets it only while its workflowId equals the one in the route, because the route can
  // move to another item without a click on a card.
  const [known, setKnown] = useState<Card>();
  // A workflowId alone shows ItemPanel; with a taskId the same drawer shows TaskPanel, whose
  // closing drops just the taskId and so leads back to the item.
  const { workflowId, taskId } = route;
  const whose = <WhoseSwitcher mine={mine} onChange={setMine} />;
  const newItem = newItemText(texts, useEntityName(board));
  // Decides both the button in the actions and onNew of the board. Without a project it is false,
  // as it is for a viewer.
  const mayAdd = project !== null && project.role !== 'viewer';

  // Stands in the options only while no board is shown, where its value matches the fallback value
  // of the Select.
  const unchosen = { value: '', label: t('boards.choose') };
  // Used in two places that exclude each other: beside the title when a board is shown and there
  // is more than one choice, and as the action of the empty state when there are choices but no
  // board.
  const choice = (
    <Select
      look={board ? 'quiet' : 'outlined'}
      label={t('boards.board')}
      value={board?.branchId ?? ''}
      options={[
        ...(board ? [] : [unchosen]),
        ...choices.map(({ branchId, title, icon }) => ({
          value: branchId,
          label: title,
          icon: <EntityIcon icon={icon} />,
        })),
      ]}
      onChange={(branchId) => {
        // Turns the value of the unchosen entry back into null, so that it is not taken for a
        // branchId.
        choose(branchId === '' ? null : branchId);
        setTyped('');
        // Leaves out workflowId, which closes the drawer and unmounts ShownBoard; otherwise an
        // item of the previous board would stay open over the new one.
        go({ view: 'monitor' });
      }}
    />
  );

  const close = () => {
    go({ view: 'monitor' });
    // workflowId is still the item of this render, though go has already left it. The row is
    // looked up inside the callback, so focus returns to the card that the drawer belonged to, if
    // it is on the board.
    focusSoon(() => document.querySelector<HTMLElement>(`[data-card="${workflowId}"] [data-row]`));
  };
  // The order of the cases below matters: a board that is there wins over a fault, a fault over
  // the empty states, and these wait until the choices are read and the project is no longer
  // loading. ShownBoard stands outside the cases, so an item can bring its board while none is
  // shown.
  return (
    <ViewFrame
      title={t('navigation.monitor')}
      beside={
        <>
          {project && (
            <span className={css.project}>
              <ProjectPlace project={project} />
            </span>
          )}
          {board && choices.length > 1 && <div className={css.chosen}>{choice}</div>}
        </>
      }
      actions={
        board && (
          <>
            <div className={css.whose}>{whose}</div>
            <SearchField label={t('boards.search')} maxLength={240} value={typed} onChange={setTyped} />
            {board.used && (
              <IconButton
                small
                look="outlined"
                label={t('boards.members')}
                onClick={() => setLayer('members')}
              >
                <Users size={14} strokeWidth={1.75} aria-hidden="true" />
              </IconButton>
            )}
            {mayAdd && (
              <Button small off={offline} aria-label={newItem} onClick={() => setLayer('new')}>
                <Plus size={14} strokeWidth={2} aria-hidden="true" />
                <span className={css.words}>{newItem}</span>
              </Button>
            )}
          </>
        )
      }
      strip={<OfflineNotice />}
      foot={project && <ProjectChat project={project} board={board} />}
    >
      {workflowId !== undefined && (
        <ShownBoard key={workflowId} workflowId={workflowId} onBoard={chooseOfItem} />
      )}
      {board ? (
        <div className={css.view}>
          <Board
            key={`${projectId} ${board.branchId}`}
            filter={{ projectId, branchId: board.branchId, search, mine }}
            openId={workflowId}
            onOpen={(card) => {
              // Set before the route changes, so the drawer has a title and the panel has a card
              // to start from.
              setKnown(card);
              go({ view: 'monitor', workflowId: card.workflowId });
            }}
            readOnly={project?.role === 'viewer'}
            onNew={mayAdd ? () => setLayer('new') : undefined}
            onAll={() => setMine(false)}
            whose={whose}
          />
          {workflowId !== undefined && (
            <Drawer content={taskId ?? workflowId} label={known?.title ?? t('boards.item')} onClose={close}>
              {taskId === undefined ? (
                <ItemPanel
                  key={workflowId}
                  workflowId={workflowId}
                  known={known?.workflowId === workflowId ? known : undefined}
                  onTask={(id) => go({ view: 'monitor', workflowId, taskId: id })}
                  onClose={close}
                />
              ) : (
                <TaskPanel
                  taskId={taskId}
                  onOpen={(id) => go({ view: 'monitor', workflowId, taskId: id })}
                  onClose={() => go({ view: 'monitor', workflowId })}
                />
              )}
            </Drawer>
          )}
        </div>
      ) : fault ? (
        <Failure title={t('boards.boardsFailed')} text={boardFaultText(t, fault)} onRetry={reload} />
      ) : read && !loading && choices.length > 0 ? (
        <Empty title={t('boards.unused')} text={t('boards.unusedText')} action={choice} />
      ) : read && !loading ? (
        <Empty
          title={t('boards.empty')}
          text={t('boards.emptyText')}
          action={
            <Button look="filled" onClick={() => go({ view: 'workflow-templates' })}>
              {t('boards.toTemplates')}
            </Button>
          }
        />
      ) : (
        <ColumnSkeletons />
      )}
      {layer === 'new' && board && (
        <NewItem
          onBoard
          branchId={board.branchId}
          onCreated={(id) => go({ view: 'monitor', workflowId: id })}
          onClose={() => setLayer(null)}
        />
      )}
      {layer === 'members' && board && (
        <BoardMembers branchId={board.branchId} onClose={() => setLayer(null)} />
      )}
    </ViewFrame>
  );
}

interface ShownBoardProps {
  readonly workflowId: string;
  /**
   * Called with the item's branchId once that is known, and again if it changes.
   */
  readonly onBoard: (branchId: string) => void;
}

/** An item that was opened from elsewhere brings its own board and project along. */
function ShownBoard({ workflowId, onBoard }: ShownBoardProps) {
  // Undefined until the item is read, and so are the branchId and the task derived from it.
  const item = useReading('workflowBoards.request', itemRequest(workflowId)).value?.context;
  const branchId = item?.branchId;
  // The effect below can call the newest onBoard without depending on it. With onBoard as a
  // dependency, a new function from the parent would report the item's board again and could undo
  // a choice made since.
  const show = useEffectEvent(onBoard);
  useEffect(() => {
    // The parent keys this component by workflowId, so another item on the same board mounts it
    // anew and reports once more.
    if (branchId !== undefined) show(branchId);
  }, [branchId]);
  // One task is enough to pass on: { a: 't1', b: 't2' } gives 't1'. An item without tasks gives
  // undefined, and nothing is rendered.
  const [taskId] = Object.values(item?.taskIds ?? {});
  return taskId !== undefined && <WorkflowProject taskId={taskId} />;
}
