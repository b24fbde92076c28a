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
import { createLocalConnectors } from './local-connectors.ts';
import { createMailCalendar } from './mail-calendar.ts';
import { createProjectMemory } from './memory.ts';
import { createProductTools } from './product-tools.ts';
import { createProjectServices } from './projects.ts';
import { createSkills, type Skills } from './skills.ts';
import { createTasks, type Tasks } from './tasks.ts';

/** Long enough for a stopped memory pass to remove its hidden chat and its lock. */
const MEMORY_STOP_MS = 2000;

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
  });
  const localConnectors = createLocalConnectors(context);
  const { catalog } = createGovernance(context, {
    localConnectors: localConnectors.support,
    skills: skills.installer,
    localMcpResolver: productTools.resolver,
  });
  // Absent: the learning guide.
  const chat: ReturnType<typeof createChat> = createChat(context, {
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
    scriptRunner,
    checkTests,
    catalog,
    capabilities,
    decider: chat.decider,
    connectors,
    projects,
    wakeTasks: () => tasks.executor.wake(),
  });
  const { coordinator } = createGenerations(context, {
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
  const tasks: Tasks = createTasks(context, {
    projects,
    catalog,
    capabilities,
    coordinator,
    itemChatWake: chat.itemChatWake,
    chatState: () => harness.application,
  });
  const harness = createHarness(context, {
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
  capabilities.provide({ projectMemory: memory.instructions });

  return {
    automations,
    browser,
    catalog,
    chat,
    connectors,
    coordinator,
    harness,
    memory,
    localConnectors,
    mailCalendar,
    projects,
    skills,
    tasks,
    start(): void {
      harness.start();
      browser.start();
      tasks.start(harness.relay);
      coordinator.start();
      projects.start();
      mailCalendar.start();
      memory.start();
      automations.scheduler.start();
    },
    /** Checks the connection to the engine, and mends it. */
    recover(trigger: 'resume' | 'focus'): void {
      if (trigger === 'resume') {
        harness.relay.reconnectEvents();
        automations.scheduler.wake();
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
      harness.recovery.dispose();
      await settlesWithin(memory.scheduler.stop(), MEMORY_STOP_MS);
      const drains = [tasks.executor.beginShutdown(signal), harness.relay.beginShutdown(signal)];
      return (await Promise.all(drains)).every(Boolean);
    },
    stop: () =>
      runEveryStep('The agents could not be stopped.', [
        () => mailCalendar.stop(),
        () => automations.scheduler.stop(),
        () => connectors.stop(),
        () => settlesWithin(memory.scheduler.stop(), MEMORY_STOP_MS),
        () => projects.stop(),
        () => coordinator.shutdown(),
        // After the engine, so that the turns which its end cuts off are marked to be continued.
        () => tasks.executor.stop(),
        () => browser.stop(),
        () => harness.stop(),
        () => localConnectors.stop(),
        () => scriptRunner.dispose(),
        () => skills.stop(),
        () => agentData.stop(),
      ]),
  };
}
