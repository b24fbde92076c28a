/*
 * Shows a workflow board as columns of cards, lets members move cards by menu or by dragging, and
 * moves the focus between cards by keyboard. The outer component picks what to show: the board's
 * pipeline, the stages of its template, a failure or placeholders. The columns component then ties
 * the parts together: a store holds the moves, each column registers a handle for focus, and menu
 * and drag end in the same move function. That function asks for confirmation where needed and
 * reports a fault as a toast.
 */
import {
  useCallback,
  useMemo,
  useRef,
  useState,
  useSyncExternalStore,
  type KeyboardEvent,
  type ReactNode,
} from 'react';
import { stageLook } from '../../../main/contracts/boards/board-rules.ts';
import { useIsOffline, useReading, useRuntime } from '../../data/context.tsx';
import { useKept } from '../../data/kept.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { LinkButton } from '../../parts/button.tsx';
import { Select } from '../../parts/menu.tsx';
import { StageIcon } from '../../parts/stage.tsx';
import { Failure, SkeletonCards } from '../../parts/states.tsx';
import { useToast } from '../../parts/toasts.tsx';
import css from './board.module.css';
import type { BoardCard } from './card.tsx';
import { dragCard } from './card-drag.ts';
import { Column, type ColumnHandle } from './column.tsx';
import { useMoveConfirmation } from './confirm-move.tsx';
import { countText } from './count.ts';
import { boardFaultText } from './faults.ts';
import { BoardMoves } from './moves.ts';
import { boardRequest, firstCardRequest, type BoardFilter, type BoardShape, type Card } from './requests.ts';

interface BoardProps {
  readonly filter: BoardFilter;
  readonly openId: string | undefined;
  readonly onOpen: (card: Card) => void;
  /** The member only views the project, whatever they may do on its board in another one. */
  readonly readOnly: boolean;
  /** Not for a member who may only read the project. */
  readonly onNew: (() => void) | undefined;
  /** Shows the items of all members again. */
  readonly onAll: () => void;
  /** In a narrow window it stands beside the choice of the stage. */
  readonly whose: ReactNode;
}

export function Board(props: BoardProps) {
  const { value, fault, reload } = useReading('workflowBoards.request', boardRequest(props.filter));
  const read = value?.pipeline;
  // While a new search is counted the columns stay.
  const [pipeline, keep] = useState(read);
  // Setting state during rendering makes React render again at once with the new pipeline; the
  // comparison is what ends this. A read without a pipeline leaves the last one in place.
  if (read && read !== pipeline) keep(read);
  const board = useMemo(() => pipeline && { ...pipeline.definition, counts: pipeline.counts }, [pipeline]);
  if (board) return <Columns {...props} board={board} />;
  // An answer has come but holds no pipeline, and none was kept from before.
  if (value) return <UnusedBoard {...props} />;
  return fault ? <BoardFailure fault={fault} onRetry={reload} /> : <ColumnSkeletons />;
}

/** A board that nothing was started on yet looks as its template has it. */
function UnusedBoard(props: BoardProps) {
  const { t } = useTexts();
  const { branchId } = props.filter;
  const { value, fault, reload } = useReading('workflowBoards.request', {
    action: 'template.status',
    branchId,
  });
  // With no counts at all, each stage is counted as 0 further down, and the board is recognised as
  // unused.
  const board = useMemo(
    () => value?.boardCompatibility && { ...value.boardCompatibility, counts: {} },
    [value],
  );
  if (board) return <Columns {...props} board={board} />;
  if (value) return <Failure title={t('boards.noStages')} />;
  return fault ? <BoardFailure fault={fault} onRetry={reload} /> : <ColumnSkeletons />;
}

function BoardFailure({
  fault,
  onRetry,
}: {
  readonly fault: Parameters<typeof boardFaultText>[1];
  readonly onRetry: () => void;
}) {
  const { t } = useTexts();
  return <Failure title={t('boards.boardFailed')} text={boardFaultText(t, fault)} onRetry={onRetry} />;
}

export function ColumnSkeletons() {
  return (
    <div className={css.board}>
      {[0, 1, 2, 3].map((column) => (
        <div key={column} className={css.column}>
          <div className={css.stage} />
          <SkeletonCards count={3} silent={column > 0} />
        </div>
      ))}
    </div>
  );
}

