import { AutomationCheckTests } from '../automations/scripts.ts';
import { classifyDiagnosticError } from '../contracts/diagnostics/identifiers.ts';
import type { DesktopPrivateHarnessApplication } from '../harness-state/application.ts';
import type { ProductWindowHarnessRelay } from '../harness-state/relay.ts';
import type { ChatTemporaryFiles } from '../harness-state/temporary-files.ts';
import { ScriptRunner } from '../scripts/script-runner.ts';
import { runEveryStep } from '../support/run-steps.ts';
import { settlesWithin } from '../support/wait.ts';
import { createAgentData } from './agent-data.ts';
import { createAutomations, type Automations } from './automations.ts';
import { createBrowser } from './browser.ts';
import { createChat } from './chat.ts';
import { createConnectors } from './connectors.ts';
import type { ApplicationContext } from './context.ts';
import { createGatewayAccess, createGenerations } from './generations.ts';
import { createGovernance } from './governance.ts';
import { createHarness } from './harness.ts';
import { createLearningGuide } from './learning-guide.ts';
import { createLocalConnectors } from './local-connectors.ts';
import { createMailCalendar } from './mail-calendar.ts';
import { createMeetings, type Meetings } from './meetings.ts';
import { createMedia } from './media.ts';
import { createProjectMemory } from './memory.ts';
import { createPlanChats } from './plan-chats.ts';
import { createPlans } from './plans.ts';
import { createProductTools } from './product-tools.ts';
import { createProjectServices } from './projects.ts';
import { createSkills, type Skills } from './skills.ts';
import { createTasks, type Tasks } from './tasks.ts';

/** Long enough for a stopped memory pass to remove its hidden chat and its lock. */
const MEMORY_STOP_MS = 2000;
const MEETINGS_STOP_MS = 2000;

export type Agents = ReturnType<typeof assemble>;

/** Builds everything that agents need. Of all that, only the data broker runs before `start`. */
export async function createAgents(context: ApplicationContext, signal: AbortSignal): Promise<Agents> {
  const agentData = await createAgentData(context, signal);
  try {
    return assemble(context, agentData, await createSkills(context));
  } catch (error) {
    await agentData.stop();
    throw error;
  }
}

