/*
 * Lists and saves automations, and attaches to each returned row what is known about its check. A
 * save either changes who runs the automation or writes its settings, followed by the check if one
 * was sent. Both kinds send their writes through one wrapper, which turns errors into tool errors
 * and starts a refresh when something may have been saved. After a success, the check lookup and
 * the refresh share one time limit, so neither can undo the result.
 */
import { CloudSupabaseError } from '../../cloud/errors.ts';
import { withAutomationCheck } from '../../contracts/automations/check.ts';
import { ignoringFailure } from '../../contracts/values/listeners.ts';
import { invalidField, ProductMcpApplicationError, refusal } from '../../product-tools/errors.ts';
import {
  mayListAutomation,
  mayManageOrRunCopy,
  templateRevision,
  type Automation,
  type AutomationCreateInput,
  type AutomationSaveResult,
  type AutomationsPort,
  type AutomationUpdateInput,
  type CallScope,
} from '../../product-tools/ports.ts';
import { canonicalJson } from '../../support/canonical-json.ts';
import { afterWrite, untilLimit } from './after-write.ts';
import type { ProductWorkContext } from './context.ts';
import { applicationError, possiblyCommitted, read } from './failures.ts';

/**
 * Keyed by the exact message of a `CloudSupabaseError`. Each value holds the input field to blame
 * and the sentence that explains the refusal.
 */
const SAVE_REFUSALS = new Map([
  [
    'automation_check_unsupported',
    [
      'check.mode',
      "An after-meeting automation's check uses mode batch: one meeting starts at most one run.",
    ] as const,
  ],
  [
    'automation_workflow_template_unsupported',
    [
      'template_branch_id',
      'Automations start task templates. To start a workflow on a schedule, automate an agent task that launches it with workflow_runs.launch.',
    ] as const,
  ],
]);

export function automationsPort(context: ProductWorkContext): AutomationsPort {
  const { cloud, host, scope } = context;
  return {
    async list(branchId, signal, call) {
      const { filter } = await host.chatProject(call, signal);
      const mayList = (row: Automation) => mayListAutomation(row, scope.accountId);
      // The project list may hold rows that this member may not list, and those are left out. The
      // list without a project is not filtered: there, one such row fails the whole call below.
      const rows = filter
        ? (await read(cloud.listProjectAutomations(filter, branchId, signal))).filter(mayList)
        : await read(cloud.listAutomations(scope.organizationId, branchId ?? null, signal));
      if (!rows.every(mayList)) throw new ProductMcpApplicationError('permission_denied');
      return rows.map(await checkAttacher(context, filter, signal));
    },
    async save(input, signal, call) {
      // `target` is the project that is written to; `filter` only decides which shared checks are
      // read back afterwards.
      const { target, filter } = await host.chatProject(call, signal);
      const saved =
        'who_runs' in input && input.who_runs
          ? await changeRunner(context, input, input.who_runs, target, signal)
          : await saveSettings(context, input, target, signal, call);
      // Starts once the write has been answered. Both follow-ups run side by side under this one
      // limit, so together they take five seconds at most, not five each.
      const limit = afterWrite(signal);
      const [attachCheck] = await Promise.all([
        checkAttacher(context, filter, limit),
        untilLimit(reportSave(host), limit),
      ]);
      // Only the row is replaced; revision and audit event stay those of the save.
      return { ...saved, value: attachCheck(saved.value) };
    },
    script: (automationId, signal) => read(cloud.loadAutomationCheckScript(automationId, signal)),
    runs: (automationId, limit, signal) =>
      read(cloud.automationRuns(scope.organizationId, automationId, limit, signal)),
  };
}

/** Never fails: where the list that would hold a check could not be read, the row says `checkUnknown`. */
async function checkAttacher(
  { cloud, scope }: ProductWorkContext,
  projectId: string | undefined,
  signal: AbortSignal,
) {
  // Null means that a list was not read, either because it failed or because there is no project.
  // An empty list means that it was read and holds no checks. The difference decides about
  // `checkUnknown` below.
  const [own, shared] = await Promise.all([
    cloud.listAutomationChecks(scope.organizationId, signal).catch(() => null),
    projectId ? cloud.listProjectAutomationChecks(projectId, signal).catch(() => null) : null,
  ]);
  // Own states come last and win when both lists name the same automation.
  const states = new Map([...(shared ?? []), ...(own ?? [])].map((state) => [state.automationId, state]));
  return (row: Automation): Automation => {
    const automation = withAutomationCheck(row, states.get(row.id));
    const runsAlone = row.ownerId === scope.accountId && row.runMode !== 'each_member';
    // A row without a check is believed only if a list that would show the check was read: the own
    // list for automations that this member owns and that do not run for each member, the shared
    // one for those they may manage or run a copy of. If the own list failed and the shared one
    // does not cover the row, it gets `checkUnknown`.
    const isConfirmed = automation.check ?? ((own && runsAlone) || (shared && mayManageOrRunCopy(row)));
    return isConfirmed ? automation : { ...automation, checkUnknown: true };
  };
}

