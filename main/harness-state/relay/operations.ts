/*
 * Maps each relay operation name to the work it does, split into folder operations that need only
 * the application and all others, which also get the facade, provider accounts and usage. The
 * handlers expect requests that have already been parsed and leave their answers unchecked, since
 * the dispatcher does both. Operations that set the agent to work are wrapped in a membership
 * check that runs first. The handler tables are typed from the contract, so an operation added
 * there without a handler does not compile.
 */
import type { HarnessRelayOperations } from '../../contracts/ipc/harness-relay-operations.ts';
import type { UsageQuotaSnapshot } from '../../contracts/usage/quota.ts';
import type { OpenCodeHarnessAdapter } from '../../harness/adapter.ts';
import type { ProviderAccounts } from '../client/provider-accounts.ts';
import type { DesktopPrivateHarnessApplication } from '../private/application.ts';

/** The member's weekly usage. */
export interface UsageQuotas {
  /**
   * What is known now, without a call. The relay puts it into context events as they pass, where
   * it cannot wait for a refresh.
   */
  readonly snapshot: UsageQuotaSnapshot | undefined;
  refresh(force: boolean): Promise<UsageQuotaSnapshot | undefined>;
  /**
   * Resolving means the message may go, and a refusal comes as a rejection.
   */
  assertMessageAllowed(modelId: string, isRecovery: boolean): Promise<void>;
}

/** A task's chat is created under an id that its launch fixed in advance. */
export type SessionCreation = Parameters<OpenCodeHarnessAdapter['createSession']>[1];

export interface OperationContext {
  /**
   * Belongs to one connection. On a retry the dispatcher passes a context with a new facade, so a
   * handler must not keep this one beyond its call.
   */
  readonly facade: OpenCodeHarnessAdapter;
  readonly application: DesktopPrivateHarnessApplication;
  readonly providers: ProviderAccounts;
  readonly quotas: UsageQuotas;
  /**
   * Is undefined unless the caller of the relay gave one, and only sessions.create reads it.
   */
  readonly creation: SessionCreation;
}

export type Handler<Request> = (request: Request, context: OperationContext) => Promise<unknown>;
/**
 * The request type is whatever the contract's parser returns, so handler and parser cannot drift
 * apart.
 */
type RequestOf<Name extends keyof HarnessRelayOperations> = ReturnType<
  HarnessRelayOperations[Name]['request']
>;

/**
 * Taking a name out of this union moves it from the local table to the engine's, and both tables
 * then fail to compile until the handler has moved too.
 */
type FolderOperation = `workspaces.${'save' | 'lifecycle' | 'pinned' | 'reorder'}`;
type Handlers = {
  readonly [Name in Exclude<keyof HarnessRelayOperations, FolderOperation>]: Handler<RequestOf<Name>>;
};

export type LocalHandler<Request> = (
  request: Request,
  application: DesktopPrivateHarnessApplication,
) => Promise<unknown>;

/** What a member does to the folders of the chat list needs no engine. */
export const LOCAL_HANDLERS: {
  readonly [Name in FolderOperation]: LocalHandler<RequestOf<Name>>;
} = {
  'workspaces.save': (request, application) => application.saveWorkspace(request),
  'workspaces.lifecycle': (request, application) => application.setWorkspaceLifecycle(request),
  'workspaces.pinned': (request, application) => application.setWorkspacePinned(request),
  'workspaces.reorder': (request, application) => application.reorderWorkspace(request),
};

/** For whatever makes the agent work: only a member of the chat's project may. */
function asMember<Request extends { readonly sessionId: string }>(
  handle: Handler<Request>,
): Handler<Request> {
  // The check is awaited before the handler starts, so a rejection leaves the engine untouched.
  // Being async also turns a synchronous throw of the handler into a rejection, which the
  // dispatcher's retry depends on.
  return async (request, context) => {
    await context.application.prepareSessionPrompt(request.sessionId);
    return handle(request, context);
  };
}

