/*
 * Dialog that adds people to a project one at a time, under a role picked beforehand. Choosing
 * somebody in the search sends a `set_member` command at once, with the role selected at that
 * moment, and the outcome appears as a note below the search. The search gets the present members
 * as known, taken from the `project` prop, so that set grows only when the parent passes a newer
 * project.
 */
import { useState } from 'react';
import { PROJECT_ROLES, type ProjectRole } from '../../../main/contracts/product-api/projects/values.ts';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useAccount } from '../../app/account.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Dialog, DialogActions } from '../../parts/dialog.tsx';
import { Select } from '../../parts/menu.tsx';
import { PeopleSearch } from '../../parts/people-search.tsx';
import { useProjectCommand } from '../projects/commands.ts';
import css from './dialogs.module.css';

interface AddPeopleProps {
  readonly project: ProjectView;
  readonly onClose: () => void;
}

/** Stays open, so that several people can join one after another. */
export function AddPeople({ project, onClose }: AddPeopleProps) {
  const { t } = useTexts();
  const { organizationName: organization } = useAccount();
  const run = useProjectCommand();
  const [role, setRole] = useState<ProjectRole>('editor');
  const [working, setWorking] = useState(false);
  // Outcome of the latest command only; the next one replaces it.
  const [note, setNote] = useState<{ readonly text: string; readonly failed: boolean } | null>(null);
  const add = async (userId: string, name: string) => {
    // Drops a choice made while another is being sent, because the search stays usable and is
    // merely marked busy.
    if (working) return;
    setWorking(true);
    // Taken from the project as last rendered, so the next person is sent with the newer revision
    // once the parent has passed it down.
    const { id: projectId, revision: expectedRevision } = project;
    const command = { kind: 'set_member', projectId, expectedRevision, userId, role } as const;
    // Resolves to null on success, otherwise to the text that tells why not.
    const refusal = await run({ ...command, handover: null });
    setWorking(false);
    setNote({ text: refusal ?? t('people.added', { name }), failed: refusal !== null });
  };
  return (
    <Dialog title={t('people.add')} width={480} onClose={onClose}>
      <div className={css.role}>
        <span>{t('people.as')}</span>
        <Select
          label={t('people.role')}
          value={role}
          options={PROJECT_ROLES.map((value) => ({ value, label: t(`people.roles.${value}`) }))}
          onChange={setRole}
        />
      </div>
      <p className={css.may}>{t(`people.may.${role}`)}</p>
      <div aria-busy={working}>
        <PeopleSearch
          autoFocus
          label={t('people.search')}
          known={new Set(project.members.map(({ id }) => id))}
          onChoose={({ id, name }) => void add(id, name)}
        />
      </div>
      <p className={css.may}>{t('people.onlyMembers', { organization })}</p>
      {note && (
        <p role={note.failed ? 'alert' : 'status'} className={note.failed ? css.fault : css.done}>
          {note.text}
        </p>
      )}
      <DialogActions>
        <Button onClick={onClose}>{t('common.close')}</Button>
      </DialogActions>
    </Dialog>
  );
}
