/*
 * Calls the backend's procedures for template automations: it lists, saves and deletes them, sends
 * a runner's decision, previews and records checks, and admits runs. Camel-case input becomes the
 * procedure's own argument names, goes out through the transport, and the reply is parsed, so a
 * malformed reply fails here and not deep in the caller; admitTemplateAutomationInstance alone
 * hands its reply back unparsed. Both lists walk their pages through one shared loop. No state is
 * kept between calls, so revisions, fingerprints and command keys must come from the caller.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import {
  AutomationApprovalSchema,
  AutomationDecisionResultSchema,
  type AutomationDecisionResult,
} from '../../contracts/automations/approval.ts';
import {
  AutomationCheckPreviewSchema,
  AutomationCheckRunSummarySchema,
  AutomationCheckStateSchema,
  type AutomationCheckPreview,
  type AutomationCheckRunSummary,
  type AutomationCheckState,
} from '../../contracts/automations/check.ts';
import {
  parseTaskRecurrence,
  parseTaskRecurrenceSchedule,
  type TaskRecurrence,
  type TaskRecurrenceSchedule,
} from '../../contracts/automations/recurrence.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { readableEntries } from '../../support/readable-entries.ts';
import { checkedId } from '../shared/argument-checks.ts';

/**
 * Serves three ends: the size asked for, the largest page accepted, and the mark of a full page
 * that calls for another. They must stay equal, or the loop could stop early or refuse good pages.
 */
const AUTOMATION_PAGE_LIMIT = 200;

/** Reads the rows of every page. Identities that strictly rise make sure that it ends. */
async function readAutomationPages(
  idKey: 'id' | 'automationId',
  readPage: (lastId: string | null) => Promise<unknown>,
): Promise<readonly PlainRecord[]> {
  const rows: PlainRecord[] = [];
  // Null asks for the first page. After that it holds the identity of the last accepted row, so
  // the order is checked across page borders too.
  let lastId: string | null = null;
  for (let full = true; full;) {
    const page = await readPage(lastId);
    if (!Array.isArray(page) || page.length > AUTOMATION_PAGE_LIMIT) throw invalidPage();
    for (const row of page) {
      const id = isPlainRecord(row) ? row[idKey] : null;
      // Strings compare by UTF-16 code unit, so the backend has to sort identities in that same
      // order. A repeat fails as well: after 'b', both 'a' and 'b' are refused and 'c' passes. One
      // bad row rejects the whole list.
      if (typeof id !== 'string' || (lastId !== null && id <= lastId)) throw invalidPage();
      rows.push(row as PlainRecord);
      lastId = id;
    }
    // A short page ends the loop. 250 automations take two requests, of 200 and 50 rows; 400 take
    // three, because the second page is full and only the empty third one shows the end.
    full = page.length === AUTOMATION_PAGE_LIMIT;
  }
  return rows;
}

/**
 * Builds the error but leaves the throw to the caller, so TypeScript sees that nothing runs after
 * a failed check.
 */
function invalidPage(): TypeError {
  return new TypeError('Invalid automation page');
}

/** An automation that this version cannot read: it exists, and that is all that is known of it. */
export interface UnreadableAutomation extends PlainRecord {
  readonly id: string;
}

/** The automations that the member may see, of one template or of all. */
export async function listTaskRecurrences(
  transport: CloudTransport,
  organizationId: string,
  templateBranchId: string | null = null,
  signal?: AbortSignal,
  onUnreadable?: (automation: UnreadableAutomation) => void,
): Promise<readonly TaskRecurrence[]> {
  const page = (lastId: string | null) => ({
    target_organization_id: organizationId,
    template_branch_id: templateBranchId,
    after_automation_id: lastId,
    page_limit: AUTOMATION_PAGE_LIMIT,
  });
  const rows = await readAutomationPages('id', (lastId) =>
    transport.rpc('list_template_automations_v3_page', page(lastId), signal),
  );
  // The cast holds because readAutomationPages has already refused rows that are not records with
  // a string id. Parsing starts only once the last page is in.
  return readableEntries(
    'automations',
    rows as readonly UnreadableAutomation[],
    parseListedRecurrence,
    onUnreadable,
  );
}

/** A list carries the runner's whole approval; the definition keeps the part that counts for running. */
function parseListedRecurrence(row: PlainRecord): TaskRecurrence {
  // The test is for the field's presence, not its value: a row whose approval is null still goes
  // through the approval schema.
  if (!Object.hasOwn(row, 'approval')) return parseTaskRecurrence(row);
  const { state, fingerprint, runsFrom, automatic, setUpBy } = AutomationApprovalSchema.parse(
    row['approval'],
  );
  // Whoever set the automation up is cut down to a name: { name: 'Ada' } becomes 'Ada', and no
  // person becomes null.
  const approval = { state, fingerprint, runsFrom, automatic, setUpByName: setUpBy?.name ?? null };
  // The short approval must come after the spread, or the row's whole approval would replace it.
  return parseTaskRecurrence({ ...row, approval });
}

