/*
 * Serves the calls that list, save, delete and approve template automations, merged with the
 * procedures for occurrences and checks. Input is validated by the zod shapes, then save or remove
 * changes the row together with the copies that members hold of it, and definitionOf turns the
 * result into the reply. Approval rests on a fingerprint: a reader receives it with the page,
 * sends it back with the decision, and is refused if what would run has changed since. Revisions
 * guard edits in the same manner, both for the automation and for the template it uses.
 */
import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import { parseTaskRecurrenceSchedule } from '../../../main/contracts/automations/recurrence.ts';
import { isKnownTimeZone } from '../../../main/contracts/values/times.ts';
import { localParts } from '../../../main/contracts/values/wall-time.ts';
import { sha256 } from '../../../main/support/digest.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { contentOf, findBranch } from '../library/branches.ts';
import { type Context, assertMember, command, procedure, uuid } from '../procedures/procedure.ts';
import { revision } from '../procedures/task-definition.ts';
import {
  type Automation,
  copiesOf,
  definitionOf,
  findAutomation,
  findOwnAutomation,
} from '../projects/automations.ts';
import { membersOf, nameOf, WORKING_ROLES } from '../projects/people.ts';
import { assertMay, findProject, writableProject } from '../projects/rights.ts';
import { read } from '../store/rows.ts';
import { seen } from '../tables/sight.ts';
import { AUTOMATION_CHECK_PROCEDURES } from './checks.ts';
import { OCCURRENCE_PROCEDURES } from './occurrences.ts';
import { approvalAfterChange, checkOf } from './state.ts';

/** What somebody approves who runs the automation: the template as it is now, and its check. */
function fingerprintOf({ store }: Context, automation: Automation): string {
  // A missing template or check becomes null in the JSON, so adding or removing a check changes
  // the digest just as editing one does. For a member's copy, checkOf reads the check of the
  // original, so one edit there outdates the fingerprints of the copies too.
  const template = store.find('library_branches', automation.template_branch_id);
  return sha256(JSON.stringify([template?.id, template?.content_hash, checkOf(store, automation)]));
}

/**
 * The fingerprint is worked out on each read and not stored, so it describes the template and
 * check of this moment, while the other fields come from the row.
 */
const decisionOf = (context: Context, automation: Automation) => ({
  state: automation.runner_state,
  fingerprint: fingerprintOf(context, automation),
  runsFrom: automation.runs_from,
  decidedAt: automation.decided_at,
  automatic: false,
});

/**
 * The parser throws on a bad schedule. Its message becomes a validation issue here, so the caller
 * gets an ordinary input error in place of a failed call.
 */
const schedule = z.unknown().transform((value, context) => {
  try {
    return { ...parseTaskRecurrenceSchedule(value) };
  } catch (error) {
    context.addIssue(error instanceof Error ? error.message : '');
    return z.NEVER;
  }
});

/**
 * A null target_automation_id asks for a new automation, which has no revision to expect yet. The
 * template's revision is required in either case. A null deadline_days sets no deadline of the
 * automation's own, whereas 0 is a real value.
 */
const definition = {
  target_organization_id: uuid,
  template_branch_id: uuid,
  target_automation_id: uuid.nullable(),
  expected_template_revision: revision,
  expected_revision: revision.nullable(),
  definition: schedule,
  enabled: z.boolean(),
  zone: z.string().refine(isKnownTimeZone),
  deadline_days: z.int().min(0).max(3_650).nullable(),
  deadline_kind: z.enum(['calendar', 'business']),
  command_key: uuid,
};
type Definition = z.output<z.ZodObject<typeof definition>>;

/**
 * Updates the automation when an id is given and creates one otherwise. The projectId counts only
 * on creation: an update leaves the automation in the project it has.
 */
