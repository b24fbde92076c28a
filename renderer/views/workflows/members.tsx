/*
 * Shows the members of something and, for those who may manage it while online, lets them change
 * roles, remove people and add new ones. The dialog does not edit the list itself: each change
 * goes through onChange, and the result appears when the caller passes new members. One change
 * runs at a time, and its refusal is shown below the list.
 */
import { X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import type { WorkflowMember } from '../../../main/contracts/product-api/workflows/views.ts';
import { useAccount } from '../../app/account.tsx';
import { useIsOffline } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton } from '../../parts/button.tsx';
import { Dialog, DialogActions } from '../../parts/dialog.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { PersonMark } from '../../parts/marks.tsx';
import { Select } from '../../parts/menu.tsx';
import { useFoundPeople, useNameSearch } from '../../parts/name-search.tsx';
import { PeopleSearch } from '../../parts/people-search.tsx';
import { SkeletonRows } from '../../parts/states.tsx';
import css from './members.module.css';

export type Role = WorkflowMember['role'];
type Member = Pick<WorkflowMember, 'id' | 'name' | 'initials' | 'role'>;

/**
 * The order of the choices in the role menu. The type check rejects an entry that is not a role,
 * but does not notice a role that is missing here.
 */
const ROLES = ['manager', 'editor', 'collaborator', 'viewer'] as const satisfies readonly Role[];

interface MembersDialogProps {
  readonly title: string;
  /** Undefined while they are being read. */
  readonly members: readonly Member[] | undefined;
  readonly mayManage: boolean;
  readonly fault: string | null;
  /** Without a role the member goes. Returns why not, else null. */
  readonly onChange: (userId: string, before: Role | null, role: Role | null) => Promise<string | null>;
  readonly onClose: () => void;
}

/** Who works together on something, and who else may join. */
export function MembersDialog({ title, members, mayManage, fault, onChange, onClose }: MembersDialogProps) {
  const { t } = useTexts();
  const { userId } = useAccount();
  const offline = useIsOffline();
  // The id of the person whose change is under way, else null. Meanwhile every remove button and
  // the role menus of the other members are off.
  const [changing, setChanging] = useState<string | null>(null);
  const [refusal, setRefusal] = useState<string | null>(null);
  // Offline, a manager sees what everybody else sees: roles as plain text, with no search for new
  // people.
  const editable = mayManage && !offline;
  const search = useNameSearch(members?.length ?? 0, t('people.search'));
  const { shown, hiddenCount, addresses } = useFoundPeople(members, search.typed);
  const list = useRef<HTMLUListElement>(null);
  // Serves all three cases: a null before adds somebody, a null role removes, and two roles are a
  // switch. Whoever is picked in the people search joins as editor.
  const change = async (id: string, before: Role | null, role: Role | null) => {
    // A second change is dropped, not queued. This also covers the people search, which is not
    // switched off during a change.
    if (changing !== null) return;
    setChanging(id);
    // A successful change returns null and so clears the refusal of an earlier one.
    setRefusal(await onChange(id, before, role));
    setChanging(null);
  };
  // Whoever was removed takes the focused button along.
  useEffect(() => {
    // When a focused element leaves the page, the focus falls back to the body, outside the
    // dialog. The list can take it because of its tabIndex of -1. Focus that rests elsewhere is
    // left alone, and a mere change of role does not run this, as the count stays the same.
    if (document.activeElement === document.body) list.current?.focus();
  }, [members?.length]);
  // A refusal comes first. The reading fault counts only while there are no members to show, and
  // then it takes the place of the skeleton rows.
  const problem = refusal ?? (members ? null : fault);
  return (
    <Dialog title={title} width={480} onClose={onClose}>
      {search.field}
      {members ? (
        <ul ref={list} className={css.members} tabIndex={-1}>
          {shown.map((member) => (
            <li key={member.id} aria-busy={changing === member.id}>
              <PersonMark person={member} size={28} />
              <span>
                {member.name}
                {member.id === userId && <small>{t('workflows.you')}</small>}
                {addresses.has(member.id) && <small>{addresses.get(member.id)}</small>}
              </span>
              {editable ? (
                <>
                  <Select
                    look="quiet"
                    label={t('workflows.roleOf', { name: member.name })}
                    value={member.role}
                    off={changing !== null && changing !== member.id}
                    options={ROLES.map((role) => ({ value: role, label: t(`workflows.roles.${role}`) }))}
                    onChange={(role) => void change(member.id, member.role, role)}
                  />
                  <IconButton
                    small
                    off={changing !== null}
                    label={t('workflows.removeMember', { name: member.name })}
                    onClick={() => void change(member.id, member.role, null)}
                  >
                    <X size={14} strokeWidth={1.75} aria-hidden="true" />
                  </IconButton>
                </>
              ) : (
                <span className={css.role}>{t(`workflows.roles.${member.role}`)}</span>
              )}
            </li>
          ))}
          {hiddenCount > 0 && <li className={css.role}>{t('people.moreFound', { count: hiddenCount })}</li>}
        </ul>
      ) : (
        !problem && <SkeletonRows count={4} />
      )}
      {problem && <FaultLine>{problem}</FaultLine>}
      {editable && members && (
        <PeopleSearch
          label={t('workflows.addMember')}
          known={new Set(members.map(({ id }) => id))}
          onChoose={({ id }) => void change(id, null, 'editor')}
        />
      )}
      <DialogActions>
        <Button onClick={onClose}>{t('common.close')}</Button>
      </DialogActions>
    </Dialog>
  );
}
