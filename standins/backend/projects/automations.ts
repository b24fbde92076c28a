/*
 * Lists the template automations of a project, sets who runs them and shapes them for the desktop.
 * In the each_member mode an automation has further rows, its copies, which point back through
 * copy_of and belong to one working member each. settleCopies brings these in line with the
 * membership, so it has to run after a change of runner or of members. Requests pass through the
 * find functions, which refuse what the caller may not touch, and automationReply folds the copies
 * into the reply for their original.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { approvalAfterChange, checkOf, checkOutline, effectiveAt, nextRunAt } from '../automations/state.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { contentOf } from '../library/branches.ts';
import { type Context, command, procedure, uuid } from '../procedures/procedure.ts';
import type { RowOf } from '../store/collections.ts';
import type { RowStore } from '../store/rows.ts';
import { isVisible } from '../tables/sight.ts';
import { WORKING_ROLES, membersOf, nameOf } from './people.ts';
import { assertMay, findProject, roleRefusal } from './rights.ts';

export type Automation = RowOf<'template_automations'>;

export const copiesOf = (store: RowStore, id: string) => store.list('template_automations', { copy_of: id });

/** Null once the template has left the Library. */
function snapshotOf(store: RowStore, { template_branch_id: id, template_kind: kind }: Automation) {
  // A branch that is not found gives undefined, not null, so a missing template and a deleted one
  // both end in null.
  const branch = store.find('library_branches', id);
  return branch?.deleted_at === null ? { branch, content: contentOf(store, id, kind) } : null;
}

/** What an automation does, in the names that the desktop has for it. */
export const definitionOf = ({ store }: Context, automation: Automation) => ({
  id: automation.id,
  templateBranchId: automation.template_branch_id,
  templateKind: automation.template_kind,
  templateSnapshot: snapshotOf(store, automation),
  title: automation.title,
  ownerId: automation.owner_id,
  reviewerId: automation.reviewer_id,
  revision: automation.revision,
  active: automation.active,
  schedule: automation.schedule,
  timeZone: automation.time_zone,
  anchorDate: automation.anchor_date,
  effectiveAt: effectiveAt(automation),
  nextRunAt: nextRunAt(store, automation),
  dueAfterDays: automation.due_after_days,
  dueDayKind: automation.due_day_kind,
  ...(automation.project_id !== null && { projectId: automation.project_id }),
  ...(checkOf(store, automation) && { check: checkOutline(store, automation) }),
});

/** An automation as the members of its project see it. */
function automationReply(context: Context, automation: Automation, editable: boolean) {
  const { store, caller } = context;
  // Without copies the automation itself is listed as the single runner, so the list of runners is
  // never empty.
  const copies = automation.run_mode === 'each_member' ? copiesOf(store, automation.id) : [];
  // Only a copy counts here: the owner of a one_person automation gets null as ownCopy.
  const own = copies.find(({ owner_id: owner }) => owner === caller.id);
  return {
    ...definitionOf(context, automation),
    ownerName: nameOf(context, automation.owner_id),
    editable,
    runMode: automation.run_mode,
    ownCopy: own ? { id: own.id, revision: own.revision, paused: !own.active } : null,
    runnerApprovals: {
      runners: (copies.length > 0 ? copies : [automation]).map(
        ({ owner_id: userId, runner_state: state }) => ({
          userId,
          name: nameOf(context, userId),
          state,
          automatic: false,
        }),
      ),
    },
  };
}

