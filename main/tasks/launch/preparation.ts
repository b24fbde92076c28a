/*
 * Builds the chat session and the first prompt that a task is launched with, and has the schema
 * check both before they are returned. The workspace and the runtime come first, then the
 * catalogue, then the prompt text, which is either given by the caller or composed from the task
 * and its case file. Reads that only enrich the prompt are bounded in time and may fail, while an
 * unusable workspace or the lack of a model ends the preparation with an error. run.stage is moved
 * along on the way, so a failure can be told by the stage it happened in.
 */
import { z } from 'zod';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { cutText } from '../../contracts/values/text.ts';
import {
  taskExecutionPreferences,
  type WorkspaceSelection,
} from '../../contracts/work-items/execution-preferences.ts';
import { taskAgentLaunchPrompt } from '../../contracts/work-items/launch-prompt.ts';
import { resolveTaskLaunchSkillSelections } from '../../contracts/work-items/skill-pins.ts';
import type { ChatCatalog } from '../../governance/catalogue.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import { raceSignal } from '../../support/wait.ts';
import { unavailableForNow } from '../access/errors.ts';
import type { TaskRunContext } from '../access/run-context.ts';
import { taskAgentMessageId } from '../journal/identities.ts';
import { PreparedLaunchSchema, type PreparedLaunch } from '../journal/record.ts';
import { taskCaseFile, taskDecisionChoices, tasksWithoutNote } from './case-file.ts';

/**
 * A page shorter than this is taken for the last one, so the limit that is requested and the
 * length that is compared must stay the same number.
 */
const WORKSPACE_PAGE_SIZE = 100;
/**
 * Applies to each lifecycle on its own: 10 pages of 100 reach the first 1,000 active and the first
 * 1,000 closed workspaces.
 */
const MAX_WORKSPACE_PAGES = 10;
/** A task's title may be longer than a chat's. */
const MAX_CHAT_TITLE_LENGTH = 240;
/**
 * The catch-up and the reading of replies each get this long, one after the other, so together
 * they can hold up a launch for about 10 seconds.
 */
const CATCH_UP_TIMEOUT_MS = 5000;
/**
 * Also limits how far back a reply is looked for. If the agent's last one is older than these 20,
 * what people wrote among them is used.
 */
const NEWEST_COMMENTS = 20;

const WorkspacesSchema = z.array(z.object({ id: z.string() }));

/** The chat and the first prompt of a launch. It starts nothing. */
export async function prepareLaunch(
  run: TaskRunContext,
  task: TaskRecord,
  launchId: string,
  text?: string,
): Promise<PreparedLaunch> {
  const { access, state } = run;
  const { catalog } = state.options;
  const { agentConfiguration: configuration, projectId } = task;
  // Comes before the catalogue and the prompt because it can refuse the launch, which spares the
  // slower reads.
  const workspace = await prepareWorkspace(run, task);

  run.stage = 'catalog';
  const models = await run.briefly((signal) => catalog.loadCatalog(access.scope, signal, 'refresh'));
  const pins = configuration?.['skill_references'];
  const hasPins = Array.isArray(pins) && pins.length > 0;
  const versions = hasPins
    ? await run.briefly((signal) => catalog.loadSkillVersions(access.scope, signal))
    : [];
  // A given text, such as a wake-up prompt, skips the catch-up and the reading of replies
  // altogether.
  const prompt = text ?? (await firstPrompt(run, task));
  return PreparedLaunchSchema.parse({
    session: {
      schemaVersion: 1,
      organizationId: task.organizationId,
      taskId: task.id,
      workspaceHandleId: workspace?.id ?? null,
      ...(projectId && { projectId }),
      parentSessionId: null,
      title: cutText(task.title.trim(), MAX_CHAT_TITLE_LENGTH),
    },
    prompt: {
      schemaVersion: 1,
      messageId: taskAgentMessageId(launchId),
      delivery: 'queue',
      text: prompt,
      attachmentHandleIds: [],
      workspaceReferenceIds: [],
      selectedModelId: chooseModel(run, task, models),
      selectedAgent: null,
      modelVariant: null,
      skillSelections: resolveTaskLaunchSkillSelections(configuration, versions),
      connectorServerIds: configuration?.['connector_server_ids'] ?? [],
    },
  });
}

async function firstPrompt(run: TaskRunContext, task: TaskRecord): Promise<string> {
  const { access } = run;
  // Has to finish before the notes are looked at. Asked earlier, a step whose note arrives during
  // this wait would still count as one that left none.
  await catchUpWithItem(run, task);
  const replies = await readLastReplies(run, tasksWithoutNote(access, task));
  return taskAgentLaunchPrompt(task, taskDecisionChoices(access, task), taskCaseFile(access, task, replies));
}

/**
 * What the agents of these tasks said last, by task, or else what people wrote there, such as why they sent the item
 * back. The local copy may not have a reply of a second ago.
 */
