import type { SessionStatus } from '../../main/contracts/engine/parts.ts';
import type { Agent } from '../agents.ts';
import type { Instance } from '../instances/instances.ts';
import type { Interactions } from '../permissions/interactions.ts';
import type { Chat } from '../sessions/chat.ts';
import type { Reverts } from '../sessions/reverts.ts';
import type { Sessions } from '../sessions/sessions.ts';
import type { ToolOutputs } from '../tools/output.ts';
import type { Toolbox } from '../tools/toolbox.ts';

/** What all turns share. */
export interface TurnServices {
  readonly sessions: Sessions;
  readonly reverts: Reverts;
  readonly agents: ReadonlyMap<string, Agent>;
  readonly toolbox: Toolbox;
  readonly outputs: ToolOutputs;
  readonly interactions: Interactions;
  readonly maxImageBase64Bytes: number;
}

/** A chat at work, from "busy" to "idle". */
export interface Turn extends TurnServices {
  readonly chat: Chat;
  readonly instance: Instance;
  readonly signal: AbortSignal;
  /** Resolves once the files are kept as they were before the newest prompt. No tool runs earlier. */
  readonly filesKept: () => Promise<void>;
  /** What the model wrote in calls that could not be understood, by call id: the chat keeps only what was wrong. */
  readonly misunderstood: Map<string, string>;
  setStatus(status: SessionStatus): void;
}
