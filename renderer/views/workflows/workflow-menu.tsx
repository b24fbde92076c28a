/*
 * Holds the menu of a workflow, the command that completes, archives or restores it, and the
 * dialog for its members. The commands send the revision that the caller last saw. Afterwards the
 * shared readings are renewed, so the views and the next command work with the current revision.
 * The same ending command also serves the button in the workflow's header.
 */
import { Archive, ArchiveRestore, CircleCheck, Users } from 'lucide-react';
import { useState } from 'react';
import { useIsOffline, useRuntime } from '../../data/context.tsx';
import { useIntent } from '../../data/intent.ts';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { MenuItem, MenuLine } from '../../parts/menu.tsx';
import { MoreMenu } from '../../parts/more-menu.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { boardFaultText } from '../boards/faults.ts';
import { MembersDialog, type Role } from './members.tsx';
import type { Workflow } from './steps.ts';

type Ending = 'complete' | 'archive' | 'restore';
/**
 * The revision has to be the one on screen, as it is sent as the expected one.
 */
type Target = Pick<Workflow, 'id' | 'revision'>;

/** Ends a workflow or takes it up again, and says so when that was refused. */
export function useWorkflowEnding() {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const toast = useToast();
  const intent = useIntent();
  return async (ending: Ending, { id: workflowId, revision: expectedRevision }: Target) => {
    const target = { workflowId, expectedRevision };
    // The ending is part of what is carried out, so completing and archiving the same revision are
    // not the same intent. The id from carryOut goes along with the request.
    const outcome = await intent.carryOut([ending, target], (id) =>
      settle(desktop.product[`workflows.${ending}`](target, id)),
    );
    // The fault 'saved' raises no message, just as in the members dialog below.
    if (!outcome.ok && outcome.fault !== 'saved') {
      // For archiving, a failed precondition is explained as an agent at work. The same fault on
      // completing or restoring gets the general text.
      const isAtWork = ending === 'archive' && outcome.fault === 'failed_precondition';
      const text = isAtWork ? t('workflows.agentAtWork') : boardFaultText(t, outcome.fault);
      toast({ tone: 'critical', text });
    }
    // This runs after a refusal too, since the workflow on screen may then be outdated. The
    // caller's promise settles once all three readings have been renewed.
    await Promise.all([
      readings.reloadAll('workflows.list'),
      readings.reloadAll('workflows.load'),
      readings.reloadAll('workflowBoards.request'),
    ]);
  };
}

/** What is done to a workflow now and then. What ends it comes last. */
export function WorkflowMenu({ workflow }: { readonly workflow: Workflow }) {
  const { t } = useTexts();
  const offline = useIsOffline();
  const end = useWorkflowEnding();
  // The dialog is drawn beside the menu, not inside it, so it can stay when the menu closes.
  const [showsMembers, setShowsMembers] = useState(false);
  // What the workflow does not allow is left out of the menu, whereas being offline leaves the
  // entry visible but off.
  const may = (action: Workflow['allowedActions'][number]) => workflow.allowedActions.includes(action);
  return (
    <>
      <MoreMenu>
        <MenuItem icon={Users} onSelect={() => setShowsMembers(true)}>
          {t('workflows.members')}
        </MenuItem>
        {may('restore') && (
          <MenuItem icon={ArchiveRestore} off={offline} onSelect={() => void end('restore', workflow)}>
            {t('workflows.restore')}
          </MenuItem>
        )}
        {(may('complete') || may('archive')) && <MenuLine />}
        {may('complete') && (
          <MenuItem icon={CircleCheck} off={offline} onSelect={() => void end('complete', workflow)}>
            {t('workflows.complete')}
          </MenuItem>
        )}
        {may('archive') && (
          <MenuItem icon={Archive} off={offline} onSelect={() => void end('archive', workflow)}>
            {t('workflows.archive')}
          </MenuItem>
        )}
      </MoreMenu>
      {showsMembers && <WorkflowMembers workflow={workflow} onClose={() => setShowsMembers(false)} />}
    </>
  );
}

/**
 * Members are shown to whoever opens the dialog. Whether they can be changed depends on
 * 'manage_members' among the allowed actions.
 */
function WorkflowMembers({
  workflow,
  onClose,
}: {
  readonly workflow: Workflow;
  readonly onClose: () => void;
}) {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const intent = useIntent();
  const { id: workflowId, revision: expectedRevision } = workflow;
  // The dialog gets null when there is nothing to tell, otherwise the text of the fault. The role
  // before the change is not sent; the expected revision stands for the state that the change
  // starts from.
  const change = async (memberUserId: string, _before: Role | null, role: Role | null) => {
    const command = { kind: 'replace_member', workflowId, expectedRevision, memberUserId, role } as const;
    const outcome = await intent.carryOut(command, (id) =>
      settle(desktop.product['workflows.execute']({ command }, id)),
    );
    // The answer is the new workflow with its new revision. Putting it under the key that useFlow
    // reads lets the next change start from that revision without another load. After a fault the
    // workflow is loaded afresh before the text is returned.
    if (outcome.ok) readings.put('workflows.load', { workflowId }, outcome.value);
    else await readings.reload('workflows.load', { workflowId });
    return outcome.ok || outcome.fault === 'saved' ? null : boardFaultText(t, outcome.fault);
  };
  return (
    <MembersDialog
      title={t('workflows.members')}
      members={workflow.members}
      mayManage={workflow.allowedActions.includes('manage_members')}
      fault={null}
      onChange={change}
      onClose={onClose}
    />
  );
}
