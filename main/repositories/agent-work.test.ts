/*
 * Runs the repositories for tasks, automations and managed policy against one backend that the
 * tests share. Each test signs in for itself and then passes the revision from one reply into the
 * next command. The backend's clock is shifted by aheadMs, which keeps its value between tests:
 * the first leaves it ten minutes ahead, and the second moves it into the past for one call and
 * puts it back.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type Backend } from '../../standins/backend/main.ts';
import { uuid } from '../support/testing/uuid.ts';
import { CollaborationRepository } from './collaboration.ts';
import { ManagedPolicyRepository } from './managed-policy.ts';
import { CloudProductMcpRepository } from './product-tools.ts';
import { signedInTransport } from './testing/transports.ts';

let backend: Backend;
/**
 * Read anew each time the backend asks for the time, so assigning it moves the backend's clock but
 * not Date.now in the test.
 */
let aheadMs = 0;
beforeAll(async () => {
  backend = await startBackend({ now: () => Date.now() + aheadMs });
});
afterAll(() => backend.close());

/**
 * Each call makes a fresh key. Reusing an object that already holds one repeats the same command,
 * while spreading key() after it makes a new command.
 */
const key = () => ({ idempotencyKey: crypto.randomUUID() });

test('a task that an agent created is claimed once, answered once and completed', async () => {
  const { transport, organizationId } = await signedInTransport(backend);
  const tools = new CloudProductMcpRepository(transport);
  const work = new CollaborationRepository(transport);
  const definition = {
    title: 'Ask the port about the delay',
    instructions: 'Write to the port, then wait.',
    execution_type: 'agent',
    scheduled_for: new Date(Date.now() + 300_000).toISOString(),
  };
  // The key is fixed here, so sending this object twice is a retry: the second reply is marked as
  // replayed and names the first task.
  const creation = { definition, ...key() };
  const { value: task } = await tools.createTask(organizationId, creation);
  expect(await tools.createTask(organizationId, creation)).toMatchObject({
    replayed: true,
    value: { id: task.id },
  });
  // The key alone is enough to find out later whether the command was committed and which task it
  // made.
  expect(await tools.inspectOperation(organizationId, creation.idempotencyKey)).toMatchObject({
    commit_state: 'committed',
    task_id: task.id,
  });

  const taskId = task.id;
  // base holds the title as the editor last saw it. The first edit matches and stores "Ask the
  // port"; the second still claims the old title, and its fresh key keeps it from passing as a
  // retry, so it conflicts.
  const edit = { taskId, base: { title: task.title }, patch: { title: 'Ask the port' }, ...key() };
  const edited = await tools.updateTask(organizationId, edit);
  await expect(
    tools.updateTask(organizationId, { ...edit, patch: { title: 'Ask the airport' }, ...key() }),
  ).rejects.toThrow('task_field_conflict');

  // The task is scheduled five minutes from now, so ten minutes ahead puts it safely past its time
  // without waiting.
  aheadMs = 600_000;
  const due = await work.listDueTaskAgents(organizationId);
  expect(due.tasks.map((found) => found.id)).toContain(taskId);
  const run = { taskId, launchId: crypto.randomUUID(), deviceId: crypto.randomUUID() };
  // The edit made a new revision, so the claim must name that one and not the revision from
  // creation.
  const claim = { ...run, expectedRevision: edited.revision, automatic: true };
  const claimed = await work.claimTaskAgent(claim);
  expect(claimed).toMatchObject({ claimed: true, task: { status: 'in_progress' } });
  // The same launch may ask again, for instance after a lost reply, and gets an equal answer.
  expect(await work.claimTaskAgent(claim)).toEqual(claimed);
  // This one carries the current revision, so it is refused because another launch holds the task,
  // not because it is out of date.
  const other = { ...claim, launchId: crypto.randomUUID(), expectedRevision: claimed.task.revision };
  expect(await work.claimTaskAgent(other)).toMatchObject({ claimed: false });

  const reply = {
    ...run,
    expectedRevision: claimed.task.revision,
    sessionId: 'session',
    messageId: 'message',
    sessionName: 'Ask the port',
    body: 'The ship arrives on Friday.',
  };
  expect(await work.publishTaskAgentReply(reply)).toBe(true);
  // Publishing again also answers true, yet the list below shows a single comment.
  expect(await work.publishTaskAgentReply(reply)).toBe(true);
  const comments = await tools.listTaskComments(organizationId, taskId, null);
  expect(comments.items.map(({ body }) => body)).toEqual([reply.body]);

  const handoff = { summary: 'Friday.', files: [] };
  // The run is closed under the launch that claimed it, and the summary of the handoff becomes the
  // task's result text.
  const completed = await tools.completeTaskRun(organizationId, {
    taskId,
    launchId: run.launchId,
    handoff,
    ...key(),
  });
  expect(completed.value).toMatchObject({ status: 'completed', resultText: 'Friday.' });
});

