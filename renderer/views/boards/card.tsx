/*
 * Draws one card of a board stage: its title, a menu for moving it, its visible fields, and a foot
 * with the state of its work. It keeps no state of its own; cardFoot derives the foot from the
 * card and the signed-in user, and opening, moving and grabbing go out through callbacks.
 */
import { memo, useId, type PointerEvent } from 'react';
import { stageLook } from '../../../main/contracts/boards/board-rules.ts';
import { useAccount } from '../../app/account.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { classes } from '../../parts/classes.ts';
import { PersonMark } from '../../parts/marks.tsx';
import { MenuItem, MenuSection } from '../../parts/menu.tsx';
import { MoreMenu } from '../../parts/more-menu.tsx';
import shared from '../../parts/row.module.css';
import { Spinner } from '../../parts/spinner.tsx';
import { StageIcon } from '../../parts/stage.tsx';
import { StatusIcon } from '../../parts/status.tsx';
import { participantInitials } from '../../rules/people.ts';
import css from './card.module.css';
import { cardFoot } from './foot.ts';
import type { BoardShape, Card } from './requests.ts';
import { valueText } from './values.ts';

interface BoardCardProps {
  readonly card: Card;
  /**
   * Supplies the stages of the menu, and the fields when the card has no entity of its own.
   */
  readonly board: BoardShape;
  /** The stage in which the card shows. */
  readonly stateId: string;
  readonly open: boolean;
  /**
   * While true, the menu is gone and the foot shows a spinner, so no second move can be picked
   * there.
   */
  readonly moving: boolean;
  /**
   * Given to both the title and the menu button, so they enter or leave the tab order together.
   */
  readonly tabIndex: number;
  readonly onOpen: (card: Card) => void;
  /** Absent for a member who may only look. */
  readonly onMove: ((card: Card, stateId: string) => void) | undefined;
  /**
   * Gets presses anywhere on the card, with the article as currentTarget, which is the element
   * dragCard lifts.
   */
  readonly onGrab: ((card: Card, event: PointerEvent<HTMLElement>) => void) | undefined;
}

/**
 * memo compares props by identity, so a callback created anew at each render of the parent would
 * redraw every card.
 */
export const BoardCard = memo(function BoardCard({
  card,
  board,
  stateId,
  open,
  moving,
  tabIndex,
  onOpen,
  onMove,
  onGrab,
}: BoardCardProps) {
  const texts = useTexts();
  const { t } = texts;
  const { userId } = useAccount();
  // Prefixes the ids that tie facts and foot to the title, so cards on one page do not clash.
  const id = useId();
  const { group, task, person, waitsForMe } = cardFoot(card, userId);
  const fields = (card.entity ?? board.entity).fields.filter(({ visible }) => visible);
  // The last resort for the foot's text: moving comes first, then the task, then finished for a
  // completed card. It names the status icon in any case.
  const label = t(`tasks.groups.${group}`);
  return (
    <article
      data-card={card.workflowId}
      className={classes(
        css.card,
        open && css.open,
        waitsForMe && css.waiting,
        group === 'agent_working' && shared.worked,
        moving && css.moving,
      )}
      onPointerDown={onGrab && ((event) => onGrab(card, event))}
    >
      <div className={css.head}>
        <button
          type="button"
          data-row
          tabIndex={tabIndex}
          aria-current={open || undefined}
          aria-describedby={`${id}facts ${id}foot`}
          className={css.title}
          title={card.title}
          onClick={() => onOpen(card)}
        >
          {card.title}
        </button>
        {onMove && !card.completed && !moving && (
          <MoreMenu
            portal
            label={t('boards.cardMenu', { title: card.title })}
            tabIndex={tabIndex}
            className={css.menu}
          >
            <MenuSection label={t('boards.moveTo')}>
              {board.states.map((state) => (
                <MenuItem
                  key={state.id}
                  mark={<StageIcon look={stageLook(state, board)} />}
                  off={state.id === stateId}
                  onSelect={() => onMove(card, state.id)}
                >
                  {state.name}
                </MenuItem>
              ))}
            </MenuSection>
          </MoreMenu>
        )}
      </div>
      {fields.length > 0 && (
        <dl id={`${id}facts`} className={css.facts}>
          {fields.map((field) => (
            <div key={field.id}>
              <dt>{field.name}</dt>
              <dd>{valueText(card.data[field.id], field, texts)}</dd>
            </div>
          ))}
        </dl>
      )}
      <div id={`${id}foot`} className={css.foot}>
        {moving ? <Spinner /> : <StatusIcon status={group} label={label} />}
        <span title={task ?? undefined}>
          {moving ? t('boards.moving') : (task ?? (card.completed ? t('boards.finished') : label))}
        </span>
        {person && (
          <PersonMark
            size={18}
            person={{ ...person, initials: participantInitials({ name: person.name, address: '' }) }}
          />
        )}
      </div>
    </article>
  );
});
