/*
 * Lets chat capabilities run without the services behind them: questions get an empty or negative
 * answer, and work throws a CapabilityFailure. A caller then swaps in just the ports its case
 * needs.
 */
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import type { ChatCapabilityPorts, DesktopChatCapabilities } from '../capabilities.ts';

/**
 * Throws at once instead of returning a rejected promise. Its never return type lets it fill a
 * port of whatever result type.
 */
const refuse = (): never => {
  throw new CapabilityFailure('unavailable');
};

/** Connects ports that know nothing and refuse all work. Returns a function that replaces some of them. */
export function connectTestPorts(capabilities: DesktopChatCapabilities) {
  const ports: ChatCapabilityPorts = {
    taskRetry: () => false,
    taskRetryPrivacy: () => false,
    projectContext: () => null,
    projectMemory: () => null,
    chatSessions: refuse,
    planChatHistory: () => null,
    advisor: { modelId: () => undefined, ask: refuse },
    decider: { available: () => false, ask: refuse },
    chatMessage: refuse,
    projectFiles: { available: () => false, list: refuse, fetch: refuse },
    subagentWork: refuse,
    subagentChat: () => undefined,
    searchProgress: () => undefined,
    approval: refuse,
    automationApprovalFacts: () => null,
    projectApprovalFacts: () => null,
    taskApprovalFacts: () => null,
    authentication: refuse,
    localLogins: async () => new Set(),
    askSignInAgain() {},
    execution: refuse,
    materialization: refuse,
    temporaryFiles: refuse,
  };
  capabilities.connect(ports);
  // Changes the connected object in place, so later replacements build on earlier ones and a port
  // left out keeps its present behaviour.
  return (own: Partial<ChatCapabilityPorts>) => void Object.assign(ports, own);
}
