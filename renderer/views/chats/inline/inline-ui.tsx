/*
 * Checks the program of a tool call and draws the blocks that it yields, or a single note if the
 * check fails. Text, cards, numbers, tables and bars are only displayed, while buttons, follow-ups
 * and forms also get the session. Block makes one formatter for figures and passes it on to the
 * table and the bars, so that a number looks the same in each of them.
 */
import { memo, useMemo, useState } from 'react';
import { checkInlineUiProgram, type InlineBlock } from '../../../../main/contracts/chat/inline-ui.ts';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { FollowUps } from './follow-ups.tsx';
import { InlineForm } from './form.tsx';
import css from './inline.module.css';
import { useReply } from './use-reply.ts';

/**
 * Picks the one member of the block union that has the given type, so each part below can name the
 * exact block it draws.
 */
type BlockOf<Type extends InlineBlock['type']> = Extract<InlineBlock, { type: Type }>;

interface InlineUiProps {
  readonly session: HarnessSession;
  /** Of the tool call that showed it. */
  readonly id: string;
  readonly program: string;
}

/** A small interface that the agent shows. Whatever it sends is the member's next message, in words that they saw. */
export const InlineUi = memo(function InlineUi({ session, id, program }: InlineUiProps) {
  const { t } = useTexts();
  // The program is checked again only when its text changes, not on each render.
  const checked = useMemo(() => checkInlineUiProgram(program), [program]);
  if (!checked.ok) return <p className={css.note}>{t('inline.unreadable')}</p>;
  // The id of a block joins the chat, the tool call and the position: the second block of call p
  // in chat c gets c:p:1. A form keeps its typed values under this id, so two forms in one
  // conversation don't mix.
  return (
    <div className={css.panel}>
      {[...checked.blocks.entries()].map(([place, block]) => (
        <div key={place} role="group" aria-label={block.title} className={css.block}>
          {block.title && <p className={css.title}>{block.title}</p>}
          <Block block={block} session={session} partId={id} id={`${session.id}:${id}:${place}`} />
        </div>
      ))}
    </div>
  );
});

interface BlockProps {
  readonly block: InlineBlock;
  readonly session: HarnessSession;
  readonly partId: string;
  readonly id: string;
}

function Block({ block, session, partId, id }: BlockProps) {
  const { region } = useTexts();
  // Rounds to six decimals, so 0.12345678 is shown as 0.123457. With 'min2' a number is grouped
  // only from five digits on: in English 1234 stays as it is and 12345 becomes 12,345. Text passes
  // through unchanged.
  const shown = (value: string | number) =>
    typeof value === 'number'
      ? value.toLocaleString(region, { maximumFractionDigits: 6, useGrouping: 'min2' })
      : value;
  switch (block.type) {
    case 'text':
      return <p className={css.text}>{block.text}</p>;
    case 'cards':
      return (
        <dl className={css.cards}>
          {[...block.items.entries()].map(([place, { title, text }]) => (
            <div key={place}>
              <dt>{title}</dt>
              <dd>{text}</dd>
            </div>
          ))}
        </dl>
      );
    case 'numbers':
      return (
        <dl className={css.numbers}>
          {[...block.items.entries()].map(([place, { label, value }]) => (
            <div key={place}>
              <dt>{label}</dt>
              <dd>{shown(value)}</dd>
            </div>
          ))}
        </dl>
      );
    case 'table':
      return <Table block={block} shown={shown} />;
    case 'bars':
      return <Bars block={block} shown={shown} />;
    case 'buttons':
      return <Buttons block={block} session={session} />;
    case 'follow_ups':
      return <FollowUps block={block} session={session} />;
    // Only the form is left here. A new block type without a case of its own would reach this line
    // and fail the type check, because InlineForm takes nothing but forms.
    default:
      return <InlineForm block={block} session={session} partId={partId} id={id} />;
  }
}

interface Figures<Type extends InlineBlock['type']> {
  readonly block: BlockOf<Type>;
  readonly shown: (value: string | number) => string;
}

function Table({ block: { columns, rows }, shown }: Figures<'table'>) {
  // A column is styled as figures only if all its cells are numbers. A single text cell, such as a
  // dash, makes the whole column text. The heading takes the same class as its cells, so both line
  // up.
  const alignments = columns.map((_, column) =>
    rows.every((row) => typeof row[column] === 'number') ? css.figure : undefined,
  );
  return (
    // Focusable, so that a wide table can be scrolled by keyboard.
    <div className={css.table} tabIndex={0}>
      <table>
        <thead>
          <tr>
            {[...columns.entries()].map(([column, name]) => (
              <th key={column} scope="col" className={alignments[column]}>
                {name}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {[...rows.entries()].map(([place, row]) => (
            <tr key={place}>
              {[...row.entries()].map(([column, cell]) => (
                <td key={column} className={alignments[column]}>
                  {shown(cell)}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

function Bars({ block: { items, unit }, shown }: Figures<'bars'>) {
  // The longest bar fills the width and the others are measured against it: values of 20 and 50
  // give 40% and 100%. If the largest value is 0, the divisor becomes 1, since 0 / 0 would give
  // NaN as a width.
  const largest = Math.max(...items.map(({ value }) => value)) || 1;
  return (
    <ul className={css.bars}>
      {[...items.entries()].map(([place, { label, value }]) => (
        <li key={place}>
          <span>{label}</span>
          <span className={css.bar} style={{ width: `${(value / largest) * 100}%` }} />
          <span className={css.figure}>
            {shown(value)} {unit}
          </span>
        </li>
      ))}
    </ul>
  );
}

function Buttons({
  block,
  session,
}: {
  readonly block: BlockOf<'buttons'>;
  readonly session: HarnessSession;
}) {
  const reply = useReply(session);
  // Holds the latest choice alone. Its button goes off, which stops a double click from sending
  // the label twice, while the other buttons remain usable.
  const [chosen, setChosen] = useState<string>();
  return (
    <div className={css.buttons}>
      {block.labels.map((label) => (
        <Button
          key={label}
          small
          off={!reply || chosen === label}
          onClick={() => {
            // The label itself is the message, so the agent reads the same words that the member
            // clicked.
            setChosen(label);
            reply?.(label);
          }}
        >
          {label}
        </Button>
      ))}
    </div>
  );
}