/** What each other relay operation does once its request has passed. The parsers stand in the contract's table. */
export const RELAY_HANDLERS: Handlers = {
  'providers.list': (_, { providers }) => providers.list(),
  'providers.connect': ({ providerId }, { providers }) => providers.connect(providerId),
  'providers.disconnect': ({ providerId }, { providers }) => providers.disconnect(providerId),
  'approvals.list': async ({ sessionId }, { facade }) => ({
    ok: true,
    value: await facade.listApprovals({ schemaVersion: 1, sessionId }),
  }),
  'capabilities.get': (request, { facade }) => {
    // The whole request may be absent. An absent request or option passes undefined to the facade,
    // while false is kept and passed as { includeModelOptions: false }.
    const includeModelOptions = request?.includeModelOptions;
    return facade.getCapabilities(includeModelOptions === undefined ? undefined : { includeModelOptions });
  },
  'workspaces.list': (request, { facade }) => facade.listWorkspaces(request),
  'sessions.list': (request, { facade }) => facade.listSessions(request),
  'sessions.create': async (request, { facade, application, creation }) => {
    // The application prepares the request first, and what it returns, not the member's own
    // request, is what the engine is given.
    const chat = await facade.createSession(await application.prepareSessionCreation(request), creation);
    // The chat exists by now. A failure to record it is dropped, because rejecting would tell the
    // member that nothing was created and invite a second one.
    await application.recordSessionCreation(chat.id).catch(() => undefined);
    return chat;
  },
  'sessions.rename': (request, { facade }) => facade.renameSession(request),
  'sessions.lifecycle': (request, { facade }) => facade.setSessionLifecycle(request),
  'sessions.delete': (request, { facade }) => facade.deleteSession(request),
  'sessions.fork': asMember(async (request, { facade, application }) => {
    const fork = await facade.forkSession(request);
    // The source chat is named as well, so the record can tie the fork to it. As with a new chat,
    // a failed record does not undo the fork.
    await application.recordSessionCreation(fork.id, request.sessionId).catch(() => undefined);
    return fork;
  }),
  'sessions.revert': (request, { facade }) => facade.revertSession(request),
  'sessions.unrevert': (request, { facade }) => facade.unrevertSession(request),
  'sessions.export': (request, { facade }) => facade.exportSession(request),
  'messages.list': (request, { facade }) => facade.listMessages(request),
  'messages.restore': (request, { facade }) => facade.restorePrompt(request),
  'messages.send': asMember(async (request, { facade, quotas }) => {
    // Must come before the send, since a prompt cannot be taken back once the engine has it. The
    // mere presence of a recovery message id marks the send as a recovery. When the dispatcher
    // retries, usage is checked again.
    await quotas.assertMessageAllowed(request.selectedModelId, request.quotaRecoveryMessageId !== undefined);
    return facade.sendPrompt(request);
  }),
  'messages.cancel': (request, { facade }) => facade.cancelPrompt(request),
  'sessions.compact': asMember((request, { facade }) => facade.compactSession(request)),
  'context.get': async (request, { facade, quotas }) => {
    // Forced only when the request says true, so an absent flag counts as false. This is awaited
    // before the usage is read, and a rejection fails the whole operation.
    const quotaSnapshot = await quotas.refresh(request.refreshQuotas === true);
    // Without a snapshot the property is left out entirely instead of being set to undefined.
    return { ...(await facade.getContextUsage(request)), ...(quotaSnapshot && { quotaSnapshot }) };
  },
  'todos.get': (request, { facade }) => facade.getTodos(request),
  'questions.list': (request, { facade }) => facade.listQuestions(request),
  'questions.respond': asMember((request, { facade }) => facade.respondToQuestion(request)),
  'questions.reject': asMember((request, { facade }) => facade.rejectQuestion(request)),
  'approvals.respond': asMember((request, { facade }) => facade.respondToApproval(request)),
  'workspace-references.search': (request, { facade }) => facade.searchWorkspaceReferences(request),
};
