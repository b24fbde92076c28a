/*
 * Draws the fields for a new connector's name, description and tool layout. It keeps no state:
 * each edit hands the caller a full copy of the value with one property changed, and the caller
 * decides whether the name is taken.
 */
import { useTexts } from '../../../i18n/context.tsx';
import { Switcher } from '../../../parts/choices.tsx';
import { TextField } from '../../../parts/field.tsx';
import css from './local-connectors.module.css';
import { Labelled } from './step-form.tsx';

/** How members and agents will see the connector. */
interface TypedNaming {
  readonly name: string;
  readonly description: string;
  /**
   * Also part of two text keys, the option's label and the explanation below the switcher, so
   * another value needs a text under each.
   */
  readonly tools: 'query' | 'per_data_set';
}

/**
 * The empty name keeps a new connector from being proposed until something is typed.
 */
export const EMPTY_NAMING: TypedNaming = { name: '', description: '', tools: 'query' };

interface NamingFieldsProps {
  readonly value: TypedNaming;
  /**
   * Only marks the name field with a fault; the form that holds these fields must refuse to submit
   * by itself.
   */
  readonly isTaken: boolean;
  readonly locked: boolean;
  readonly onChange: (value: TypedNaming) => void;
}

export function NamingFields({ value, isTaken, locked, onChange }: NamingFieldsProps) {
  const { t } = useTexts();
  const { name, description, tools } = value;
  return (
    <>
      <TextField
        label={t('connectorSetup.name')}
        fault={isTaken ? t('connectorSetup.nameTaken') : null}
        maxLength={160}
        readOnly={locked}
        value={name}
        onChange={({ currentTarget }) => onChange({ ...value, name: currentTarget.value })}
      />
      <TextField
        label={t('connectorSetup.description')}
        note={t('connectorSetup.descriptionNote')}
        maxLength={500}
        readOnly={locked}
        value={description}
        onChange={({ currentTarget }) => onChange({ ...value, description: currentTarget.value })}
      />
      <Labelled label={t('connectors.tools.open')}>
        <Switcher
          label={t('connectors.tools.open')}
          value={tools}
          options={[
            { value: 'query', label: t('connectorSetup.tools.query') },
            { value: 'per_data_set', label: t('connectorSetup.tools.per_data_set') },
          ]}
          onChange={(chosen) => onChange({ ...value, tools: chosen })}
        />
        <p className={css.quiet}>{t(`connectorSetup.toolsText.${tools}`)}</p>
      </Labelled>
    </>
  );
}
