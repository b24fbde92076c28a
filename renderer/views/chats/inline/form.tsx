/*
 * Draws a form block of the conversation and turns the member's answer into one text message. The
 * values are an array of strings in the order of the fields, so a field, its value and its missing
 * flag share an index. A submit checks the required fields, keeps the values and hands the text to
 * the reply function. Whether the form counts as sent comes from useSentAnswer and not from a flag
 * set on submit.
 */
import { Check } from 'lucide-react';
import { useState, type FormEvent } from 'react';
import type { InlineBlock, InlineField } from '../../../../main/contracts/chat/inline-ui.ts';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { useKeptState } from '../../../data/kept.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { CheckBox } from '../../../parts/choices.tsx';
import { DayField } from '../../../parts/day-field.tsx';
import { TextArea, TextField } from '../../../parts/field.tsx';
import { answerText, answerValues, useSentAnswer } from './form-answer.ts';
import css from './inline.module.css';
import { useReply } from './use-reply.ts';

const MAX_VALUE_LENGTH = 2000;

interface InlineFormProps {
  readonly block: Extract<InlineBlock, { type: 'form' }>;
  readonly session: HarnessSession;
  /** The tool call that showed it. */
  readonly partId: string;
  readonly id: string;
}

export function InlineForm({ block: { title, fields, submit }, session, partId, id }: InlineFormProps) {
  const { t } = useTexts();
  const reply = useReply(session);
  // The conversation is virtualized, so the form is unmounted whenever it scrolls out of view.
  const [typed, keep] = useKeptState<readonly string[] | null>(`inline:${id}`, () => null);
  const answer = useSentAnswer(session, partId, title);
  // As long as nothing was typed, the values are read back from the sent answer, or from an empty
  // text if there is none.
  const values = typed ?? answerValues(fields, answer ?? '', t);
  const text = answerText(title, fields, values, t);
  // The message of a refused answer goes back to the message box.
  const sent = answer !== null && (typed === null || text === answer);
  // No field shows a fault before the first attempt to submit.
  const [tried, setTried] = useState(false);
  // A value of spaces alone counts as empty, and so does a place that has no value.
  const valueOf = (place: number) => values[place]?.trim() ?? '';
  const missing = fields.map(
    (field, place) => field.type !== 'checkbox' && field.required === true && valueOf(place) === '',
  );

  const onSubmit = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    // Keeps the same answer from being sent twice. After an edit `text` differs from the answer,
    // so `sent` is false and the form can go out again.
    if (!reply || sent) return;
    setTried(true);
    if (missing.includes(true)) {
      // Finds the element by position: the fields are the first children of the form, so with
      // missing flags of false, true the second child gets the focus. This relies on each field
      // rendering exactly one element and on nothing standing before them.
      event.currentTarget.children[missing.indexOf(true)]
        ?.querySelector<HTMLElement>('input, textarea')
        ?.focus();
      return;
    }
    // Makes `typed` non-null even if the member changed nothing. From here on the form counts as
    // sent only while its text equals the answer.
    keep(values);
    reply(text);
  };
  return (
    <form className={css.form} onSubmit={onSubmit}>
      {fields.map((field, place) => (
        <Field
          key={field.label}
          field={field}
          name={`${id}:${place}`}
          value={values[place] ?? ''}
          fault={tried && missing[place] ? t('inline.required') : null}
          onChange={(value) => keep(values.with(place, value))}
        />
      ))}
      <div className={css.buttons}>
        <Button type="submit" look="filled" off={!reply || sent}>
          {submit ?? t('inline.send')}
        </Button>
        <p role="status" className={css.note}>
          {sent && <Check size={14} strokeWidth={1.75} aria-hidden="true" />}
          {sent && t('inline.sent')}
        </p>
      </div>
    </form>
  );
}

interface FieldProps {
  readonly field: InlineField;
  /**
   * The radio buttons of a choice form one group through this name, and the id of the fault text
   * is built from it, so two fields must not share it.
   */
  readonly name: string;
  /**
   * A checkbox holds 'on' or an empty string, a choice holds the text of the chosen option.
   */
  readonly value: string;
  readonly fault: string | null;
  readonly onChange: (value: string) => void;
}

function Field({ field, name, value, fault, onChange }: FieldProps) {
  const { t } = useTexts();
  if (field.type === 'checkbox') {
    return (
      <div className={css.wide}>
        <CheckBox
          checked={value !== ''}
          onChange={({ currentTarget }) => onChange(currentTarget.checked ? 'on' : '')}
        >
          {field.label}
        </CheckBox>
      </div>
    );
  }
  const label = field.required ? t('inline.requiredLabel', { label: field.label }) : field.label;
  if (field.type === 'choice') {
    return (
      <fieldset className={css.choice} aria-describedby={fault ? `${name}-fault` : undefined}>
        <legend>{label}</legend>
        {field.options.map((option) => (
          <label key={option}>
            <input type="radio" name={name} checked={value === option} onChange={() => onChange(option)} />
            {option}
          </label>
        ))}
        {fault && <p id={`${name}-fault`}>{fault}</p>}
      </fieldset>
    );
  }
  const control = {
    label,
    value,
    fault,
    maxLength: MAX_VALUE_LENGTH,
    onChange: (event: FormEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      onChange(event.currentTarget.value),
  };
  if (field.type === 'long_text') return <TextArea {...control} className={css.wide} />;
  if (field.type === 'date') {
    return (
      <DayField label={label} value={value} fault={fault} none={t('boards.removeDate')} onChange={onChange} />
    );
  }
  // A number input without a step accepts whole numbers only, so 'any' is needed for a value such
  // as 2.5.
  return <TextField {...control} type={field.type} step={field.type === 'number' ? 'any' : undefined} />;
}
