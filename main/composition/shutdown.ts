import type { DesktopLocalDataRefreshLifecycle } from '../local-data/runtime.ts';
import type { AchievementSyncScheduler } from '../product/application.ts';
import { deadlineSignal } from '../support/deadline.ts';
import { nameSteps, runEveryStep } from '../support/run-steps.ts';
import { settlesWithin } from '../support/wait.ts';
import type { Agents } from './agents.ts';
import type { ApplicationContext } from './context.ts';
import type { LateAgents } from './late-agents.ts';
import type { Updates } from './updates.ts';

export const EXECUTION_DRAIN_MS = 5_000;
/** Long enough for the guide and a stopped memory pass to remove their hidden chats. */
const HIDDEN_CHATS_MS = 2_000;

interface RunningApplication extends Pick<ApplicationContext, 'cloud' | 'files' | 'previews' | 'product'> {
  readonly agents: LateAgents;
  readonly updates: Updates;
  readonly productDataRefresh: DesktopLocalDataRefreshLifecycle;
  readonly achievementSync: AchievementSyncScheduler;
  readonly stopFollowingSession: () => void;
  readonly stopRecordingEntries: () => void;
}

/** Admits no new work. Each result is true when the running work ended before the signal. */
export async function drainAgents(agents: Agents, signal: AbortSignal) {
  const hiddenChats = Promise.all([agents.learning.guide.closeAll(), agents.memory.scheduler.stop()]);
  const [applicationDrained, relayDrained] = await Promise.all([
    drainTasks(agents, signal),
    // A closing relay deletes no hidden chat.
    settlesWithin(hiddenChats, HIDDEN_CHATS_MS).then(() => agents.harness.relay.beginShutdown(signal)),
  ]);
  return { applicationDrained, relayDrained };
}

/** A second call returns the result of the first. */
function drainTasks({ automations, projects, tasks }: Agents, signal: AbortSignal): Promise<boolean> {
  automations.scheduler.stop();
  projects.sharing.sharedWorkspaces.stop();
  return tasks.executor.beginShutdown(signal);
}

export interface StopOptions {
  readonly preserveUpdater?: boolean;
  readonly enterStep?: (name: string) => void;
}

/** Leaves the engine, voice, plans, meetings and the relay running: the shell stops them afterwards. */
export async function stopApplication(
  application: RunningApplication,
  { preserveUpdater = false, enterStep = () => undefined }: StopOptions = {},
): Promise<void> {
  const { product } = application;
  enterStep('agents-start');
  const agents = await application.agents.stopLoading();
  const steps = {
    skills: () => agents?.skills.stop(),
    files: () => application.files.dispose(),
    'data-refresh': () => application.productDataRefresh.stop(),
    previews: () => application.previews.stop(),
    'memory-pass': () => agents && settlesWithin(agents.memory.scheduler.stop(), HIDDEN_CHATS_MS),
    'task-drain': () => agents && drainTasks(agents, deadlineSignal(EXECUTION_DRAIN_MS)),
    'mail-calendar': () => agents?.mailCalendar.stop(),
    connectors: () => agents?.connectors.stop(),
    'achievement-sync': () => application.achievementSync.stop(),
    achievements: () => product.achievementService.stop(),
    'display-checks': () => product.stopDisplayChecks(),
    'session-listener': () => application.stopFollowingSession(),
    learning: () => agents?.learning.stop(),
    projects: () => agents?.projects.stop(),
    'engine-coordinator': () => agents?.coordinator.shutdown(),
    // After the engine, so that the turns which its end cuts off are marked to be continued.
    tasks: () => agents?.tasks.executor.stop(),
    'script-runner': () => agents?.scriptRunner.dispose(),
    // While the local data is open: a stopped turn still queues its usage there.
    'plan-turns': () => agents?.planChats.stopTurns(),
    browser: () => agents?.browser.stop(),
    'local-connectors': () => agents?.localConnectors.stop(),
    'file-cleanups': () => agents?.harness.stopCleanups(),
    'agent-data': () => agents?.agentData.stop(),
    updates: () => preserveUpdater || application.updates.stop(),
    'template-drafts': () => product.templateDraftsKept(),
    cloud: () => application.cloud.shutdown(),
    'unreadable-entries': () => application.stopRecordingEntries(),
  };
  await runEveryStep('Production desktop application shutdown failed.', nameSteps(enterStep, steps));
}
