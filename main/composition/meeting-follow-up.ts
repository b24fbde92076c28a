/*
 * Connects the meeting follow-up to the parts of the application it acts through: the harness
 * relay for the summary chat, cloud collaboration for automations, and the engine's status. They
 * are handed over mostly as callbacks, so that the signed-in scope and the meetings service are
 * looked up when needed. Chat operations share one `invoke`, which checks the scope before it
 * sends and turns a refusal into an error. Automations are listed, narrowed, admitted and checked,
 * and those that started are reported to product sync.
 */
import { stat } from 'node:fs/promises';
import { z } from 'zod';
import { signedInScope, whileSameMember } from '../cloud/session.ts';
import { scopesEqual, type LocalDataScope } from '../contracts/cloud/local-data.ts';
import { HarnessMessageSchema } from '../contracts/harness/messages.ts';
import { HarnessSessionSchema } from '../contracts/harness/sessions.ts';
import type { ProductHarnessRelayRequest } from '../contracts/ipc/harness-relay.ts';
import { folderRefusalOf } from '../contracts/product-api/projects/refusals.ts';
import type { ManagedDesktopHarnessCatalog } from '../governance/catalogue.ts';
import { relayRequest, type HarnessRelay } from '../ipc/harness-services.ts';
import {
  admitAfterMeetingAutomations,
  checkedMeeting,
  MeetingFollowUp,
  MeetingSummaryChatError,
  MeetingSummaryRelayError,
  type FollowUpOptions,
  type SummaryChatPorts,
} from '../meetings/follow-up.ts';
import type { MeetingsService } from '../meetings/service.ts';
import { deadlineSignal } from '../support/deadline.ts';
import type { Automations } from './automations.ts';
import type { ApplicationContext } from './context.ts';
import { textPrompt } from './relay-value.ts';

/**
 * Thirty seconds for the catalogue load in `defaultModelId`, whose caller passes no signal that
 * could end it.
 */
const CATALOG_TIMEOUT_MS = 30_000;

interface FollowUpNeeds extends Pick<FollowUpOptions, 'locale' | 'diagnostics'> {
  readonly agents: {
    readonly catalog: ManagedDesktopHarnessCatalog;
    readonly harness: { readonly relay: HarnessRelay };
    readonly automations: Pick<Automations, 'runCheck'>;
  };
  /**
   * A function and not the service itself, because the answer is null before the meetings runtime
   * has started and again once it stops.
   */
  readonly service: () => MeetingsService | null;
}

/** The summary chat and the automations that follow a transcribed meeting. */
export function createFollowUp(context: ApplicationContext, needs: FollowUpNeeds): MeetingFollowUp {
  const { engine } = context;
  const { localData } = context.cloud;
  return new MeetingFollowUp({
    summaries: needs.service,
    localData,
    locale: needs.locale,
    summaryChat: (scope) => summaryChatPorts(context, needs, scope),
    admitAfterMeeting: afterMeetingAdmission(context, needs),
    engine: {
      // Open local data comes first: without it there is no scope to ask the engine about. An
      // engine that is ready for another scope does not count.
      ready: () => localData.access !== null && engine.isReadyForScope(localData.access.scope),
      subscribe: (listener) => engine.subscribeStatus(listener),
    },
    subscribeEndedTurns: (listener) =>
      needs.agents.harness.relay.subscribe((event) => {
        // A deletion is passed on as an end too, so that a listener waiting for a turn is not left
        // waiting once its chat is gone.
        if (event.kind === 'execution.finished' || event.kind === 'session.deleted')
          listener(event.sessionId);
      }),
    diagnostics: needs.diagnostics,
  });
}

