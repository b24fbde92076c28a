/*
 * Draws one stage of a board as a column: a header with a count, and below it a virtual list of
 * cards. usePages reads the stage's cards page by page, cardsInStage applies the moves to them,
 * and the order of ids that results drives both the keyboard focus and the handle that a parent
 * gets through ref. Until the first page is there, a skeleton or a failure with retry takes the
 * place of an empty list.
 */
import { Plus } from 'lucide-react';
import { useId, useImperativeHandle, useMemo, type ComponentProps, type Ref } from 'react';
import { Virtualizer } from 'virtua';
import { stageLook } from '../../../main/contracts/boards/board-rules.ts';
import { usePages } from '../../data/pages.ts';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton, LinkButton } from '../../parts/button.tsx';
import { classes } from '../../parts/classes.ts';
import { ReadOn } from '../../parts/read-on.tsx';
import { StageIcon } from '../../parts/stage.tsx';
import { SkeletonCards } from '../../parts/states.tsx';
import { useVirtualFocus } from '../../parts/virtual-focus.ts';
import css from './board.module.css';
import { BoardCard } from './card.tsx';
import { countText } from './count.ts';
import { cardsInStage, type Moves } from './moves.ts';
import { newItemText } from './names.ts';
import { CARDS, type BoardFilter, type BoardShape } from './requests.ts';

export interface ColumnHandle {
  /** The card at a place, or the nearest one; false for an empty stage. */
  readonly focusAt: (index: number) => boolean;
  /**
   * False when the card is not among those the column lists, for instance because its page has not
   * been read yet.
   */
  readonly focusCard: (workflowId: string) => boolean;
}

/** With two facts and the space below it. */
const CARD_HEIGHT = 122;

interface ColumnProps extends Pick<ComponentProps<typeof BoardCard>, 'onOpen' | 'onMove' | 'onGrab'> {
  readonly board: BoardShape;
  readonly stage: BoardShape['states'][number];
  readonly filter: BoardFilter;
  readonly moves: Moves;
  /** The one that a narrow window shows. */
  readonly current: boolean;
  readonly openId: string | undefined;
  /** Starts an item; only the first stage offers it. */
  readonly onNew: (() => void) | undefined;
  /** Nothing was started on the board yet. */
  readonly isUnused: boolean;
  readonly ref: Ref<ColumnHandle>;
}

/** One stage. Only the cards in sight are drawn, and further ones are read when their place comes into sight. */
export function Column({
  board,
  stage,
  filter,
  moves,
  current,
  openId,
  onNew,
  isUnused,
  ref,
  ...actions
}: ColumnProps) {
  const texts = useTexts();
  const { t, numbers } = texts;
  const id = useId();
  // The stage id is part of the request, so each column pages through its own cards and has its
  // own fault and retry.
  const { items, more, first, fault, readMore } = usePages(CARDS, { ...filter, stateId: stage.id });
  // What was found for an earlier search would seem to match this one.
  const cards = cardsInStage(stage.id, first ? [] : items, moves);
  // An index in this array is the card's place in the list, so it must keep the order of cards.
  const ids = useMemo(() => cards.map(({ workflowId }) => workflowId), [cards]);
  const { list, virtual, active, focusAt, onFocus } = useVirtualFocus(ids);
  // Rebuilt when the ids change, or focusCard would look a card up in an outdated order.
  useImperativeHandle(
    ref,
    () => ({
      focusAt,
      // For a missing card indexOf gives -1, and focusAt would then go to the nearest place: the
      // includes check keeps another card from taking the focus.
      focusCard: (workflowId) => ids.includes(workflowId) && focusAt(ids.indexOf(workflowId)),
    }),
    [ids, focusAt],
  );

  // The count has three sources. With more pages to read, Infinity goes to countText, which gives
  // "50+". While the first page is awaited and no more are known, the board's own count is used,
  // or 0 without one. Once all is read, the listed cards are counted, so moves show in it. The
  // active card alone has tabIndex 0, and keepMounted holds it in the document when it is scrolled
  // out of sight.
  return (
    <section
      aria-labelledby={id}
      data-stage={stage.id}
      className={classes(css.column, current && css.current)}
    >
      <header className={css.stage}>
        <StageIcon look={stageLook(stage, board)} />
        <h2 id={id} title={stage.name}>
          {stage.name}
        </h2>
        <span className={css.count}>
          {first || more
            ? countText(more ? Infinity : (board.counts[stage.id] ?? 0), numbers)
            : numbers.format(cards.length)}
        </span>
        {onNew && (
          <IconButton small icon={Plus} label={newItemText(texts, board.entity.name)} onClick={onNew} />
        )}
      </header>
      <div ref={list} className={css.cards} onFocus={onFocus}>
        {first && cards.length === 0 ? (
          fault ? (
            <p className={css.note} role="alert">
              {t('boards.cardsFailed')} <LinkButton onClick={readMore}>{t('common.retry')}</LinkButton>
            </p>
          ) : (
            <SkeletonCards count={3} />
          )
        ) : (
          <Virtualizer
            ref={virtual}
            as="ul"
            item="li"
            itemSize={CARD_HEIGHT}
            keepMounted={[active]}
            data={cards}
          >
            {(card, index) => (
              <div key={card.workflowId} data-key={card.workflowId} data-place={index} className={css.slot}>
                <BoardCard
                  {...actions}
                  card={card}
                  board={board}
                  stateId={stage.id}
                  open={card.workflowId === openId}
                  moving={moves.has(card.workflowId)}
                  tabIndex={index === active ? 0 : -1}
                />
              </div>
            )}
          </Virtualizer>
        )}
        {more && !first && (
          <ReadOn failed={fault !== null} text={t('boards.cardsFailed')} onMore={readMore} />
        )}
        {onNew && isUnused && (
          <button type="button" className={css.add} onClick={onNew}>
            <Plus size={14} strokeWidth={2} aria-hidden="true" />
            {t('boards.addFirst')}
          </button>
        )}
      </div>
    </section>
  );
}