test('an automation starts one task for each time it was due, and its agent may wait for an answer', async () => {
  const { transport, desktop, organizationId } = await signedInTransport(backend);
  const work = new CollaborationRepository(transport);
  const tools = new CloudProductMcpRepository(transport);
  const [container] = await desktop.rows('task_templates', {
    select: 'library_branch_id',
    title: 'eq.Follow a container',
  });
  const templateBranchId = container.library_branch_id;
  const template = await tools.loadLibraryBranch(organizationId, templateBranchId);
  // The stray spaces in the cron expression are deliberate: the saved schedule must come back with
  // single ones. It stands for nine o'clock each Friday, Stockholm time.
  const setUp = {
    templateBranchId,
    automationId: null,
    expectedRevision: null,
    expectedTemplateRevision: template?.revision ?? 0,
    schedule: { kind: 'cron', expression: '0  9 * *  5' },
    active: true,
    timeZone: 'Europe/Stockholm',
    dueAfterDays: 1,
    dueDayKind: 'business',
  } as const;
  // The automation is saved as if on Monday 3 March 2025, so that it exists before the Friday run
  // that is admitted further down. The shift is negative for this one call only.
  const today = aheadMs;
  aheadMs = Date.parse('2025-03-03T12:00Z') - Date.now();
  const { value: automation } = await tools.saveAutomation(organizationId, setUp, crypto.randomUUID());
  aheadMs = today;
  expect(automation.schedule).toEqual({ kind: 'cron', expression: '0 9 * * 5' });

  const listed = await work.listTaskRecurrences(organizationId, templateBranchId);
  const approval = listed.find((found) => found.id === automation.id)?.approval;
  const decision = { automationId: automation.id, decision: 'approved', runMissed: true, ...key() } as const;
  // An approval covers one exact definition. A fingerprint that is not the listed one is refused
  // as stale, so nobody approves a definition they have not seen.
  await expect(work.decideAutomation({ ...decision, fingerprint: 'f'.repeat(64) })).rejects.toMatchObject({
    code: 'stale_revision',
    message: 'automation_changed',
  });
  const fingerprint = approval?.fingerprint ?? '';
  // The real fingerprint goes out with a new key, as this is another command than the refused one.
  expect(await work.decideAutomation({ ...decision, ...key(), fingerprint })).toMatchObject({
    state: 'approved',
    runsFrom: null,
  });

  // The decision has made a new revision.
  const [approved] = await work.listTaskRecurrences(organizationId, templateBranchId);
  // Stockholm is one hour ahead of UTC in early March, so 08:00 UTC on Friday 7 March is the nine
  // o'clock of the schedule. The creation time lies a second after it.
  const occurrence = {
    automationId: automation.id,
    definitionRevision: approved?.revision ?? 0,
    templateRevision: setUp.expectedTemplateRevision,
    nominalAt: '2025-03-07T08:00:00.000Z',
    createdAt: '2025-03-07T08:00:01.000Z',
  };
  const instanceId = await work.admitTemplateAutomationInstance(organizationId, occurrence);
  // Admitting the same occurrence twice gives the same task, and the run list confirms that only
  // one was created.
  expect(await work.admitTemplateAutomationInstance(organizationId, occurrence)).toBe(instanceId);
  const { runs } = await tools.automationRuns(organizationId, automation.id, 10);
  expect(runs.map(({ created }) => created.map((task) => task.id))).toEqual([[instanceId]]);
  const taskId = String(instanceId);
  const task = await work.loadTask(organizationId, taskId);
  // The working day after a Friday.
  expect(task?.dueOn).toBe('2025-03-10');

  const deviceId = crypto.randomUUID();
  const [launchId, resumedId] = [crypto.randomUUID(), crypto.randomUUID()];
  const run = { taskId, launchId, deviceId };
  await work.claimTaskAgent({ ...run, expectedRevision: task?.revision ?? 0, automatic: false });
  // The launch ends without an error first; the pause that follows still names it as the launch
  // that asked to wait.
  expect(await work.finishTaskAgentLaunch({ ...run, error: null })).toBe(true);
  const pause = { taskId, launchId, delaySeconds: 300, reason: 'It is still at sea.', ...key() };
  const paused = await tools.retryTaskIn(organizationId, pause);
  expect(paused.value).toMatchObject({ status: 'waiting', retryReason: pause.reason });
  expect(await work.loadTaskRetryRemaining(organizationId, taskId)).toBe(29);
  // Resuming needs both ids: the launch that paused and the new one that takes over, along with
  // the revision that the pause produced.
  const resumption = {
    taskId,
    deviceId,
    launchId: resumedId,
    previousLaunchId: launchId,
    promptMessageId: 'prompt',
    expectedRevision: paused.revision,
  };
  expect(await work.resumeTaskRetry(resumption)).toMatchObject({ status: 'in_progress', retryAt: null });
  // The first launch has been replaced by the resumed one, so it no longer counts as the run of
  // this task.
  expect(await work.observeTaskRun(run)).toBe(false);
});

