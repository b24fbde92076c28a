import type {
  TemplateVariable,
  TemplateVariableValues,
} from '../../main/contracts/product-api/templates/variables.ts';
import { useTexts } from '../i18n/context.tsx';
import { TextField } from './field.tsx';

const MAX_VALUE_LENGTH = 32_768;

interface VariableFieldsProps {
  readonly variables: readonly TemplateVariable[];
  readonly values: TemplateVariableValues;
  /** Marks the fields that are still empty. */
  readonly sent: boolean;
  readonly onChange: (values: TemplateVariableValues) => void;
}

/** Asks for a value of every variable. */
export function VariableFields({ variables, values, sent, onChange }: VariableFieldsProps) {
  const { t } = useTexts();
  return variables.map((variable) => (
    <TextField
      key={variable.id}
      required
      label={variable.label}
      maxLength={MAX_VALUE_LENGTH}
      value={values[variable.id] ?? ''}
      fault={sent && !values[variable.id]?.trim() ? t('boards.needed') : null}
      onChange={(event) => onChange({ ...values, [variable.id]: event.currentTarget.value })}
    />
  ));
}

export function hasEveryValue(
  variables: readonly TemplateVariable[],
  values: TemplateVariableValues,
): boolean {
  return variables.every(({ id }) => values[id]?.trim());
}

/** Leaves out what was typed for a variable that is no longer there. */
export function valuesOf(variables: readonly TemplateVariable[], values: TemplateVariableValues) {
  return Object.fromEntries(variables.map(({ id }) => [id, values[id] ?? '']));
}
