/*
 * Form fields for a line of text, a longer text and a search. The first two tie the label and the
 * fault to their control by ids made from a single one. In all three, what the caller passes on to
 * the element stands after the defaults that it may replace, and before the attributes that the
 * field keeps for itself, such as its class.
 */
import { Search } from 'lucide-react';
import { useId, type ComponentProps, type CSSProperties, type ReactNode } from 'react';
import { useTexts } from '../i18n/context.tsx';
import { classes } from './classes.ts';
import css from './field.module.css';

interface FieldProps {
  readonly label: string;
  /** One sentence that says how to mend the value. */
  readonly fault?: string | null;
  readonly note?: string;
  readonly large?: boolean;
  /** Stands at the end of the line of the label, and comes after the field for the keyboard. */
  readonly aside?: ReactNode;
  /** A small control inside the field's end. */
  readonly trailing?: ReactNode;
}

export function TextField({
  label,
  fault,
  note,
  large,
  aside,
  trailing,
  className,
  ...props
}: FieldProps & ComponentProps<'input'>) {
  const own = useId();
  const { region } = useTexts();
  // An id from the caller wins, and the ids of the fault and the note follow it, so it has to be
  // unique in the page.
  const id = props.id ?? own;
  // A fault takes the place of the note, so the field is described by one of them at most. The
  // order here has to match what is rendered below, or the id would point to nothing.
  const describedBy = fault ? `${id}-fault` : note ? `${id}-note` : undefined;
  return (
    <div className={classes(css.field, large && css.large, trailing && css.withTrailing, className)}>
      <label htmlFor={id} className={css.label}>
        {label}
      </label>
      <div className={css.frame}>
        <input
          // Days and times are written by it. The language of the page itself names no region.
          lang={region}
          {...props}
          id={id}
          aria-invalid={fault ? true : undefined}
          aria-describedby={describedBy}
          className={css.input}
        />
        {trailing && <span className={css.trailing}>{trailing}</span>}
      </div>
      {aside && <span className={css.aside}>{aside}</span>}
      {fault ? (
        <p id={`${id}-fault`} className={css.fault}>
          {fault}
        </p>
      ) : (
        note && (
          <p id={`${id}-note`} className={css.note}>
            {note}
          </p>
        )
      )}
    </div>
  );
}

/** Grows with its text. */
export function TextArea({
  label,
  fault,
  hiddenLabel,
  className,
  ...props
}: {
  readonly label: string;
  readonly fault?: string | null;
  /**
   * Changes only the class of the label, which stays in the page and still names the field.
   */
  readonly hiddenLabel?: boolean;
} & ComponentProps<'textarea'>) {
  // A caller's `rows` replaces the 1 on the element, and is also handed to the stylesheet as
  // `--rows`.
  const own = useId();
  const id = props.id ?? own;
  return (
    <div className={classes(css.field, className)}>
      <label htmlFor={id} className={hiddenLabel ? 'visually-hidden' : css.label}>
        {label}
      </label>
      <textarea
        rows={1}
        style={{ '--rows': props.rows } as CSSProperties}
        {...props}
        id={id}
        aria-invalid={fault ? true : undefined}
        aria-describedby={fault ? `${id}-fault` : undefined}
        className={css.input}
      />
      {fault && (
        <p id={`${id}-fault`} className={css.fault}>
          {fault}
        </p>
      )}
    </div>
  );
}

/**
 * `onChange` is left out because it is declared anew: it gets the typed text and not the event.
 * The class is the field's own.
 */
interface SearchFieldProps extends Omit<ComponentProps<'input'>, 'className' | 'onChange'> {
  readonly label: string;
  readonly onChange: (typed: string) => void;
}

/**
 * The label is the accessible name in any case, and the placeholder unless the caller passes
 * another.
 */
export function SearchField({ label, onChange, ...props }: SearchFieldProps) {
  return (
    <div className={css.search} data-label={label}>
      <Search size={14} strokeWidth={1.75} aria-hidden="true" />
      <input
        type="search"
        placeholder={label}
        {...props}
        aria-label={label}
        className={css.input}
        onChange={(event) => onChange(event.currentTarget.value)}
      />
    </div>
  );
}
