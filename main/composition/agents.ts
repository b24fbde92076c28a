import { classifyDiagnosticError } from '../contracts/diagnostics/identifiers.ts';
import { runEveryStep } from '../support/run-steps.ts';
import { createAgentData } from './agent-data.ts';
import { createChat } from './chat.ts';
import type { ApplicationContext } from './context.ts';
import { createGatewayAccess, createGenerations } from './generations.ts';
import { createGovernance } from './governance.ts';
import { createHarness } from './harness.ts';
import { createProductTools } from './product-tools.ts';
import { createProjectServices } from './projects.ts';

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
  const projects = createProjectServices(context);
  const productTools = createProductTools(context, { projects, capabilities: () => chat.capabilities });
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
  // Absent: the task executor, the automation scheduler and achievements.
  const harness = createHarness(context, {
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
    start(): void {
      harness.start();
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
    drain(signal: AbortSignal): Promise<boolean> {
      harness.recovery.dispose();
      return harness.relay.beginShutdown(signal);
    },
    stop: () =>
      runEveryStep('The agents could not be stopped.', [
        () => coordinator.shutdown(),
        () => harness.stop(),
        () => agentData.stop(),
      ]),
  };
}