/** Gives everybody who works in the project a copy of what each of them runs, and takes back the others. */
export function settleCopies(
  { store, caller }: { readonly store: RowStore; readonly caller: { readonly id: string } },
  projectId: string,
): void {
  const runners = membersOf({ store }, projectId)
    .filter(({ role }) => WORKING_ROLES.has(role))
    .map(({ user_id: id }) => id);
  for (const automation of store.list('template_automations', { project_id: projectId })) {
    // A copy carries the project_id of its original, so the list returns both, and only originals
    // have copies to settle.
    if (automation.copy_of !== null) continue;
    // For one_person the set is empty, so copies left over from each_member are all removed below.
    const wanted = new Set(automation.run_mode === 'each_member' ? runners : []);
    for (const { id, owner_id: owner } of copiesOf(store, automation.id)) {
      // False means that the owner is not wanted or that a copy of theirs was already met, so
      // leavers and duplicates both go. With runners A and B and copies of B and C, B's copy
      // stays, C's is removed, and A remains in the set to get a new one.
      if (!wanted.delete(owner)) store.remove('template_automations', id);
    }
    for (const owner of wanted) {
      // The overrides have to follow the spread, or the copy would be saved under the id of its
      // original. The approval is worked out anew for each owner, because it depends on who makes
      // the change and who will run it.
      store.save('template_automations', {
        ...automation,
        id: randomUUID(),
        revision: 0,
        copy_of: automation.id,
        run_mode: 'one_person',
        owner_id: owner,
        effective_at: timestamp(store.now),
        ...approvalAfterChange(caller.id, owner),
      });
    }
  }
}

/** An automation that the member may change in this way, at the revision that they last saw. */
export function findAutomation(
  context: Context,
  id: string,
  expected: number | null,
  action: 'automations' | 'automation_runner',
): Automation & { readonly project_id: string } {
  const automation = context.store.find('template_automations', id);
  // A missing automation, one without a project and a copy get the same refusal. Copies are
  // changed through their original.
  if (!automation?.project_id || automation.copy_of !== null) {
    throw refuse.notAllowed('automation_access_denied');
  }
  assertMay(context, findProject(context, automation.project_id), action);
  // The right is checked first, so a caller without it gets that refusal and not the one for a
  // stale revision.
  if (automation.revision !== expected) throw refuse.stale();
  // Naming project_id again carries the check above into the type, since the spread alone would
  // leave it nullable.
  return { ...automation, project_id: automation.project_id };
}

/** An automation that the member's own computer runs. */
export function findOwnAutomation({ store, sight, caller }: Context, id: string): Automation {
  // A row out of sight is treated like a missing one: undefined fails the owner test below. Unlike
  // findAutomation, this accepts copies.
  const automation = isVisible(store.database, sight, 'template_automations', id)
    ? store.find('template_automations', id)
    : undefined;
  if (automation?.owner_id !== caller.id) throw refuse.notAllowed('automation_access_denied');
  return automation;
}

export const PROJECT_AUTOMATION_PROCEDURES = {
  list_project_template_automations_v4: procedure({ target_project_id: uuid }, (context, input) => {
    const project = findProject(context, input.target_project_id);
    const editable = roleRefusal(context, project, 'automations') === null;
    return context.store
      .list('template_automations', { project_id: project.id })
      .filter(({ copy_of: original }) => original === null)
      .map((automation) => automationReply(context, automation, editable));
  }),

  set_template_automation_runner: command(
    'command_key',
    {
      target_automation_id: uuid,
      expected_revision: z.int().min(1),
      mode: z.enum(['one_person', 'each_member']),
      runner_id: uuid.nullable(),
      command_key: uuid,
    },
    (context, input) => {
      const { store, caller } = context;
      const { target_automation_id: id, expected_revision: expected } = input;
      const { project_id: projectId } = findAutomation(context, id, expected, 'automation_runner');
      const { runner_id: runner, mode } = input;
      // A runner goes with one_person and null with each_member. one_person with null compares
      // true with false and is refused; each_member with null compares false with false and
      // passes.
      if ((mode === 'one_person') !== (runner !== null)) throw refuse.argument('invalid_automation_runner');
      const role = runner && store.find('project_members', `${projectId}:${runner}`)?.role;
      if (runner !== null && !(role && WORKING_ROLES.has(role))) {
        throw refuse.argument('automation_runner_requires_project_member');
      }
      // For each_member the runner is null, so the save names neither an owner nor an approval.
      const changed = store.save('template_automations', {
        id,
        run_mode: mode,
        effective_at: timestamp(store.now),
        ...(runner !== null && { owner_id: runner, ...approvalAfterChange(caller.id, runner) }),
      });
      // Has to come before the reply, which reads the copies from the store.
      settleCopies(context, projectId);
      return automationReply(context, changed, true);
    },
  ),
};
