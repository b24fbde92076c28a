import { useMemo, type ComponentProps, type KeyboardEvent, type ReactNode } from 'react';
import {
  canonicalVariableId,
  type TemplateVariableValues,
  templateVariableTokens,
  templateVariables,
} from '../../../main/contracts/product-api/templates/variables.ts';
import { classes } from '../../parts/classes.ts';
import css from './variables.module.css';

function mapVariables<Marked>(
  text: string,
  mark: (token: string, index: number) => Marked,
): (string | Marked)[] {
  const tokens = new Set(templateVariableTokens(text).map((token) => token.text));
  return text.split(/(\{\{[^{}]*\}\})/).map((part, index) => (tokens.has(part) ? mark(part, index) : part));
}

const labelOf = (token: string) => templateVariables(token)[0]?.label ?? token;

/** For places that can hold only plain text. */
export function withVariableLabels(text: string): string {
  return mapVariables(text, labelOf).join('');
}

export function fillVariables(text: string, values: TemplateVariableValues): string {
  return mapVariables(text, (token) => values[canonicalVariableId(token.slice(2, -2))] ?? token).join('');
}

export function markVariables(text: string): ReactNode {
  return mapVariables(text, (token, index) => (
    <mark key={index} className={css.variable}>
      {labelOf(token)}
    </mark>
  ));
}

interface VariableAreaProps extends ComponentProps<'textarea'> {
  readonly value: string;
}

/**
 * A text field that shows its variables as marked words. The field's own letters are transparent; the same letters lie
 * over them, with the braces and underscores of a variable as its padding and spaces.
 */
export function VariableArea({ className, onKeyDown, ...props }: VariableAreaProps) {
  const { value } = props;
  const shown = useMemo(
    () =>
      mapVariables(value, (token, index) => (
        <mark key={index}>
          {token.split(/([{}_]+)/).map((part, at) => (at % 2 ? <i key={at}>{part}</i> : part))}
        </mark>
      )),
    [value],
  );
  return (
    <div className={classes(css.area, className)}>
      <textarea
        {...props}
        onKeyDown={(event) => {
          selectVariableToDelete(event);
          onKeyDown?.(event);
        }}
      />
      <div aria-hidden="true">{shown}</div>
    </div>
  );
}

interface VariableLineProps extends Omit<VariableAreaProps, 'onChange' | 'onKeyDown'> {
  readonly onChange: (value: string) => void;
}

/** Behaves like an input: it takes no line breaks, and Enter submits its form. */
export function VariableLine({ onChange, ...props }: VariableLineProps) {
  return (
    <VariableArea
      {...props}
      rows={1}
      onChange={(event) => onChange(event.currentTarget.value.replaceAll('\n', ' '))}
      onKeyDown={(event) => {
        if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
        event.preventDefault();
        event.currentTarget.form?.requestSubmit();
      }}
    />
  );
}

/** Its braces cannot be seen, so a variable goes as a whole. */
function selectVariableToDelete({ key, currentTarget: field }: KeyboardEvent<HTMLTextAreaElement>): void {
  const { value, selectionStart: caret, selectionEnd } = field;
  if ((key !== 'Backspace' && key !== 'Delete') || caret !== selectionEnd) return;
  const deleted = key === 'Delete' ? caret : caret - 1;
  if (value[deleted] !== '{' && value[deleted] !== '}') return;
  const start = value.lastIndexOf('{{', deleted);
  const token = templateVariableTokens(value).find(({ text }) => value.startsWith(text, start));
  if (token && start >= 0 && deleted < start + token.text.length) {
    field.setSelectionRange(start, start + token.text.length);
  }
}
