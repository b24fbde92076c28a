/*
 * Builds the one context object that the adapter's operations share. Engine reads go through the
 * transport, and the events of prompt attribution and accounting leave through a single publisher.
 * Two of the parts need the finished context, so they get callbacks that look it up when called,
 * and must not call them while they are being constructed. Failures caught here are passed to the
 * options' callbacks and do not stop the assembly.
 */
import { observeOpenCodeFailure } from '../../contracts/harness/failures.ts';
import { HarnessMessageIdSchema } from '../../contracts/harness/identifiers.ts';
import { BoundedSet } from '../../contracts/values/recent-map.ts';
import { PersistentContextAccounting } from '../accounting/context-accounting.ts';
import { ComputerUseConsent } from '../approvals/computer-use.ts';
import { ToolApprovalWaits } from '../approvals/waits.ts';
import type { OpenCodeHarnessAdapterOptions } from '../ports.ts';
import { publishApprovalEvent } from './approval-operations.ts';
import { ChatBindings } from './bindings.ts';
import { SendFence } from './chats/send-fence.ts';
import type { AdapterContext } from './context.ts';
import { PromptAttribution } from './events/attribution.ts';
import { harnessEvent } from './events/harness-event.ts';
import { PartObservations } from './events/observations.ts';
import { EventPublisher } from './events/publisher.ts';
import { Turns } from './events/turns.ts';
import { notify } from './guards.ts';
import { listAllTransportMessages } from './messages.ts';
import { SessionQuestions } from './questions/session-questions.ts';

const MAX_OBSERVED_SESSIONS = 64;

export function assembleContext(
  options: OpenCodeHarnessAdapterOptions,
  eventLifetime: AdapterContext['eventLifetime'],
): AdapterContext {
  const { transport } = options;
  const report: AdapterContext['report'] = (operation, error) =>
    observeOpenCodeFailure(options.onFailure, operation, error);
  const approvalDiagnostic: AdapterContext['approvalDiagnostic'] = (diagnostic) =>
    notify(options.onApprovalDiagnostic, diagnostic);
  const bindings = new ChatBindings(options.organizationId, options.bindings);
  const observations = new PartObservations();
  const events = new EventPublisher(bindings, observations, options.eventScheduler);
  const attribution = new PromptAttribution({
    publish: (event) => events.publish(event),
    readPrompt: async (sessionId, messageId) => {
      // Taken before the first await, so that pumpLasts() can tell after the reads whether the
      // event lifetime that asked is still the current one.
      const pumpLasts = eventLifetime();
      const message = await transport.getMessage({ sessionId, messageId });
      const isAnswer =
        message.id === messageId && message.sessionId === sessionId && message.role === 'assistant';
      // The lifetime is checked last because the binding lookup takes time as well. For a bound
      // chat, the assistant message msg_x with parent msg_1 gives msg_1; a user message, an
      // unbound chat or an ended lifetime gives null.
      const isWanted = isAnswer && (await bindings.find(sessionId)) !== null && pumpLasts();
      return isWanted ? HarnessMessageIdSchema.nullable().parse(message.parentMessageId) : null;
    },
  });
  const context: AdapterContext = {
    options,
    transport,
    bindings,
    events,
    observations,
    attribution,
    turns: new Turns(attribution),
    questions: new SessionQuestions(options.pendingQuestions),
    toolApprovals: new ToolApprovalWaits({
      // `context` is read when an event is emitted. While this literal is being evaluated the
      // constant is still unassigned, and reading it would throw a ReferenceError.
      emit: (event) => publishApprovalEvent(context, event),
      persistentStore: options.persistentApprovals,
      diagnostic: approvalDiagnostic,
      now: () => Date.parse(options.clock.now()),
      promptId: (sessionId) => context.turns.promptId(sessionId),
    }),
    computerUse: new ComputerUseConsent(),
    accounting: new PersistentContextAccounting({
      store: options.accountingStore,
      load: (sessionId) => listAllTransportMessages(context, sessionId),
      loadMessage: (sessionId, messageId) => transport.getMessage({ sessionId, messageId }),
      models: (sessionId) =>
        transport.modelUsageFacts({ sessionId }).catch((error: unknown) => {
          // A failed lookup is reported and then counts as an empty list of facts, so the
          // accounting gets a value instead of a rejection.
          report('modelUsageFacts', error);
          return [];
        }),
      changed: (usage) => events.publish(harnessEvent({ kind: 'context.updated', usage })),
      failed: (error) => report('contextAccounting', error),
    }),
    sends: new SendFence(),
    restingStates: new Map(),
    observedSessions: new BoundedSet(MAX_OBSERVED_SESSIONS),
    eventLifetime,
    report,
    approvalDiagnostic,
  };
  return context;
}