function Columns({
  board,
  filter,
  openId,
  onOpen,
  readOnly,
  onNew,
  onAll,
  whose,
}: BoardProps & { readonly board: BoardShape }) {
  const { t, numbers } = useTexts();
  const toast = useToast();
  const offline = useIsOffline();
  const { desktop, readings } = useRuntime();
  const store = useKept('board-moves', () => new BoardMoves(desktop.product, readings));
  const moves = useSyncExternalStore(store.subscribe, store.get);
  const access = useReading('workflowBoards.request', { action: 'access', branchId: filter.branchId });
  const root = useRef<HTMLDivElement>(null);
  // The handles of the mounted columns by stage id. They are in a ref because focusing a card
  // needs no new rendering.
  const columns = useRef(new Map<string, ColumnHandle>());
  const [shown, setShown] = useState<string | null>(null);
  const { states } = board;
  // Also true for empty counts, as `every` holds for an empty list. A move in the store keeps the
  // board from passing as unused even while all counts are 0.
  const isUnused = Object.values(board.counts).every((count) => count === 0) && moves.size === 0;
  // On an unused board the choice of one's own items hides nothing, so it does not count as a
  // filter there; a search does.
  const isFiltered = filter.search !== '' || (filter.mine && !isUnused);
  // Falls back to the first stage before any choice and when the chosen stage is no longer on the
  // board.
  const current = states.find(({ id }) => id === shown) ?? states[0];
  const role = access.value?.access?.role;
  // Until access has been read the role is undefined, so cards cannot be moved yet.
  const mayMove = !offline && !readOnly && (role === 'manager' || role === 'editor');

  const { confirm, dialog } = useMoveConfirmation(states);
  // The one way for a card to change its stage. The store does the move and calls back for a
  // confirmation with the effects; the promise gives a fault if it failed. Focus is set twice:
  // soon after the choice, in the target column, and again after the outcome.
  const move = useCallback(
    (card: Card, stateId: string) => {
      const stage = states.find(({ id }) => id === stateId);
      if (!stage || card.stateId === stateId) return;
      void store
        .move(card, stateId, (effects) => confirm({ ...effects, title: card.title, stage }))
        .then((fault) => {
          // The confirmation has taken the focus, and a declined or refused card is back in its old column.
          requestAnimationFrame(() => {
            // The body is the active element when nothing else has the focus. If the member has
            // gone on to another element, it keeps the focus.
            if (document.activeElement !== document.body) return;
            // Which column holds the card now depends on the outcome, so all of them are asked.
            for (const column of columns.current.values()) column.focusCard(card.workflowId);
          });
          if (!fault) return;
          const text = t('boards.moveFailed', { title: card.title, reason: boardFaultText(t, fault) });
          toast({ tone: 'critical', text });
        });
      // The menu from which it was chosen gives the focus back before that.
      requestAnimationFrame(() => columns.current.get(stateId)?.focusCard(card.workflowId));
    },
    [store, states, confirm, toast, t],
  );
  const grab = useCallback<NonNullable<Parameters<typeof BoardCard>[0]['onGrab']>>(
    (card, event) => {
      // Completed cards cannot be dragged.
      if (!root.current || card.completed) return;
      dragCard({ event, board: root.current, onDrop: (stateId) => move(card, stateId) });
    },
    [move],
  );

  // Listens on the whole board for keys that bubble up from the cards. Up and down move within a
  // column, left and right to the same place in another one.
  const onKeyDown = (event: KeyboardEvent) => {
    const target = event.target as HTMLElement;
    const stageId = target.closest<HTMLElement>('[data-stage]')?.dataset['stage'];
    // Only a focused card itself counts: keys pressed in a control inside it keep their usual
    // effect, as do combinations with Ctrl, Meta or Alt.
    if (!target.matches('[data-row]') || event.ctrlKey || event.metaKey || event.altKey) return;
    const place = Number(target.closest<HTMLElement>('[data-place]')?.dataset['place']);
    // The sum with the place can lie outside the column: PageUp at place 2 asks for -3, and End
    // for Infinity. The column's focusAt has to cope with such values.
    const step = { ArrowDown: 1, ArrowUp: -1, PageDown: 5, PageUp: -5, Home: -Infinity, End: Infinity }[
      event.key
    ];
    if (step !== undefined) {
      event.preventDefault();
      columns.current.get(stageId ?? '')?.focusAt(place + step);
      return;
    }
    const side = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (side === undefined) return;
    event.preventDefault();
    // Empty stages are passed over.
    let index = states.findIndex(({ id }) => id === stageId) + side;
    // Goes on in the same direction until a column could set the focus. From the first stage with
    // an empty second one, ArrowRight tries index 1 and then 2. Past either end there is no stage,
    // so the loop stops and the focus stays.
    while (states[index] && !columns.current.get(states[index]?.id ?? '')?.focusAt(place)) index += side;
  };

  return (
    <>
      <div className={css.stages}>
        <Select
          label={t('boards.stage')}
          value={current?.id ?? ''}
          options={states.map((state) => ({
            value: state.id,
            label: t('boards.stageCount', {
              stage: state.name,
              count: countText(board.counts[state.id] ?? 0, numbers),
            }),
            icon: <StageIcon look={stageLook(state, board)} />,
          }))}
          onChange={setShown}
        />
        {whose}
      </div>
      {isFiltered && <NoneFound filter={filter} onAll={onAll} />}
      <div ref={root} className={css.board} onKeyDown={onKeyDown}>
        {states.map((stage, index) => (
          <Column
            key={stage.id}
            ref={(handle) => {
              // The returned function removes the handle when the column goes, so that the
              // keyboard and focus code never reaches a column that is no longer mounted.
              if (!handle) return undefined;
              columns.current.set(stage.id, handle);
              return () => void columns.current.delete(stage.id);
            }}
            board={board}
            stage={stage}
            filter={filter}
            moves={moves}
            current={stage.id === current?.id}
            openId={openId}
            onOpen={onOpen}
            onMove={mayMove ? move : undefined}
            onGrab={mayMove ? grab : undefined}
            onNew={index === 0 && !offline ? onNew : undefined}
            isUnused={isUnused && filter.search === ''}
          />
        ))}
      </div>
      {dialog}
    </>
  );
}

/** Says why every stage is empty. */
function NoneFound({ filter, onAll }: Pick<BoardProps, 'filter' | 'onAll'>) {
  const { t } = useTexts();
  const { value } = useReading('workflowBoards.request', firstCardRequest(filter));
  // Nothing is shown while the answer is still on its way either: the length is then undefined,
  // which is not 0. Only a page that was read and is empty brings the message.
  if (value?.page?.cards.length !== 0) return null;
  return (
    <p role="status" className={css.none}>
      {t(filter.search === '' ? 'boards.noneMine' : 'boards.noneFound')}{' '}
      {filter.mine && <LinkButton onClick={onAll}>{t('boards.showAll')}</LinkButton>}
    </p>
  );
}