/** The member's own automations that have a check. */
export async function listAutomationChecks(
  transport: CloudTransport,
  organizationId: string,
  signal?: AbortSignal,
): Promise<readonly AutomationCheckState[]> {
  const page = (lastId: string | null) => ({
    target_organization_id: organizationId,
    after_automation_id: lastId,
    page_limit: AUTOMATION_PAGE_LIMIT,
  });
  // These rows carry their identity as automationId, so that key serves both for the order check
  // and for the next cursor.
  const rows = await readAutomationPages('automationId', (lastId) =>
    transport.rpc('list_template_automation_checks_v2_page', page(lastId), signal),
  );
  return readableEntries('automation-checks', rows, (row) => AutomationCheckStateSchema.parse(row));
}

export interface AutomationSettings {
  readonly templateBranchId: string;
  /** Null, like the revision, for a new automation. */
  readonly automationId: string | null;
  /**
   * Counts the automation's own changes, apart from the template's revision below. Both are sent,
   * so a caller must keep the two numbers apart.
   */
  readonly expectedRevision: number | null;
  readonly expectedTemplateRevision: number;
  readonly active: boolean;
  readonly timeZone: string;
  readonly dueAfterDays: number | null;
  readonly dueDayKind: 'calendar' | 'business';
  /** Where a new automation goes. */
  readonly projectId?: string | undefined;
}

/**
 * The schedule is an argument of its own, so that a caller can pass the parsed form instead of the
 * one in its input. Identities and the project are left out and must be added by the caller.
 */
export const automationSettings = (input: AutomationSettings, schedule: object, commandKey: string) => ({
  expected_template_revision: input.expectedTemplateRevision,
  expected_revision: input.expectedRevision,
  definition: schedule,
  enabled: input.active,
  zone: input.timeZone,
  deadline_days: input.dueAfterDays,
  deadline_kind: input.dueDayKind,
  command_key: commandKey,
});

export interface TaskRecurrenceSave extends AutomationSettings {
  readonly action: 'save' | 'delete';
  readonly schedule: TaskRecurrenceSchedule;
}

export async function saveTaskRecurrence(
  transport: CloudTransport,
  organizationId: string,
  input: TaskRecurrenceSave,
  commandKey: string,
): Promise<TaskRecurrence> {
  // The schedule is parsed before the request, so one that fails to parse is not sent. Both
  // procedures below start from this same object.
  const definition = {
    target_organization_id: organizationId,
    template_branch_id: input.templateBranchId,
    target_automation_id: input.automationId,
    mutation: input.action,
    ...automationSettings(input, parseTaskRecurrenceSchedule(input.schedule), commandKey),
  };
  // A project counts only for a new automation. With a null automationId and a project, the
  // in-project procedure is called; with an existing automationId the project is dropped without
  // an error, so this call does not move the automation.
  const projectId = input.automationId === null ? input.projectId : undefined;
  if (projectId === undefined) {
    // A delete goes the same way, so its reply too must parse as a recurrence.
    return parseTaskRecurrence(await transport.rpc('save_template_automation', definition));
  }
  const inProject = { ...definition, target_project_id: checkedId(projectId, 'Automation project') };
  return parseTaskRecurrence(await transport.rpc('save_template_automation_in_project', inProject));
}

export interface AutomationDecision {
  readonly automationId: string;
  /** What the runner has reviewed. */
  readonly fingerprint: string;
  readonly decision: 'approved' | 'declined';
  /** Makes up for a time that passed while the automation waited. */
  readonly runMissed: boolean;
  /**
   * Has to stay the same when one decision is sent again, and to differ between decisions.
   */
  readonly idempotencyKey: string;
}

export async function decideAutomation(
  transport: CloudTransport,
  input: AutomationDecision,
  signal?: AbortSignal,
): Promise<AutomationDecisionResult> {
  // The fingerprint travels as the expected one, which ties the decision to the content that the
  // runner saw.
  const decision = {
    target_automation_id: input.automationId,
    expected_fingerprint: input.fingerprint,
    decision: input.decision,
    run_missed: input.runMissed,
    command_key: input.idempotencyKey,
  };
  const reply = await transport.rpc('decide_template_automation', decision, signal);
  return AutomationDecisionResultSchema.parse(reply);
}

/** The chosen members, or all others of a project, who would each run a copy. */
export type AutomationRunners = { readonly runnerIds: readonly string[] } | { readonly projectId: string };

/**
 * Another word, or null, fails to parse and so is not mistaken for one of the two modes.
 */
const ApprovalModeSchema = z.enum(['immediate', 'review']);

