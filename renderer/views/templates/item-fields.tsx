/*
 * Shows a dialog that edits the entity of a board: its name, its icon and its list of fields.
 * Edits gather in a local copy of the entity, so cancelling leaves the template untouched. Changes
 * to a single field pass through one function that drops the identity mark where the field no
 * longer qualifies. Confirming checks the names, trims them and writes the copy into the board
 * through the store, then closes the dialog.
 */
import { Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import {
  WORKFLOW_ENTITY_ICONS,
  WORKFLOW_IDENTITY_FIELD_LIMIT,
} from '../../../main/contracts/boards/elements.ts';
import { areDistinct } from '../../../main/contracts/values/distinct.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton } from '../../parts/button.tsx';
import { CheckBox } from '../../parts/choices.tsx';
import { Dialog, DialogActions, DialogText } from '../../parts/dialog.tsx';
import { TextField } from '../../parts/field.tsx';
import { Select } from '../../parts/menu.tsx';
import { EntityIcon } from '../../parts/stage.tsx';
import { changeBoard, type Board } from './board.ts';
import css from './templates.module.css';
import type { WorkflowTemplateEditorStore } from './use-editor.ts';

type Entity = Board['entity'];
type Field = Entity['fields'][number];

/**
 * The satisfies clause makes the compiler refuse a kind that the board does not know, while the
 * literal types are kept for the translation keys. The order here is the order in the select.
 */
const TYPES = [
  'text',
  'number',
  'date',
  'boolean',
  'email',
  'url',
  'list',
] as const satisfies readonly Field['type'][];
const MAX_FIELDS = 50;
const MAX_ON_CARDS = 3;
/**
 * Kinds that may carry the identity mark; 'boolean' and 'list' are left out. Both the checkbox and
 * consistent() read this list, so the two stay in agreement.
 */
const IDENTIFYING: readonly Field['type'][] = ['text', 'number', 'date', 'email', 'url'];

interface ItemFieldsDialogProps {
  readonly board: Board;
  readonly store: WorkflowTemplateEditorStore;
  readonly onClose: () => void;
}

/** What moves through the stages, and what is known about each. It is put into the template when it fits together. */
export function ItemFieldsDialog({ board, store, onClose }: ItemFieldsDialogProps) {
  const { t } = useTexts();
  // The board's entity is taken once, when the dialog mounts. Later changes to the board prop do
  // not reach this copy.
  const [entity, setEntity] = useState<Entity>(board.entity);
  // Set by the first attempt to confirm and not reset afterwards, so faults stay hidden until then
  // and follow the typing from there on.
  const [tried, setTried] = useState(false);
  const [addedId, setAddedId] = useState<string | null>(null);
  const { name, icon, fields } = entity;
  // Names are compared without outer spaces and without regard to case, so 'Email ' and 'email'
  // count as the same. The positions match those in fields, which faultOf relies on.
  const names = fields.map((field) => field.name.trim().toLowerCase());
  const faultOf = (index: number): string | null => {
    if (!tried) return null;
    if (names[index] === '') return t('boards.needed');
    // indexOf finds the first position of a name, so the repetition is marked and not the
    // original: with email, phone, email, index 2 finds 0 and gets the fault, while index 0 finds
    // itself.
    return names.indexOf(names[index] ?? '') < index ? t('templates.fieldTwice') : null;
  };
  // Does not depend on tried, because done() reads it in the same call that sets tried, before a
  // new render could bring the new value.
  const fits = name.trim() !== '' && areDistinct(names) && !names.includes('');
  // Changes one field by its id and leaves the others as they are. The merged field goes through
  // consistent(), so unticking 'required' or choosing another kind can also clear its identity
  // mark.
  const change = (id: string, changed: Partial<Field>) =>
    setEntity({
      ...entity,
      fields: fields.map((field) => (field.id === id ? consistent({ ...field, ...changed }) : field)),
    });
  const done = () => {
    setTried(true);
    if (!fits) return;
    // Trimmed here and not while typing, since trimming on each key would swallow the space
    // between two words.
    const next = {
      ...entity,
      name: name.trim(),
      fields: fields.map((field) => ({ ...field, name: field.name.trim() })),
    };
    // The update works on the board as it is at that moment and replaces its entity alone, so
    // other parts of the board keep their present state.
    store.edited((template) => changeBoard(template, (current) => ({ ...current, entity: next })));
    onClose();
  };
  // Without a draft, or with one that is not editable, the confirming button is off, though the
  // fields can still be typed in.
  const editable = store.get().draft?.editable === true;
  // Once three fields are on the card, the box is disabled for the others. A ticked box stays
  // enabled, so a place can be freed again.
  const shown = fields.filter(({ visible }) => visible).length;
  // Counted for the same kind of limit. An unticked identity box is also disabled while its field
  // is optional or of a kind that cannot identify.
  const identifying = fields.filter(({ identity }) => identity).length;
  return (
    <Dialog title={t('templates.item')} width={680} onClose={onClose}>
      <DialogText>{t('templates.itemText')}</DialogText>
      <div className={css.pair}>
        <TextField
          label={t('templates.name')}
          maxLength={60}
          value={name}
          fault={tried && name.trim() === '' ? t('boards.needed') : null}
          onChange={(event) => setEntity({ ...entity, name: event.currentTarget.value })}
        />
        <div className={css.field} role="group" aria-label={t('templates.icon')}>
          <span>{t('templates.icon')}</span>
          <div className={css.choices}>
            {WORKFLOW_ENTITY_ICONS.map((one) => (
              <button
                key={one}
                type="button"
                aria-pressed={one === icon}
                aria-label={t(`templates.icons.${one}`)}
                onClick={() => setEntity({ ...entity, icon: one })}
              >
                <EntityIcon icon={one} />
              </button>
            ))}
          </div>
        </div>
      </div>
      <ul className={css.fields}>
        {fields.map((field, index) => (
          <li key={field.id}>
            <TextField
              // One that was just added is named next.
              autoFocus={field.id === addedId}
              label={t('templates.fieldName')}
              maxLength={240}
              value={field.name}
              fault={faultOf(index)}
              onChange={(event) => change(field.id, { name: event.currentTarget.value })}
            />
            <Select
              label={t('templates.fieldType')}
              value={field.type}
              options={TYPES.map((type) => ({ value: type, label: t(`templates.types.${type}`) }))}
              onChange={(type) => change(field.id, { type })}
            />
            <IconButton
              small
              label={t('templates.removeField', { name: field.name })}
              off={fields.length === 1}
              onClick={() => setEntity({ ...entity, fields: fields.filter(({ id }) => id !== field.id) })}
            >
              <Trash2 size={14} strokeWidth={1.75} aria-hidden="true" />
            </IconButton>
            <div className={css.checks}>
              <CheckBox
                checked={field.required}
                onChange={(event) => change(field.id, { required: event.currentTarget.checked })}
              >
                {t('templates.required')}
              </CheckBox>
              <CheckBox
                checked={field.visible}
                disabled={!field.visible && shown >= MAX_ON_CARDS}
                onChange={(event) => change(field.id, { visible: event.currentTarget.checked })}
              >
                {t('templates.onCard')}
              </CheckBox>
              <CheckBox
                checked={field.identity === true}
                disabled={
                  !field.identity &&
                  (identifying >= WORKFLOW_IDENTITY_FIELD_LIMIT ||
                    !field.required ||
                    !IDENTIFYING.includes(field.type))
                }
                onChange={(event) => change(field.id, { identity: event.currentTarget.checked })}
              >
                {t('templates.identity')}
              </CheckBox>
            </div>
          </li>
        ))}
      </ul>
      <Button
        small
        look="quiet"
        off={fields.length >= MAX_FIELDS}
        className={css.add}
        onClick={() => {
          // The id is made before both state changes, as the row takes the focus when its field id
          // equals addedId. It also serves as the list key, so rows keep their state when another
          // is removed.
          const id = crypto.randomUUID();
          setAddedId(id);
          setEntity({
            ...entity,
            fields: [...fields, { id, name: '', type: 'text', required: false, visible: false }],
          });
        }}
      >
        <Plus size={14} strokeWidth={2} aria-hidden="true" />
        {t('templates.addField')}
      </Button>
      <DialogActions>
        <Button look="quiet" onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button look="filled" off={!editable} onClick={done}>
          {t('templates.done')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}

/** Only a needed value of a plain kind can tell items apart. */
function consistent(field: Field): Field {
  // A required text field with the mark loses it when its kind becomes 'boolean'. Changing the
  // kind back does not restore the mark; it has to be ticked again.
  return field.identity && (!field.required || !IDENTIFYING.includes(field.type))
    ? { ...field, identity: false }
    : field;
}