/** Notifies the scheduler and the local copy of whatever may have been saved. */
function reportSave(host: ProductWorkContext['host']): Promise<unknown> {
  // Only the refresh is returned, so that is what callers wait for, not the scheduler.
  ignoringFailure(() => host.automationsChanged());
  return host.refreshTasks();
}

/** Sends the writes of one save. Its caller reports the success. */
function writeAutomation(
  { host }: ProductWorkContext,
  send: () => Promise<AutomationSaveResult>,
): Promise<AutomationSaveResult> {
  return send().catch((error: unknown) => {
    const failure = saveFailure(error);
    // Asks both the converted failure and the raw error. When the settings were saved but the
    // check failed, the failure itself says `committed`, and the local copy still has to catch up.
    if (
      failure.commitState === 'committed' ||
      failure.commitState === 'unknown' ||
      possiblyCommitted(error)
    ) {
      // Not awaited, so the failure reaches the caller at once.
      void reportSave(host);
    }
    throw failure;
  });
}

function saveFailure(error: unknown): ProductMcpApplicationError {
  const known = error instanceof CloudSupabaseError && SAVE_REFUSALS.get(error.message);
  return known ? invalidField(known[0], known[1]) : applicationError(error);
}

function saveSettings(
  context: ProductWorkContext,
  input: AutomationCreateInput | AutomationUpdateInput,
  projectId: string | undefined,
  signal: AbortSignal,
  call: CallScope,
): Promise<AutomationSaveResult> {
  const { cloud, scope } = context;
  const key = input.idempotency_key;
  // Only an update has `automation_id`. A create therefore never carries a check, and sends null
  // for the id and the expected revision.
  const update = 'automation_id' in input ? input : undefined;
  // Runs before any write: an untested script throws here, with nothing saved and no refresh
  // needed.
  const check = update?.check && testedCheck(context, update.check, call);
  const settings = {
    projectId,
    templateBranchId: input.template_branch_id,
    expectedTemplateRevision: input.expected_template_revision ?? 1,
    automationId: update?.automation_id ?? null,
    expectedRevision: update?.expected_revision ?? null,
    schedule: input.schedule,
    active: input.active,
    timeZone: input.time_zone ?? Intl.DateTimeFormat().resolvedOptions().timeZone,
    dueAfterDays: input.due_after_days,
    dueDayKind: input.due_day_kind,
  };
  return writeAutomation(context, async () => {
    const saved = await cloud.saveAutomation(scope.organizationId, settings, key, signal);
    // The backend has answered, but about another template branch. What was saved is unclear, so
    // the state is `unknown`, which also makes the wrapper refresh.
    if (saved.value.templateBranchId !== input.template_branch_id.toLowerCase()) {
      throw new ProductMcpApplicationError('permission_denied', { commitState: 'unknown' });
    }
    if (check === undefined) return saved;
    // The check is saved on top of the revision that the first write has just produced. If the
    // update expected 4 and was saved as 5, the check expects 5; sending the caller's 4 would be
    // out of date.
    const change = { automationId: saved.value.id, expectedRevision: saved.revision, check };
    const checked = await cloud
      .saveAutomationCheck(scope.organizationId, change, key, signal)
      .catch((error: unknown) => {
        throw checkFailure(error, saved.revision);
      });
    // Row and revision come from the later write, the audit event from the settings.
    return { ...checked, auditEventId: saved.auditEventId };
  });
}