function save(context: Context, input: Definition, projectId?: string): Automation {
  const { store, caller, clock } = context;
  const { target_organization_id: organizationId, target_automation_id: knownId } = input;
  assertMember(context, organizationId);
  const known = knownId && findAutomation(context, knownId, input.expected_revision, 'automations');
  const branch = findBranch(context, input.template_branch_id);
  // The caller chose the template as they saw it. If somebody has edited it since, they must look
  // again before it is put on a schedule.
  if (branch.revision !== input.expected_template_revision) throw refuse.stale();
  if (branch.component_type === 'skill') throw refuse.argument('automation_template_required');
  // These fields are written alike on creation, on update and to the copies. The title comes from
  // the template's content and not from the input, so it is brought up to date with each save.
  const changes = {
    template_branch_id: branch.id,
    template_kind: branch.component_type,
    title: contentOf(store, branch.id, branch.component_type).title,
    active: input.enabled,
    schedule: input.definition,
    time_zone: input.zone,
    due_after_days: input.deadline_days,
    due_day_kind: input.deadline_kind,
  };
  if (known) {
    // Each row is compared with its own former values, because a copy has its own owner and its
    // own state. When the template is replaced, the caller's own row becomes approved and a row of
    // somebody else goes back to waiting.
    const change = (row: Automation) => {
      // The schedule was parsed anew from the input, so it has to be compared by content; by
      // identity it would differ on each save. Only a real change of timing moves effective_at to
      // now. nextRunAt counts from that moment, so switching an automation back on does not bring
      // up the runs of the time it was off.
      const isSameTiming = row.active === input.enabled && isDeepStrictEqual(row.schedule, input.definition);
      return store.save('template_automations', {
        ...changes,
        id: row.id,
        ...(!isSameTiming && { effective_at: timestamp(clock.now()) }),
        ...(row.template_branch_id !== branch.id && approvalAfterChange(caller.id, row.owner_id)),
      });
    };
    // The copies follow the original, whose saved row is returned for the reply.
    copiesOf(store, known.id).forEach(change);
    return change(known);
  }
  // Only a new automation needs this check of the project; for an existing one, findAutomation was
  // given the same 'automations' right above.
  const project = findProject(context, writableProject(context, organizationId, projectId));
  assertMay(context, project, 'automations');
  // The anchor date is the current day in the automation's own zone: at 23:30 UTC, a zone nine
  // hours ahead is already on the next day. It is written here and left out of updates, so later
  // edits keep the day that the recurrence counts from.
  return store.save('template_automations', {
    ...changes,
    id: randomUUID(),
    organization_id: organizationId,
    project_id: project.id,
    owner_id: caller.id,
    anchor_date: localParts(clock.now(), input.zone).day,
  });
}

/**
 * Returns the row as it was read before removal, since the reply still has to describe it.
 */
function remove(context: Context, input: Definition): Automation {
  const { store } = context;
  const { target_automation_id: id, expected_revision: expected } = input;
  const automation = findAutomation(context, id ?? '', expected, 'automations');
  // The list of copies is complete before the first row is removed, so removing the original
  // cannot hide them.
  for (const copy of [automation, ...copiesOf(store, automation.id)]) {
    store.remove('template_automations', copy.id);
  }
  return automation;
}

const memberDefinition = { ...definition, mutation: z.enum(['save', 'delete']) };
const inProject = { target_project_id: uuid };

/**
 * Wraps the result in the envelope that agents receive. Agents may schedule task templates only,
 * so an automation of a workflow template ends in a refusal.
 */
function saveForAgent(context: Context, input: Definition, projectId?: string) {
  const automation = save(context, input, projectId);
  if (automation.template_kind !== 'task_template')
    throw refuse.argument('automation_workflow_template_unsupported');
  const value = definitionOf(context, automation);
  return { value, revision: automation.revision, auditEventId: randomUUID(), replayed: false };
}
/**
 * Keeps the first reply as it was, auditEventId included, and only marks it as a repeat.
 */
const again = (reply: ReturnType<typeof saveForAgent>) => ({ ...reply, replayed: true });

/** What the member's own computer runs. */
const PAGE = `
SELECT payload FROM records WHERE collection = 'template_automations' AND organization_id = :organizationId
  AND ${seen('template_automations', 'records')}
  AND payload ->> '$.owner_id' = :member AND payload ->> '$.run_mode' = 'one_person'
  AND (:branchId IS NULL OR payload ->> '$.template_branch_id' = :branchId) AND id > :after
ORDER BY id LIMIT :limit`;