/** Only the order stands here. A service reaches a later one through a getter, and never while it is being built. */
function assemble(
  context: ApplicationContext,
  agentData: Awaited<ReturnType<typeof createAgentData>>,
  skills: Skills,
) {
  const gateway = createGatewayAccess(context);
  const media = createMedia(context);
  const scriptRunner = new ScriptRunner({
    executablePath: context.options.shellExecutablePath,
    workerPath: agentData.scriptRunnerPath,
  });
  const projects = createProjectServices(context, () => connectors.memberAccess);
  const checkTests = new AutomationCheckTests();
  const productTools = createProductTools(context, {
    checkTests,
    scheduler: () => automations.scheduler,
    projects,
    capabilities: () => chat.capabilities,
    executor: () => tasks.executor,
    meetings: () => meetings.service(),
  });
  const localConnectors = createLocalConnectors(context);
  const { catalog } = createGovernance(context, {
    localConnectors: localConnectors.support,
    skills: skills.installer,
    localMcpResolver: productTools.resolver,
  });
  const chat: ReturnType<typeof createChat> = createChat(context, {
    media,
    isSkillDamaged: (directory) => skills.installer.isDirectoryInvalid(directory),
    gateway,
    catalog,
    projects,
    relay: () => harness.relay,
  });
  const { capabilities } = chat;
  const connectors = createConnectors(context, {
    gateway,
    catalog,
    capabilities,
    projects,
    localEngine: localConnectors.engine,
    temporaryFiles: (): ChatTemporaryFiles => harness.temporaryFiles,
  });
  const mailCalendar = createMailCalendar(context, connectors.memberAccess);
  const browser = createBrowser(context, {
    capabilities,
    chats: (): DesktopPrivateHarnessApplication => harness.application,
    relay: (): ProductWindowHarnessRelay => harness.relay,
  });
  const automations: Automations = createAutomations(context, {
    media,
    scriptRunner,
    checkTests,
    catalog,
    capabilities,
    decider: chat.decider,
    connectors,
    projects,
    meetings: () => meetings.service(),
    wakeTasks: () => tasks.executor.wake(),
  });
  const { coordinator } = createGenerations(context, {
    media,
    scripts: automations.scripts,
    browser: browser.service,
    skillAuthoringRequest: skills.authoringRequest,
    gateway,
    agentData,
    catalog,
    productTools,
    capabilities,
    projects,
  });
  const plans = createPlans(context, { catalog });
  const tasks: Tasks = createTasks(context, {
    plans: plans.providers,
    projects,
    catalog,
    capabilities,
    coordinator,
    itemChatWake: chat.itemChatWake,
    chatState: () => harness.application,
  });
  const planChats = createPlanChats(context, {
    media,
    plans,
    catalog,
    capabilities,
    relay: (): ProductWindowHarnessRelay => harness.relay,
  });
  const harness = createHarness(context, {
    planChats,
    tasks,
    projects,
    catalog,
    capabilities,
    coordinator,
    quotas: gateway.quotas,
  });
  const memory = createProjectMemory(context, {
    projects,
    catalog,
    modelText: chat.modelText,
    relay: harness.relay,
  });
  capabilities.connect({
    ...chat.chatPorts,
    ...connectors.chatPorts,
    ...automations.chatPorts,
    ...tasks.chatPorts,
    ...planChats.chatPorts,
    ...harness.chatPorts,
    projectMemory: memory.instructions,
  });
  const meetings: Meetings = createMeetings(context, { automations, catalog, harness, mailCalendar });
  const learning = createLearningGuide(context, { catalog, relay: harness.relay });

  return {
    automations,
    browser,
    catalog,
    chat,
    connectors,
    coordinator,
    harness,
    learningGuide: learning.guide,
    meetings,
    memory,
    localConnectors,
    mailCalendar,
    plans,
    projects,
    skills,
    tasks,
    start(): void {
      harness.start();
      automations.scheduler.start();
      memory.start();
      coordinator.start();
      projects.start();
      mailCalendar.start();
      browser.start();
      tasks.start(harness.relay);
      meetings.start();
    },
    /** Checks the connection to the engine, and mends it. */
    recover(trigger: 'resume' | 'focus'): void {
      if (trigger === 'resume') {
        harness.relay.reconnectEvents();
        automations.scheduler.wake();
        tasks.executor.wake();
      }
      mailCalendar.host.wake();
      harness.recovery.request(trigger).catch((error: unknown) => {
        const attributes = { trigger, ...classifyDiagnosticError(error) };
        context.record({ level: 'error', component: 'harness-recovery', code: 'request-failed', attributes });
      });
    },
    /** Admits nothing new. True when what ran has ended before the signal. */
    async drain(signal: AbortSignal): Promise<boolean> {
      automations.scheduler.stop();
      projects.sharing.sharedWorkspaces.stop();
      harness.recovery.dispose();
      // While the window still stands, so that its capture hears the stop.
      await settlesWithin(meetings.stop(), MEETINGS_STOP_MS);
      // Before the relay closes, after which it deletes no hidden chat.
      const hiddenChats = Promise.all([learning.guide.closeAll(), memory.scheduler.stop()]);
      await settlesWithin(hiddenChats, MEMORY_STOP_MS);
      const drains = [tasks.executor.beginShutdown(signal), harness.relay.beginShutdown(signal)];
      return (await Promise.all(drains)).every(Boolean);
    },
    stop: () =>
      runEveryStep('The agents could not be stopped.', [
        () => skills.stop(),
        () => meetings.stop(),
        () => mailCalendar.stop(),
        () => automations.scheduler.stop(),
        () => connectors.stop(),
        () => learning.stop(),
        () => settlesWithin(memory.scheduler.stop(), MEMORY_STOP_MS),
        () => projects.stop(),
        () => coordinator.shutdown(),
        // After the engine, so that the turns which its end cuts off are marked to be continued.
        () => tasks.executor.stop(),
        () => scriptRunner.dispose(),
        () => planChats.stop(),
        () => plans.stop(),
        () => browser.stop(),
        () => harness.stop(),
        () => localConnectors.stop(),
        () => agentData.stop(),
      ]),
  };
}
