/*
 * Wires the agent services together and returns them with `start` and `recover`. `createAgents`
 * awaits the data broker and the skills, after which `assemble` runs in one go without awaiting.
 * Services refer to each other in circles, so the earlier ones receive arrow functions that read
 * the later constants when called. `capabilities` passes through much of the assembly before it
 * has its ports and gets them in one `connect` call near the end. The caller then begins the work
 * with `start`, and calls `recover` when the application resumes or regains focus.
 */
import { AutomationCheckTests } from '../automations/scripts.ts';
import { classifyDiagnosticError } from '../contracts/diagnostics/identifiers.ts';
import type { DesktopPrivateHarnessApplication } from '../harness-state/application.ts';
import type { ProductWindowHarnessRelay } from '../harness-state/relay.ts';
import type { ChatTemporaryFiles } from '../harness-state/temporary-files.ts';
import { ScriptRunner } from '../scripts/script-runner.ts';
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

/**
 * Inferred from the object `assemble` returns, so a service added there becomes part of the type
 * without a second declaration.
 */
export type Agents = ReturnType<typeof assemble>;

/** Builds everything that agents need. Of all that, only the data broker runs before `start`. */
export async function createAgents(context: ApplicationContext, signal: AbortSignal): Promise<Agents> {
  // Stands outside the `try`: if this fails, there is no broker yet that would need stopping.
  const agentData = await createAgentData(context, signal);
  try {
    // The `await` on the skills sits inside the `try`, and `assemble` throws synchronously, so a
    // failure of either one reaches the `catch` below.
    return assemble(context, agentData, await createSkills(context));
  } catch (error) {
    // On this path the caller gets no `Agents` object and so has no handle on the broker. It has
    // to be stopped here, before the error goes on.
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
  // `connectors` is a constant declared further down. Reading it now would throw a ReferenceError;
  // the arrow puts the read off until a member's access is really asked for.
  const projects = createProjectServices(context, () => connectors.memberAccess);
  // Product tools and automations share this one instance. The automations look tests up in it by
  // session and script when they gather approval facts.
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
  // The written type breaks a circle in inference: this initializer mentions `harness`, whose own
  // arguments come from `chat`. The annotated getters and constants further down, such as `tasks`
  // and `automations`, serve the same end.
  const chat: ReturnType<typeof createChat> = createChat(context, {
    media,
    // The arrow keeps `installer` as the receiver of the call; passing the bare method would lose
    // its `this`.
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
    temporaryFiles: (): ChatTemporaryFiles => harness.temporaryFiles,
  });
  // Takes `decider`, `connectors` and `projects` as finished objects and so must follow them.
  // Meetings and tasks come later, hence the two arrows at the end.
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
    engineRecovery: () => harness.recovery,
    chatState: () => harness.application,
  });
  const planChats = createPlanChats(context, {
    media,
    plans,
    catalog,
    capabilities,
    relay: (): ProductWindowHarnessRelay => harness.relay,
  });
  // Receives `planChats` and `tasks` as values, which is why those two had to reach it through
  // getters. Below this statement `harness.relay` can be passed directly, as the memory and the
  // learning guide do.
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
  // Gives the capabilities their ports, after the services that supply them exist. Where two
  // spreads carry the same key, the later one wins. A port left out here is missing from the
  // object that the chats work with, even if its service was built.
  capabilities.connect({
    ...chat.chatPorts,
    ...connectors.chatPorts,
    ...automations.chatPorts,
    ...tasks.chatPorts,
    ...planChats.chatPorts,
    ...harness.chatPorts,
    projectMemory: memory.instructions,
  });
  // Needs the finished automations, harness and mail calendar, so it comes late. Product tools and
  // automations reach it through `meetings.service()`, which must not be called before this line
  // has run.
  const meetings: Meetings = createMeetings(context, { automations, catalog, harness, mailCalendar });
  const learning = createLearningGuide(context, { catalog, relay: harness.relay });

  return {
    agentData,
    automations,
    browser,
    catalog,
    chat,
    connectors,
    coordinator,
    harness,
    learning,
    meetings,
    memory,
    localConnectors,
    mailCalendar,
    planChats,
    plans,
    projects,
    scriptRunner,
    skills,
    tasks,
    // Runs the starts one after another without awaiting anything. A throw in one leaves those
    // below it unstarted. The harness goes first; the browser subscribes to its relay during its
    // own start, and the tasks are handed that relay.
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
      // A resume takes three steps more than a focus: the relay reconnects its events, and the
      // scheduler and the task executor are woken. With 'focus' just the mail calendar's wake and
      // the recovery request below take place.
      if (trigger === 'resume') {
        harness.relay.reconnectEvents();
        automations.scheduler.wake();
        tasks.executor.wake();
      }
      mailCalendar.host.wake();
      // Not awaited, so `recover` returns while the request is still running. A rejection ends in
      // the diagnostic record with its trigger and does not reach the caller.
      harness.recovery.request(trigger).catch((error: unknown) => {
        const attributes = { trigger, ...classifyDiagnosticError(error) };
        context.record({ level: 'error', component: 'harness-recovery', code: 'request-failed', attributes });
      });
    },
  };
}