/** Everything goes through the window's relay, so that the prompt passes the same checks as the member's own. */
function summaryChatPorts(
  { cloud, product }: ApplicationContext,
  { agents }: FollowUpNeeds,
  scope: LocalDataScope,
): SummaryChatPorts {
  const invoke = async (operation: ProductHarnessRelayRequest['operation'], fields: object) => {
    // Compared on each call and not once when the ports are made, because a summary takes several
    // requests and the member may sign out or switch between them.
    if (!scopesEqual(cloud.localData.access?.scope ?? null, scope)) {
      throw new MeetingSummaryChatError('signed_out');
    }
    const response = await agents.harness.relay.invoke(
      relayRequest(operation, { schemaVersion: 1, ...fields }),
    );
    // The relay returns a refusal as a value. The thrown error keeps its code, by which
    // `lastMessage` tells a deleted chat from other failures.
    if (!response.ok) throw new MeetingSummaryRelayError(response.error);
    return response.value;
  };
  /** Null when the chat has been deleted. */
  const lastMessage = async (sessionId: string) => {
    try {
      // With no message to read before, a limit of one gives the latest. An empty array means that
      // the chat exists but holds nothing yet.
      const messages = await invoke('messages.list', { sessionId, beforeMessageId: null, limit: 1 });
      return z.array(HarnessMessageSchema).parse(messages);
    } catch (error) {
      // Signing out, other refusals and messages that do not parse are rethrown, so that none of
      // them is taken for a deleted chat.
      if (error instanceof MeetingSummaryRelayError && error.code === 'not-found') return null;
      throw error;
    }
  };
  return {
    privateProjectId: () => cloud.projectDirectory.privateProjectId(),
    async defaultModelId() {
      const catalog = await agents.catalog.loadResolvedCatalog(scope, deadlineSignal(CATALOG_TIMEOUT_MS));
      const { selectedModelId, modelDefaults } = catalog.effectiveConfiguration;
      // The default applies just when nothing is selected.
      return selectedModelId ?? modelDefaults.defaultModelId;
    },
    async createChat(projectId, title) {
      const { organizationId } = scope;
      const chat = { organizationId, taskId: null, workspaceHandleId: null, parentSessionId: null };
      const { id } = HarnessSessionSchema.parse(
        await invoke('sessions.create', { ...chat, projectId, title }),
      );
      // The engine names a chat after its first prompt unless it was renamed. The summary can do without its title.
      await invoke('sessions.rename', { sessionId: id, title }).catch(() => undefined);
      return id;
    },
    // Has three answers: null for a deleted chat, false for an empty one and true once a message
    // is there.
    hasMessages: async (sessionId) => {
      const last = await lastMessage(sessionId);
      return last && last.length > 0;
    },
    // A last message from the user means that the reply has not begun, and a streaming one that it
    // has not ended. A deleted or empty chat leaves `last` undefined and counts as not working.
    async isWorking(sessionId) {
      const [last] = (await lastMessage(sessionId)) ?? [];
      return last !== undefined && (last.role === 'user' || last.state === 'streaming');
    },
    // The file must have changed at or after the meeting's end, or its start when no end is
    // recorded. For an end at 10:00, a file from 09:30 gives false and one from 10:05 gives true.
    // A failing `stat` rejects instead of giving false.
    async isWritten({ summaryPath, endedAt, startedAt }) {
      const projectId = cloud.projectDirectory.privateProjectId();
      if (projectId === null) return false;
      const file = await product.projectFileLocation(projectId, summaryPath.split('/'));
      // A file that is not downloaded counts as written, without a look at its time. Other
      // refusals count as not written.
      if (!file.ok) return folderRefusalOf(file.message) === 'notDownloaded';
      // An earlier recording of the same event may have left one.
      return (await stat(file.value)).mtimeMs >= Date.parse(endedAt ?? startedAt);
    },
    async send(sessionId, text, selectedModelId) {
      await invoke('messages.send', textPrompt({ sessionId, text, selectedModelId }));
    },
  };
}

function afterMeetingAdmission(
  { cloud: { cloud, session }, product }: ApplicationContext,
  { agents, service }: FollowUpNeeds,
): FollowUpOptions['admitAfterMeeting'] {
  return async (scope, meeting, only) => {
    // A failure, unlike an empty list, makes the follow-up try again later.
    if (!scopesEqual(signedInScope(session.snapshot), scope)) throw new MeetingSummaryChatError('signed_out');
    const { accountId: userId, organizationId } = scope;
    const all = await cloud.collaboration.listTaskRecurrences(organizationId);
    // Without `only`, each listed recurrence is put forward; with it, just those whose ids it
    // holds, so an empty `only` puts forward none.
    const admissions = await admitAfterMeetingAutomations(meeting, {
      userId,
      organizationId,
      automations: all.filter(({ id }) => only?.includes(id) ?? true),
      cloud: cloud.collaboration,
      async runCheck({ projectId }, state, details) {
        // Read when the check asks for it, with the meeting looked up anew. If the lookup gives
        // nothing, the check gets an empty transcript.
        const transcript = async (signal: AbortSignal) =>
          checkedMeeting(service, scope, meeting.id)?.transcript(signal) ?? [];
        const due = { scope, state, projectId, now: Date.now(), meeting: { details, transcript } };
        // Nothing aborts this fresh controller, so the signal to follow is the one that
        // `whileSameMember` hands on.
        return whileSameMember(session, new AbortController().signal, (signal) =>
          agents.automations.runCheck(due, signal),
        );
      },
    });
    // Other outcomes have no instance to report: one started as `i1` and one not started give
    // `['i1']`.
    const taskIds = admissions.flatMap((one) => (one.outcome === 'started' ? [one.instanceId] : []));
    if (taskIds.length > 0)
      void product.productSync.committed('automation', scope, { taskIds, workflowIds: [] });
    // Returned without waiting for the sync, so a slow one does not hold up the follow-up.
    return admissions;
  };
}