test('a member learns what governs them, and an administrator groups members', async () => {
  const { transport, organizationId, userId } = await signedInTransport(backend);
  const policy = new ManagedPolicyRepository(transport);
  // Configuration and runtime catalog must both carry this revision, which lets a client compare
  // one number to see whether its copies are current.
  const revision = await policy.checkEffectiveConfigurationRevision(organizationId, userId);
  const configuration = await policy.loadEffectiveConfiguration(organizationId, userId);
  const catalog = await policy.loadRuntimeCatalog(organizationId);
  expect(configuration).toMatchObject({ userId, revision: revision?.revision });
  expect(catalog).toMatchObject({ organizationId, managedConfigurationRevision: revision?.revision });
  // An id other than the member's yields null here, not an error.
  expect(await policy.loadEffectiveConfiguration(organizationId, uuid(1))).toBeNull();
  const { windowStart, resetsAt } = await policy.readUsageQuotas(organizationId, userId);
  // The quota window is exactly seven days long, 604,800,000 ms.
  expect(Date.parse(resetsAt) - Date.parse(windowStart)).toBe(7 * 86_400_000);

  const group = await policy.createGroup({ organizationId, name: 'Roasters', ...key() });
  const groupId = group.id;
  // Each change to the group gives it a new revision, so the member change uses the one from
  // creation and the quota change the one from the member change.
  const members = { groupId, expectedRevision: group.revision, userIds: [userId], ...key() };
  const changed = await policy.replaceGroupMembers(members);
  // The allowance travels as text. As a number, 12.50 would come back as 12.5 and fail the
  // comparison below.
  const quota = { scope: 'member', modelId: null, providerId: null, allowanceUsd: '12.50' };
  const limits = { groupId, expectedRevision: changed.revision, quotas: [quota], ...key() };
  expect(await policy.replaceGroupQuotas(limits)).toMatchObject({ weeklyQuotas: [quota] });
  const listed = await policy.listGroupMembers(organizationId, groupId, { limit: 10 });
  expect(listed.items.map((member) => member.userId)).toEqual([userId]);
  expect((await policy.listGroups(organizationId, { limit: 10 })).items.map(({ name }) => name)).toEqual([
    'Roasters',
  ]);
});
