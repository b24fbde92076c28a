import { classifyDiagnosticError } from '../contracts/diagnostics/identifiers.ts';
import { ScriptRunner } from '../scripts/script-runner.ts';
import { runEveryStep } from '../support/run-steps.ts';
import { createAgentData } from './agent-data.ts';
import { createChat } from './chat.ts';
import type { ApplicationContext } from './context.ts';
import { createGatewayAccess, createGenerations } from './generations.ts';
import { createGovernance } from './governance.ts';
import { createHarness } from './harness.ts';
import { createProductTools } from './product-tools.ts';
import { createProjectServices } from './projects.ts';
import { createTasks, type Tasks } from './tasks.ts';

export type Agents = ReturnType<typeof assemble>;

/** Builds everything that agents need. Of all that, only the data broker runs before `start`. */
export async function createAgents(context: ApplicationContext, signal: AbortSignal): Promise<Agents> {
  const agentData = await createAgentData(context, signal);
  try {
    return assemble(context, agentData);
  } catch (error) {
    await agentData.stop();
    throw error;
  }
}

/** Only the order stands here. A service reaches a later one through a getter, and never while it is being built. */
function assemble(context: ApplicationContext, agentData: Awaited<ReturnType<typeof createAgentData>>) {
  const gateway = createGatewayAccess(context);
  const scriptRunner = new ScriptRunner({
    executablePath: context.options.shellExecutablePath,
    workerPath: agentData.scriptRunnerPath,
  });
  const projects = createProjectServices(context);
  const productTools = createProductTools(context, {
    projects,
    capabilities: () => chat.capabilities,
    executor: () => tasks.executor,
  });
  const { catalog } = createGovernance(context, { localMcpResolver: productTools.resolver });
  // Absent: connectors, project memory, the learning guide and the managed browser.
  const chat: ReturnType<typeof createChat> = createChat(context, {
    gateway,
    catalog,
    projects,
    relay: () => harness.relay,
  });
  const { capabilities } = chat;
  const { coordinator } = createGenerations(context, {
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
  // Absent: the automation scheduler and achievements.
  const harness = createHarness(context, {
    tasks,
    projects,
    catalog,
    capabilities,
    coordinator,
    quotas: gateway.quotas,
  });

  return {
    catalog,
    chat,
    coordinator,
    harness,
    scriptRunner,
    tasks,
    start(): void {
      harness.start();
      tasks.start(harness.relay);
      coordinator.start();
    },
    /** Checks the connection to the engine, and mends it. */
    recover(trigger: 'resume' | 'focus'): void {
      if (trigger === 'resume') harness.relay.reconnectEvents();
      harness.recovery.request(trigger).catch((error: unknown) => {
        const attributes = { trigger, ...classifyDiagnosticError(error) };
        context.record({ level: 'error', component: 'harness-recovery', code: 'request-failed', attributes });
      });
    },
    /** Admits nothing new. True when what ran has ended before the signal. */
    async drain(signal: AbortSignal): Promise<boolean> {
      harness.recovery.dispose();
      const drains = [tasks.executor.beginShutdown(signal), harness.relay.beginShutdown(signal)];
      return (await Promise.all(drains)).every(Boolean);
    },
    stop: () =>
      runEveryStep('The agents could not be stopped.', [
        () => coordinator.shutdown(),
        // After the engine, so that the turns which its end cuts off are marked to be continued.
        () => tasks.executor.stop(),
        () => harness.stop(),
        () => scriptRunner.dispose(),
        () => agentData.stop(),
      ]),
  };
}