async function readLastReplies(run: TaskRunContext, taskIds: readonly string[]) {
  const { organizationId } = run.access.scope;
  // One deadline covers all the reads, which run side by side, so more tasks do not mean a longer
  // wait.
  const signal = run.deadline(CATCH_UP_TIMEOUT_MS);
  const read = async (taskId: string): Promise<[string, string][]> => {
    const newest = { limit: NEWEST_COMMENTS };
    const page = run.state.options.cloud.listTaskComments(organizationId, taskId, newest, signal);
    const { items } = await raceSignal(page, signal);
    // Takes the first match, which is the last reply only because the page lists the newest
    // comments first. An automated comment without a session name is not taken for an agent's
    // words.
    const reply = items.find(({ kind, sessionName }) => kind === 'automated' && sessionName)?.body;
    const written = items.filter(({ kind }) => kind === 'user').map(({ body }) => body);
    // People's comments are turned back into the order of writing: a page of "And only small
    // bags.", "Prices in francs, please." gives the francs first. Where nobody wrote anything, the
    // entry is an empty string.
    return [[taskId, reply ?? written.toReversed().join('\n')]];
  };
  // A read that fails or runs out of time gives an empty list, which flat() drops, so that task
  // has no entry and the others keep theirs. The catch would also swallow the end of the run
  // itself, hence the check right after.
  const replies = await Promise.all(taskIds.map((taskId) => read(taskId).catch(() => [])));
  run.check();
  return new Map(replies.flat());
}

/** The step before may have left its note at another computer a second ago. Without an answer, the copy here has to do. */
async function catchUpWithItem(run: TaskRunContext, { workflowId }: TaskRecord): Promise<void> {
  if (workflowId === null) return;
  const signal = run.deadline(CATCH_UP_TIMEOUT_MS);
  const receipt = run.state.options.localData.applyReceipt(
    { taskIds: [], workflowIds: [workflowId] },
    signal,
  );
  // A failure and a timeout are treated alike, and the launch goes on with the local copy. Only
  // the check below can still stop it.
  await raceSignal(receipt, signal).catch(() => null);
  run.check();
}

async function prepareWorkspace(run: TaskRunContext, task: TaskRecord): Promise<WorkspaceSelection | null> {
  const { options, preparations } = run.state;
  const { accountId, organizationId } = run.access.scope;
  const issue =
    task.agentConfiguration?.['workspace_required'] === true ? 'workspace_unavailable' : 'unavailable';
  const refusal = (message: string) => new ProductBoundaryError(issue, message, true);

  run.stage = 'workspace';
  const workspace = await preparations.join('workspace', task, options.resolveWorkspace, run.signal);
  run.check();
  // Account and device must both match, so the same member at a second desktop is refused too. A
  // task for which no workspace was resolved passes.
  if (workspace && (workspace.owner_id !== accountId || workspace.device_id !== run.journal.deviceId)) {
    throw refusal(
      'The saved workspace belongs to another user or desktop. Run this task on its owning desktop.',
    );
  }
  run.stage = 'runtime';
  // Needed without a workspace as well, so the early return has to stay below it.
  await run.briefly(() => options.prepareRuntime(organizationId));
  if (!workspace) return null;
  // Set back from the runtime stage, so that a failure in the two checks below is put down to the
  // workspace.
  run.stage = 'workspace';
  if (
    (await isListed(run, workspace.id)) &&
    (await run.briefly(() => options.workspaceAvailable(workspace.id)))
  ) {
    return workspace;
  }
  throw refusal('The saved workspace is unavailable. Restore it or edit the task before running it.');
}

/**
 * Goes through the active workspaces, then through the closed ones with a fresh cursor. With 250
 * active ones and no match it asks for 100, 100 and 50, and the short third page moves it on to
 * the closed.
 */
async function isListed(run: TaskRunContext, workspaceId: string): Promise<boolean> {
  const { organizationId } = run.access.scope;
  for (const lifecycle of ['active', 'closed']) {
    let beforeWorkspaceId: string | null = null;
    for (let pages = 0; pages < MAX_WORKSPACE_PAGES; pages += 1) {
      const request: object = {
        organizationId,
        lifecycle,
        query: '',
        beforeWorkspaceId,
        limit: WORKSPACE_PAGE_SIZE,
      };
      const page = WorkspacesSchema.parse(await run.ask('workspaces.list', request));
      if (page.some(({ id }) => id === workspaceId)) return true;
      if (page.length < WORKSPACE_PAGE_SIZE) break;
      beforeWorkspaceId = page.at(-1)?.id ?? null;
    }
  }
  return false;
}

/**
 * A role takes precedence: where one is set, the model id is ignored and the first model with that
 * role wins. Without a match the default model is used, then the first in the list.
 */
function chooseModel(
  { state, access }: TaskRunContext,
  task: TaskRecord,
  { models, defaultModelId }: ChatCatalog,
): string {
  const { model_role: role, model_id: modelId } = taskExecutionPreferences(task.agentConfiguration);
  const wanted = models.find(({ id, roles }) => (role ? roles?.includes(role) : id === modelId));
  // Looked up only for a model chosen by id that the catalogue lacks. If a plan offers it, the
  // launch is refused with a hint to sign in, instead of quietly running on the default model.
  const plan =
    !wanted && !role && state.options.catalog.planModelsFor(access.scope).find(({ id }) => id === modelId);
  if (plan) {
    state.options.planNotReady({ providerKey: plan.providerKey, taskId: task.id });
    throw unavailableForNow(
      "This task runs on a Claude or ChatGPT plan that isn't ready on this computer. Sign in again in Settings › AI plans, then run it again.",
    );
  }
  const model = wanted ?? models.find(({ id }) => id === defaultModelId) ?? models[0];
  if (!model) throw unavailableForNow('Choose an available model before running this task.');
  return model.id;
}
