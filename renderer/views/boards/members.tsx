/*
 * Connects the members dialog to the access list of a board. The list is read by branch, a change
 * is sent with the revision that was read, and the list is then read again.
 */
import { useReading, useRuntime } from '../../data/context.tsx';
import { useIntent } from '../../data/intent.ts';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { participantInitials } from '../../rules/people.ts';
import { MembersDialog, type Role } from '../workflows/members.tsx';
import { boardFaultText } from './faults.ts';

/** Whoever works on a board works on all its items. */
export function BoardMembers({
  branchId,
  onClose,
}: {
  readonly branchId: string;
  readonly onClose: () => void;
}) {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const { value, fault } = useReading('workflowBoards.request', { action: 'access', branchId });
  const intent = useIntent();
  const access = value?.access;
  // Resolves to null when there is nothing to report, else to the text of the fault.
  const change = async (userId: string, beforeRole: Role | null, role: Role | null) => {
    if (!access) return null;
    // Carries the revision and the role that the member saw, so the receiver can tell what the
    // change was based on.
    const request = {
      action: 'member.update',
      branchId,
      expectedRevision: access.revision,
      userId,
      beforeRole,
      role,
    } as const;
    const outcome = await intent.carryOut(request, (id) =>
      settle(desktop.product['workflowBoards.request'](request, id)),
    );
    // Runs after failures too and before the answer is returned, so that the next change starts
    // from a fresh revision.
    await readings.reload('workflowBoards.request', { action: 'access', branchId });
    // 'saved' counts as success here, although the outcome is not ok.
    return outcome.ok || outcome.fault === 'saved' ? null : boardFaultText(t, outcome.fault);
  };
  return (
    <MembersDialog
      title={t('boards.members')}
      members={access?.members.map((member) => ({
        ...member,
        initials: participantInitials({ name: member.name, address: '' }),
      }))}
      mayManage={access?.role === 'manager'}
      fault={fault ? boardFaultText(t, fault) : value ? t('boards.faults.forbidden') : null}
      onChange={change}
      onClose={onClose}
    />
  );
}
