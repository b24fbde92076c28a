import type { PlainRecord } from '../../contracts/values/records.ts';
import type { PlanAuthorizeDecision, PlanEnvironment, PlanTools } from '../runners/runner.ts';

const FAILURES = {
  scope_mismatch: 'The plan chat belongs to another organization.',
  closed: "The plan chat's Ostrel tools were closed.",
  unavailable: "Ostrel's tools are not ready. Try again in a moment.",
} as const;

export class PlanToolHostError extends Error {
  override readonly name = 'PlanToolHostError';
  readonly code: keyof typeof FAILURES;

  constructor(code: keyof typeof FAILURES) {
    super(FAILURES[code]);
    this.code = code;
  }
}

export interface PlanToolSessionRequest {
  readonly organizationId: string;
  readonly sessionId: string;
  readonly directory: string;
}

/** What the host knows of a call beyond the answer that the agent gets. */
export interface PlanToolEvent {
  readonly callId: string;
  readonly tool: string;
  readonly title: string;
  readonly metadata: PlainRecord;
}

export interface PlanBuiltInCall {
  readonly callId: string;
  readonly toolName: string;
  readonly input: unknown;
  readonly messageId: string;
}

export interface PlanSessionShell {
  readonly environment: PlanEnvironment;
  readonly windowsBash: string | null;
}

export interface PlanShellEnvironment {
  readonly environment: PlanEnvironment;
  readonly readableRoots: readonly string[];
  readonly writableRoots: readonly string[];
}

export interface PlanPolicyRoots {
  readonly protectedRoots: readonly string[];
  readonly readOnlyRoots: readonly string[];
  readonly scratchRoots: readonly string[];
}

/** One turn's access to the product's tools and tool policy. */
export interface PlanToolSession extends PlanTools {
  readonly policyRoots: PlanPolicyRoots;
  /** The tool "bash" keeps commands to their places, whatever the agent's own sandbox does. */
  readonly confinesCommands: boolean;
  systemPromptSections(signal: AbortSignal): Promise<string>;
  authorizeBuiltInTool(call: PlanBuiltInCall, signal: AbortSignal): Promise<PlanAuthorizeDecision>;
  shellEnvironment(path: string | undefined, signal: AbortSignal): Promise<PlanShellEnvironment>;
  /** From now on the session offers the tool "bash", and refuses commands of the agent's own tool. */
  useShell(shell: PlanSessionShell): void;
  /** Returns the function that unsubscribes, as `onToolProgress` does. */
  onToolResult(listener: (event: PlanToolEvent) => void): () => void;
  onToolProgress(listener: (event: PlanToolEvent) => void): () => void;
  prepareMessage(
    message: { readonly messageId: string; readonly text: string },
    signal: AbortSignal,
  ): Promise<void>;
  beginTurn(turn: { readonly messageId: string }): void;
  close(): Promise<void>;
}