/** Whether choosing these runners asks them to approve first. */
export async function automationRunnerApprovalMode(
  transport: CloudTransport,
  organizationId: string,
  runners: AutomationRunners,
  signal?: AbortSignal,
): Promise<z.infer<typeof ApprovalModeSchema>> {
  // The choice that was not made goes out as null: runnerIds ['a'] is sent with a null project,
  // and a projectId with null runners. An empty runnerIds stays an empty list and does not turn
  // into null.
  const input = {
    target_organization_id: organizationId,
    runner_ids: 'runnerIds' in runners ? runners.runnerIds : null,
    target_project_id: 'projectId' in runners ? runners.projectId : null,
  };
  return ApprovalModeSchema.parse(await transport.rpc('automation_runner_approval_mode', input, signal));
}

/** Which of the keys the automation has not seen. It changes nothing. */
export async function previewAutomationCheck(
  transport: CloudTransport,
  organizationId: string,
  automationId: string,
  keys: readonly string[],
  signal?: AbortSignal,
): Promise<AutomationCheckPreview> {
  // The keys are sent as given; duplicates are not removed and an empty list still makes a
  // request.
  const input = {
    target_organization_id: organizationId,
    target_automation_id: automationId,
    item_keys: keys,
  };
  const reply = await transport.rpc('preview_template_automation_check', input, signal);
  return AutomationCheckPreviewSchema.parse(reply);
}

/** One time at which an automation was due. The backend makes one run of it, however often it is told. */
export interface AutomationOccurrence {
  readonly automationId: string;
  readonly definitionRevision: number;
  readonly templateRevision: number;
  readonly nominalAt: string;
  readonly createdAt: string;
}

/**
 * Adds to the due time what the check found and the cursor revision that it expects.
 */
export interface AutomationCheckRun extends AutomationOccurrence {
  readonly expectedCursorRevision: number;
  readonly result: PlainRecord;
}

/**
 * Shared by recordAutomationCheck and admitTemplateAutomationInstance, so that a recorded check
 * and an admitted run name one due time by the same six arguments. A field added here reaches both
 * procedures.
 */
const occurrence = (organizationId: string, input: AutomationOccurrence) => ({
  target_organization_id: organizationId,
  target_automation_id: input.automationId,
  definition_revision: input.definitionRevision,
  template_revision: input.templateRevision,
  nominal_at: input.nominalAt,
  created_at: input.createdAt,
});

export async function recordAutomationCheck(
  transport: CloudTransport,
  organizationId: string,
  input: AutomationCheckRun,
  signal?: AbortSignal,
): Promise<AutomationCheckRunSummary> {
  const run = {
    ...occurrence(organizationId, input),
    expected_cursor_revision: input.expectedCursorRevision,
    result: input.result,
  };
  const reply = await transport.rpc('record_template_automation_check', run, signal);
  return AutomationCheckRunSummarySchema.parse(reply);
}

/** Returns the run's identity, which the caller compares with the one it expects. */
export function admitTemplateAutomationInstance(
  transport: CloudTransport,
  organizationId: string,
  input: AutomationOccurrence,
  signal?: AbortSignal,
): Promise<unknown> {
  // The promise is passed on as it is, typed unknown, so the caller has to test the value before
  // using it as an identity.
  return transport.rpc('admit_template_automation_instance', occurrence(organizationId, input), signal);
}

/** Starts the one run that an event, such as a finished meeting, gives an automation. */
export async function admitTemplateAutomationEvent(
  transport: CloudTransport,
  automationId: string,
  eventKey: string,
  triggerData: unknown,
  signal?: AbortSignal,
): Promise<string> {
  // This procedure takes no organization: the automation and the event key alone name the run.
  const event = { p_automation_id: automationId, p_event_key: eventKey, p_trigger_data: triggerData };
  const instanceId = await transport.rpc('admit_template_automation_event', event, signal);
  // Narrows the unknown reply to a string; without the check, null or an object could pass for an
  // identity.
  if (!isUuid(instanceId)) throw new TypeError('Invalid automation instance');
  return instanceId;
}

/**
 * Names its run by an event key where AutomationCheckRun uses a due time, and carries neither a
 * template revision nor a cursor revision.
 */
export interface AutomationEventCheck {
  readonly automationId: string;
  readonly eventKey: string;
  readonly triggerData: unknown;
  readonly definitionRevision: number;
  readonly result: PlainRecord;
}

export async function recordAutomationEventCheck(
  transport: CloudTransport,
  input: AutomationEventCheck,
  signal?: AbortSignal,
): Promise<AutomationCheckRunSummary> {
  // The key and the trigger data go under the same argument names as in
  // admitTemplateAutomationEvent, so both calls describe an event alike.
  const check = {
    p_automation_id: input.automationId,
    p_event_key: input.eventKey,
    p_trigger_data: input.triggerData,
    p_definition_revision: input.definitionRevision,
    p_result: input.result,
  };
  const reply = await transport.rpc('record_template_automation_event_check', check, signal);
  return AutomationCheckRunSummarySchema.parse(reply);
}
