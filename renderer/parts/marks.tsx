import type { CSSProperties } from 'react';
import { MARK_HILL, MARK_SUN } from '../../main/contracts/desktop/product-mark.ts';
import { useTexts } from '../i18n/context.tsx';
import { classes } from './classes.ts';
import css from './marks.module.css';

interface MarkProps {
  readonly size?: number;
  /** Two tones of one colour, for a coloured ground. */
  readonly plain?: string;
}

/** A sun above and a hill below. */
export function ProductMark({ size = 24, plain }: MarkProps) {
  const sun = plain ?? 'var(--mark-sun, #eea23a)';
  return (
    <svg viewBox="1 1 22 22" width={size} height={size} className={css.mark} aria-hidden="true">
      <g clipPath="circle(11px at 12px 12px)">
        <path d={MARK_SUN} fill={sun} opacity={plain ? 0.72 : 'var(--mark-sun-opacity, 1)'} />
        <path d={MARK_HILL} fill={plain ?? 'var(--mark-hill, var(--accent))'} />
      </g>
    </svg>
  );
}

const PERSON_COLOURS = ['#0b6d7a', '#a4581a', '#a02f63', '#3f6f2c', '#6a4bb0', '#2c61b0', '#7d6a1c'];

export interface PersonMarkProps {
  readonly person: { readonly id: string; readonly name: string; readonly initials: string };
  readonly size?: number;
}

/** A member is round and keeps one colour everywhere. */
export function PersonMark({ person, size = 22 }: PersonMarkProps) {
  const colour = PERSON_COLOURS[colourIndex(person.id)];
  return (
    <span
      role="img"
      aria-label={person.name}
      title={person.name}
      className={css.person}
      style={{ '--size': `${size}px`, '--person': colour } as CSSProperties}
    >
      {person.initials}
    </span>
  );
}

/** At most three overlap, then a number. */
interface PeopleProps {
  readonly people: readonly PersonMarkProps['person'][];
  /** Where there are more than are given. */
  readonly count?: number | undefined;
  readonly size?: number;
}

export function People({ people, count = people.length, size }: PeopleProps) {
  const { numbers } = useTexts();
  const shown = people.slice(0, 3);
  const rest = count - shown.length;
  return (
    <span className={css.people}>
      {shown.map((person) => (
        <PersonMark key={person.id} person={person} {...(size && { size })} />
      ))}
      {rest > 0 && <span className={css.pill}>+{numbers.format(rest)}</span>}
    </span>
  );
}

/** An agent has a point, so that no colour is needed to tell it from people. */
export function AgentMark({ size = 18 }: { readonly size?: number }) {
  return (
    <span className={css.agent} style={{ '--size': `${size}px` } as CSSProperties} aria-hidden="true">
      <ProductMark size={Math.round(size * 0.62)} plain="var(--accent-text)" />
    </span>
  );
}

/** A neutral tile for a model's provider. CSS draws the letters, so they stay out of names and type-ahead. */
export function ProviderMark({ provider }: { readonly provider: string | undefined }) {
  if (!provider) return null;
  return (
    <span
      aria-hidden="true"
      data-letters={provider.slice(0, 2)}
      className={classes(css.person, css.provider)}
      style={{ '--person': PERSON_COLOURS[colourIndex(provider)] } as CSSProperties}
    />
  );
}

/** How many things wait for the member. */
export function Attention({ count, label }: { readonly count: number; readonly label: string }) {
  const { numbers } = useTexts();
  return (
    <span className={css.attention}>
      <span aria-hidden="true">{numbers.format(count)}</span>
      <span className="visually-hidden">{label}</span>
    </span>
  );
}

function colourIndex(id: string): number {
  let sum = 0;
  for (let index = 0; index < id.length; index += 1) sum = (sum * 31 + id.charCodeAt(index)) >>> 0;
  return sum % PERSON_COLOURS.length;
}
