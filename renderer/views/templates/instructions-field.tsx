/*
 * Renders a labelled textarea for instructions, with a menu that puts {{name}} markers into the
 * text. The menu offers the variables that the caller's texts already name, plus a new one under a
 * translated sample name. Both choices end in the same insert callback, which writes into the DOM
 * element first and then reports the whole text through onChange, so the parent keeps owning the
 * value.
 */
import { Braces, Plus } from 'lucide-react';
import { memo, useCallback, useId, useRef, useState } from 'react';
import { templateVariables } from '../../../main/contracts/product-api/templates/variables.ts';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton } from '../../parts/button.tsx';
import { Menu, MenuItem, MenuLine } from '../../parts/menu.tsx';
import css from './templates.module.css';
import { VariableArea } from './variables.tsx';

interface InstructionsFieldProps {
  readonly label: string;
  readonly value: string;
  readonly longest: number;
  /** Whatever may name variables; it is read only when somebody wants to choose one. */
  readonly texts: () => readonly string[];
  readonly onChange: (change: { readonly instructions: string }) => void;
}

/** A text in which the variables are marked: whoever uses the template is asked for their values. */
export function InstructionsField({ label, value, longest, texts, onChange }: InstructionsFieldProps) {
  const id = useId();
  const field = useRef<HTMLTextAreaElement>(null);
  const insert = useCallback(
    (name: string, select: boolean) => {
      const element = field.current;
      if (!element) return;
      const start = element.selectionStart;
      // This replaces whatever is selected, and 'end' leaves the caret behind the marker. Setting
      // text from code fires no input event and ignores maxLength, so the next line has to report
      // the change and cut it to length itself.
      element.setRangeText(`{{${name}}}`, start, element.selectionEnd, 'end');
      onChange({ instructions: element.value.slice(0, longest) });
      // After the menu has given the focus back.
      setTimeout(() => {
        element.focus();
        // The two opening braces are skipped so that typing replaces just the name: a name of 4
        // letters put in at 10 is selected from 12 to 16.
        if (select) element.setSelectionRange(start + 2, start + 2 + name.length);
      });
    },
    [onChange, longest],
  );
  return (
    <div className={css.field}>
      <label htmlFor={id}>{label}</label>
      <div className={css.instructions}>
        <VariableArea
          ref={field}
          id={id}
          rows={3}
          maxLength={longest}
          value={value}
          onChange={(event) => onChange({ instructions: event.currentTarget.value })}
        />
        <VariableMenu texts={texts} onInsert={insert} />
      </div>
    </div>
  );
}

interface VariableMenuProps extends Pick<InstructionsFieldProps, 'texts'> {
  readonly onInsert: (name: string, select: boolean) => void;
}

/**
 * While somebody types, memo spares this menu a new render as long as the caller passes the same
 * texts and onChange functions and the same limit.
 */
const VariableMenu = memo(function VariableMenu({ texts, onInsert }: VariableMenuProps) {
  const { t } = useTexts();
  return (
    <div className={css.tools}>
      <Menu
        label={t('templates.insertVariable')}
        button={<IconButton small icon={Braces} label={t('templates.insertVariable')} />}
      >
        <KnownVariables texts={texts} onInsert={onInsert} />
        <MenuItem icon={Plus} onSelect={() => onInsert(t('templates.variableName'), true)}>
          {t('templates.newVariable')}
        </MenuItem>
      </Menu>
    </div>
  );
});

function KnownVariables({ texts, onInsert }: VariableMenuProps) {
  // The initializer runs once per mount, so the choices stay as they were when the list was first
  // rendered.
  const [variables] = useState(() => templateVariables(...texts()));
  return (
    <>
      {variables.map(({ id, label }) => (
        <MenuItem key={id} onSelect={() => onInsert(id, false)}>
          {label}
        </MenuItem>
      ))}
      {variables.length > 0 && <MenuLine />}
    </>
  );
}
