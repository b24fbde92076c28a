import { useState } from 'react';
import { useKeptState } from '../../data/kept.tsx';
import { useIsShown } from '../../data/shown.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Dialog, DialogActions, DialogForm, useRefusal } from '../../parts/dialog.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { TextArea, TextField } from '../../parts/field.tsx';
import { CloudButton } from '../tasks/cloud-button.tsx';
import { MAX_TITLE_LENGTH } from '../templates/content.ts';
import { useLibraryCommand } from './commands.ts';
import type { LibraryItem } from './items.ts';
import type { NewKind } from './shelf.tsx';

interface NewTemplateProps {
  readonly kind: NewKind;
  readonly onCreated: (item: LibraryItem) => void;
  readonly onClose: () => void;
}

const EMPTY = { title: '', description: '' };

/** A template begins with its name; the rest is written in the editor. */
export function NewTemplate({ kind, onCreated, onClose }: NewTemplateProps) {
  const { t } = useTexts();
  const execute = useLibraryCommand();
  const [draft, setDraft] = useKeptState(`new:${kind}`, () => EMPTY);
  const [working, setWorking] = useState(false);
  const [fault, setFault] = useRefusal();
  const isShown = useIsShown();
  const title = draft.title.trim();
  const create = async () => {
    if (working || title === '') return;
    setWorking(true);
    const { description } = draft;
    const result = await execute({ kind: 'create', componentType: kind, title, description });
    setWorking(false);
    setFault(result.fault);
    if (result.fault !== null) return;
    setDraft(EMPTY);
    if (!isShown()) return;
    onClose();
    if (result.value && 'componentType' in result.value) onCreated(result.value);
  };
  return (
    <Dialog title={t(`library.newKinds.${kind}`)} width={480} short onClose={onClose}>
      <DialogForm onSubmit={() => void create()}>
        <TextField
          autoFocus
          required
          label={t('templates.name')}
          maxLength={MAX_TITLE_LENGTH}
          value={draft.title}
          onChange={(event) => setDraft({ ...draft, title: event.currentTarget.value })}
        />
        <TextArea
          label={t('tasks.description')}
          rows={2}
          maxLength={32_768}
          value={draft.description}
          onChange={(event) => setDraft({ ...draft, description: event.currentTarget.value })}
        />
        {fault && <FaultLine>{fault}</FaultLine>}
        <DialogActions>
          <Button look="quiet" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <CloudButton type="submit" look="filled" off={title === ''} working={working}>
            {t('library.create')}
          </CloudButton>
        </DialogActions>
      </DialogForm>
    </Dialog>
  );
}
