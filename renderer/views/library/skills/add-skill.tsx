/*
 * Lets the member add a skill in one of three ways, chosen by `source`: writing it, importing it
 * from disk, or picking from those found on the computer. Writing and importing live here and send
 * their work through useSkillCommands, which answers with done, cancelled or failed. A failure
 * stays in the open dialog as a fault line. On success the dialog closes and then hands the skill
 * to `onAdded`, but only if it is still shown.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { z } from 'zod';
import { useDraft } from '../../../app/drafts.tsx';
import { useReading } from '../../../data/context.tsx';
import { useIsShown } from '../../../data/shown.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { Dialog, DialogActions, DialogForm, useRefusal } from '../../../parts/dialog.tsx';
import { FaultLine } from '../../../parts/fault-line.tsx';
import { TextArea, TextField } from '../../../parts/field.tsx';
import { Spinner } from '../../../parts/spinner.tsx';
import { useToast } from '../../../parts/toasts.tsx';
import { skillNameOf } from '../../../rules/skill-names.ts';
import { CloudButton } from '../../tasks/cloud-button.tsx';
import type { LibraryItem } from '../items.ts';
import type { SkillSource } from '../shelf.tsx';
import { useSkillCommands } from './commands.ts';
import { FindSkills } from './find-skills.tsx';
import css from './skills.module.css';

const FormSchema = z.object({ name: z.string(), description: z.string(), instructions: z.string() });

interface AddProps {
  readonly onAdded: (skill: LibraryItem) => void;
  readonly onClose: () => void;
}

export default function AddSkill({ source, ...props }: AddProps & { readonly source: SkillSource }) {
  // `source` must stay the same while the dialog is open: another one mounts another component and
  // drops its state.
  const Form = { write: NewSkill, import: ImportSkill, find: FindSkills }[source];
  return <Form {...props} />;
}

function NewSkill({ onAdded, onClose }: AddProps) {
  const { t } = useTexts();
  const { create } = useSkillCommands();
  const { draft, setDraft, clearDraft, draftWarning } = useDraft('new-skill', FormSchema, () => ({
    name: '',
    description: '',
    instructions: '',
  }));
  const [working, setWorking] = useState(false);
  // Whoever closes the form after a failure may write another skill in it later.
  const hasTried = useRef(false);
  const [fault, setFault] = useRefusal();
  const isShown = useIsShown();
  const { description, instructions } = draft;
  // Derived on each render and not just on blur, so a submit with Enter from the name field also
  // sends the converted name.
  const title = skillNameOf(draft.name);
  const skills = useReading('chat.catalog', {}).value?.skills;
  // Both names go through skillNameOf, so they are compared in the same form. This changes the
  // note under the field and does not stop a submit; until the catalog is read it is undefined and
  // the usual note stands.
  const isTaken = title !== '' && skills?.some(({ label }) => skillNameOf(label) === title);
  // Text of spaces alone counts as empty, and so does a name of which skillNameOf leaves nothing.
  const isComplete = [title, description, instructions].every((text) => text.trim() !== '');
  const submit = async () => {
    // A form can be submitted by key as well as by its button, so the check is made here too.
    if (working || !isComplete) return;
    setWorking(true);
    // False on the first submit and true on later ones, which tells `create` to go on with the
    // same skill instead of starting a second.
    const result = await create({ title, description, instructions }, hasTried.current);
    // Set whatever the result, since a failed answer does not prove that nothing was created.
    hasTried.current = true;
    setWorking(false);
    if (result.kind !== 'done') return setFault(result.kind === 'failed' ? result.text : null);
    // Comes before the check below, so that a form closed during the wait does not offer the text
    // of a saved skill again.
    clearDraft();
    if (!isShown()) return;
    onClose();
    if (result.skill) onAdded(result.skill);
  };
  return (
    <Dialog title={t('skills.new')} width={560} onClose={onClose}>
      <DialogForm onSubmit={() => void submit()}>
        <TextField
          autoFocus
          required
          label={t('skills.form.name')}
          note={t(isTaken ? 'skills.form.nameTaken' : 'skills.form.nameNote')}
          maxLength={64}
          value={draft.name}
          onChange={({ currentTarget }) => setDraft({ ...draft, name: currentTarget.value })}
          onBlur={() => setDraft({ ...draft, name: title })}
        />
        <TextArea
          required
          label={t('skills.form.description')}
          rows={2}
          maxLength={1024}
          value={description}
          onChange={({ currentTarget }) => setDraft({ ...draft, description: currentTarget.value })}
        />
        <TextArea
          required
          label={t('skills.form.instructions')}
          rows={6}
          maxLength={131_072}
          value={instructions}
          onChange={({ currentTarget }) => setDraft({ ...draft, instructions: currentTarget.value })}
        />
        {draftWarning}
        {fault && <FaultLine>{fault}</FaultLine>}
        <DialogActions>
          <Button look="quiet" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <CloudButton type="submit" look="filled" off={!isComplete} working={working}>
            {t('library.create')}
          </CloudButton>
        </DialogActions>
      </DialogForm>
    </Dialog>
  );
}

/** The system's dialog opens at once. This one stands behind it, and stays only to say what went wrong. */
function ImportSkill({ onAdded, onClose }: AddProps) {
  const { t } = useTexts();
  const toast = useToast();
  const { importSkill } = useSkillCommands();
  const [fault, setFault] = useRefusal();
  // Starts as true because the import begins on mount; with false the first render would be titled
  // as a failure.
  const [working, setWorking] = useState(true);
  // React's strict mode runs effects twice in development. Without this mark that would ask for
  // two imports.
  const hasStarted = useRef(false);
  const isShown = useIsShown();
  const choose = async () => {
    setWorking(true);
    const result = await importSkill();
    setWorking(false);
    if (result.kind === 'failed') return setFault(result.text);
    // Read before `onClose`, which may itself end the showing, and used again below for `onAdded`.
    const wasShown = isShown();
    if (wasShown) onClose();
    // Cancelling the choice closes this dialog too, with no message.
    if (result.kind === 'cancelled') return;
    const { skill } = result;
    // Shown even if the dialog was closed during the import, as the skill has been added all the
    // same.
    toast({
      tone: 'success',
      text: skill ? t('skills.imported', { title: skill.title }) : t('skills.importedUnseen'),
    });
    if (skill && wasShown) onAdded(skill);
  };
  // An effect event sees the current `choose` without being a dependency, so the effect can keep
  // its empty list and run on mount alone.
  const start = useEffectEvent(() => void choose());
  useEffect(() => {
    if (!hasStarted.current) start();
    hasStarted.current = true;
  }, []);
  return (
    <Dialog
      title={t(working ? 'skills.importing' : 'skills.importFailed')}
      width={480}
      short
      onClose={onClose}
    >
      {working ? (
        <div className={css.waiting}>
          <Spinner />
        </div>
      ) : (
        <FaultLine>{fault}</FaultLine>
      )}
      <DialogActions>
        <Button look="quiet" onClick={onClose}>
          {t('common.close')}
        </Button>
        <CloudButton look="filled" off={working} onClick={() => void choose()}>
          {t('skills.chooseAgain')}
        </CloudButton>
      </DialogActions>
    </Dialog>
  );
}