/**
 * The cursor is the id of the last automation on the page before. Null becomes an empty string in
 * the query, which sorts before every id and so starts at the beginning.
 */
const page = {
  target_organization_id: uuid,
  after_automation_id: uuid.nullable(),
  page_limit: z.int().min(1).max(200),
};

/**
 * The saving commands share one path and differ at the edges: the plain member command can also
 * delete, the project variants name where a new automation goes, and the agent variants answer in
 * their own envelope.
 */
export const AUTOMATION_PROCEDURES = {
  ...OCCURRENCE_PROCEDURES,
  ...AUTOMATION_CHECK_PROCEDURES,

  list_template_automations_v3_page: procedure(
    { ...page, template_branch_id: uuid.nullable() },
    (context, input) =>
      context.store.database
        .all<{ payload: string }>(PAGE, {
          ...context.sight,
          organizationId: input.target_organization_id,
          branchId: input.template_branch_id,
          after: input.after_automation_id ?? '',
          limit: input.page_limit,
        })
        .map(({ payload }) => {
          const automation = read<'template_automations'>(payload);
          const { set_up_by: userId } = automation;
          // If nobody is recorded as having set it up, the null is passed on and no name is looked
          // up.
          const setUpBy = userId && { userId, name: nameOf(context, userId) };
          const approval = { ...decisionOf(context, automation), setUpBy };
          return { ...definitionOf(context, automation), approval };
        }),
  ),

  save_template_automation: command('command_key', memberDefinition, (context, { mutation, ...input }) =>
    definitionOf(context, mutation === 'delete' ? remove(context, input) : save(context, input)),
  ),
  save_template_automation_in_project: command(
    'command_key',
    { ...memberDefinition, ...inProject, mutation: z.literal('save') },
    (context, { mutation: _save, target_project_id: projectId, ...input }) =>
      definitionOf(context, save(context, input, projectId)),
  ),
  save_agent_automation: command(
    'command_key',
    definition,
    (context, input) => saveForAgent(context, input),
    again,
  ),
  save_agent_automation_in_project: command(
    'command_key',
    { ...definition, ...inProject },
    (context, { target_project_id: projectId, ...input }) => saveForAgent(context, input, projectId),
    again,
  ),

  decide_template_automation: command(
    'command_key',
    {
      target_automation_id: uuid,
      expected_fingerprint: z.string(),
      decision: z.enum(['approved', 'declined']),
      run_missed: z.boolean(),
      command_key: uuid,
    },
    (context, input) => {
      const { store, clock } = context;
      const automation = findOwnAutomation(context, input.target_automation_id);
      // The decision holds only for what the member was shown. If the template or the check was
      // edited after the page was read, the digests differ and nothing is saved.
      if (fingerprintOf(context, automation) !== input.expected_fingerprint) {
        throw refuse.conflict('automation_changed');
      }
      const now = timestamp(clock.now());
      // With run_missed, runs_from is cleared so that earlier occasions still count; without it,
      // the moment of the decision becomes the start. Only this row changes, not the copies that
      // others hold.
      const decided = store.save('template_automations', {
        id: automation.id,
        runner_state: input.decision,
        decided_at: now,
        runs_from: input.run_missed ? null : now,
      });
      return { automationId: decided.id, ...decisionOf(context, decided) };
    },
  ),

  automation_runner_approval_mode: procedure(
    {
      target_organization_id: uuid,
      runner_ids: z.array(uuid).nullable(),
      target_project_id: uuid.nullable(),
    },
    (context, { runner_ids: chosen, target_project_id: projectId }) => {
      // Null means everybody in the project with a working role. An empty list is kept as it is
      // and gives 'immediate', as nobody else would have to agree.
      const runners =
        chosen ??
        membersOf(context, findProject(context, projectId ?? '').id)
          .filter(({ role }) => WORKING_ROLES.has(role))
          .map(({ user_id: id }) => id);
      // One runner besides the caller is enough for 'review'. This matches approvalAfterChange,
      // which approves a person's own change at once.
      return runners.some((id) => id !== context.caller.id) ? 'review' : 'immediate';
    },
  ),
};