function testedCheck(
  { host }: ProductWorkContext,
  check: NonNullable<AutomationUpdateInput['check']>,
  call: CallScope,
) {
  const { script, mode, on_failure: onFailure, start_from: startFrom, lookback_days: lookbackDays } = check;
  // Trimmed for the lookup only; the script is saved as it was sent. The tools come from the test
  // in this chat, not from the input.
  const tools = host.testedCheckTools(call.sessionId, script.trim());
  if (!tools) {
    const message =
      'Test this exact script with execute_code and check_test in this chat first, then save it unchanged.';
    throw invalidField('check.script', message);
  }
  return {
    script,
    tools,
    mode,
    onFailure,
    ...(startFrom && { startFrom }),
    ...(lookbackDays && { lookbackDays }),
  };
}

/** The settings are saved by now, so the agent must not be told that nothing was saved. */
function checkFailure(error: unknown, revision: number): ProductMcpApplicationError {
  // Keeps the code, details and issues of the real cause and puts the partial result in front. If
  // revision 5 was saved and the check refused, the first issue says that the other settings are
  // saved as revision 5 and the check was not saved.
  const { code, details, issues = [] } = saveFailure(error);
  const outcome = possiblyCommitted(error) ? 'is unconfirmed' : 'was not saved';
  const message = `The other settings are saved as revision ${revision}; the check ${outcome}.`;
  return new ProductMcpApplicationError(code, {
    cause: error,
    details,
    commitState: 'committed',
    issues: [{ field: 'check', message }, ...issues],
  });
}

async function changeRunner(
  context: ProductWorkContext,
  input: AutomationUpdateInput,
  whoRuns: NonNullable<AutomationUpdateInput['who_runs']>,
  projectId: string | undefined,
  signal: AbortSignal,
): Promise<AutomationSaveResult> {
  const { cloud, scope } = context;
  if (projectId === undefined) {
    throw invalidField(
      'who_runs',
      "Automations in the Private project always run on the user's own computer. Who runs it is chosen only in a shared project.",
    );
  }
  // Lowered because the listed ids are compared exactly.
  const automationId = input.automation_id.toLowerCase();
  const listed = await read(cloud.listProjectAutomations(projectId, undefined, signal));
  const current = listed.find(({ id }) => id === automationId);
  if (!current) {
    throw invalidField(
      'automation_id',
      'This automation is not in this project. Copy automation_id from automations.search, with the same project_id.',
    );
  }
  if (!current.editable) throw refusal('permission_denied', 'project_manager_required');
  // The runner write below sends none of the other settings. Without this comparison, a changed
  // schedule in the same input would be lost while the save reported success.
  if (!sameAutomationSettings(current, input)) {
    throw invalidField(
      'who_runs',
      'Change who runs it on its own: send every other setting exactly as automations.search lists it, and make other changes in a separate update.',
    );
  }
  // Null for every mode except `one_person`, which also skips the member lookup.
  const runnerId = whoRuns.mode === 'one_person' ? whoRuns.user_id.toLowerCase() : null;
  if (runnerId !== null) {
    const { members } = await read(cloud.projectWorkOwners(scope.organizationId, projectId, signal));
    if (!members.some(({ userId }) => userId === runnerId)) {
      throw invalidField(
        'who_runs.user_id',
        'Choose a Manager, Editor or Collaborator of this project: copy their user_id from projects.members.',
      );
    }
  }
  const { expected_revision: expectedRevision, idempotency_key: idempotencyKey } = input;
  const runner = {
    projectId,
    automationId,
    expectedRevision,
    runMode: whoRuns.mode,
    runnerId,
    idempotencyKey,
  };
  return writeAutomation(context, async () => {
    const value = await cloud.setAutomationRunner(runner, signal);
    const { id, revision } = value;
    // The audit id is put together here from the reply: id `a1` at revision 7 gives
    // `automation-revision:a1:7`.
    return { value, revision, auditEventId: `automation-revision:${id}:${revision}`, replayed: false };
  });
}

/**
 * Any check in the input counts as a difference, so it cannot travel with a change of runner. No
 * defaults are filled in, unlike in `saveSettings`: a `time_zone` left out does not match a stored
 * one.
 */
function sameAutomationSettings(current: Automation, input: AutomationUpdateInput): boolean {
  return (
    input.check === undefined &&
    current.templateBranchId === input.template_branch_id.toLowerCase() &&
    templateRevision(current) === input.expected_template_revision &&
    canonicalJson(current.schedule).json === canonicalJson(input.schedule).json &&
    current.active === input.active &&
    current.timeZone === input.time_zone &&
    current.dueAfterDays === input.due_after_days &&
    current.dueDayKind === input.due_day_kind
  );
}
