import type { FailureObserver } from '../../contracts/harness/failures.ts';
import type { HarnessSessionState } from '../../contracts/harness/sessions.ts';
import type { PersistentContextAccounting } from '../accounting/context-accounting.ts';
import type { ComputerUseConsent } from '../approvals/computer-use.ts';
import type { ToolApprovalWaits } from '../approvals/waits.ts';
import type { OpenCodeTransport } from '../engine-transport.ts';
import type { ApprovalDiagnostic, OpenCodeHarnessAdapterOptions } from '../ports.ts';
import type { ChatBindings } from './bindings.ts';
import type { SendFence } from './chats/send-fence.ts';
import type { PromptAttribution } from './events/attribution.ts';
import type { PartObservations } from './events/observations.ts';
import type { EventPublisher } from './events/publisher.ts';
import type { Turns } from './events/turns.ts';
import type { SessionQuestions } from './questions/session-questions.ts';

/** What the operations of one adapter share. All of it ends with the engine generation. */
export interface AdapterContext {
  readonly options: OpenCodeHarnessAdapterOptions;
  readonly transport: OpenCodeTransport;
  readonly bindings: ChatBindings;
  readonly events: EventPublisher;
  readonly turns: Turns;
  readonly attribution: PromptAttribution;
  readonly observations: PartObservations;
  readonly questions: SessionQuestions;
  readonly toolApprovals: ToolApprovalWaits;
  readonly computerUse: ComputerUseConsent;
  readonly accounting: PersistentContextAccounting;
  readonly sends: SendFence;
  /** What state a chat was in when a card opened in it although no agent worked, as for a download by hand. */
  readonly restingStates: Map<string, HarnessSessionState>;
  /** The chats whose messages were read last; a reconnection rebuilds them first. */
  readonly observedSessions: Set<string>;
  /** Returns a check that holds while the event pump of this moment lasts. */
  readonly eventLifetime: () => () => boolean;
  readonly report: FailureObserver;
  readonly approvalDiagnostic: (diagnostic: ApprovalDiagnostic) => void;
}
