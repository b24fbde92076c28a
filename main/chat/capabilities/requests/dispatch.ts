/*
 * Routes each chat request to the function or port that answers it. answerChatRequest first checks
 * that the catalogue belongs to the scope, then handles the actions that need no bound chat; the
 * others pass assertLive and go on to answerBoundRequest. Failures are not caught here, so a
 * thrown error or rejection reaches the caller.
 */
import { accessSearchCheckpoint } from '../../usage/search-checkpoints.ts';
import { assertLive, type ChatCall } from '../call.ts';
import { activeAccess } from '../chats.ts';
import type { ChatRequest } from '../ports.ts';
import { assertOwnCatalogue, catalogueStamp } from '../selections.ts';
import { relayApproval } from './approvals.ts';
import { authenticateConnector, executeConnectorTool, materializeResult } from './connectors.ts';
import { chatContext } from './context.ts';
import { loadConnectors, loadToolsets, resolveConnectors, searchCapabilities } from './discovery.ts';
import { fetchProjectFiles, listProjectFiles } from './project-files.ts';
import { noteSkillRead, openSkill } from './skills.ts';
import { recordSubagentWork, registerSubagent } from './subagents.ts';

/**
 * Handed on to the connector handlers; the dispatcher itself never calls it.
 */
type Authorize = () => Promise<void>;

/** These only read the catalogue and the chat's own selections, so the chat need not be bound yet. */
type UnboundAction = 'context' | 'search' | 'resolve_connectors' | 'load_connectors' | 'skill' | 'skill.read';

export async function answerChatRequest(
  call: ChatCall,
  request: ChatRequest,
  authorize: Authorize,
): Promise<unknown> {
  // Runs before the switch, so that the actions without a bound chat are covered by this check
  // too.
  assertOwnCatalogue(call.scope, call.catalog);
  switch (request.action) {
    case 'context':
      return chatContext(call, request.epoch);
    case 'search':
      return searchCapabilities(call, request);
    case 'resolve_connectors':
      return resolveConnectors(call, request);
    case 'load_connectors':
      return loadConnectors(call, request.ids);
    case 'skill':
      return openSkill(call, request);
    case 'skill.read':
      return noteSkillRead(call, request);
    default:
      // Awaited before the second switch, so that a failed check stops the request before a port
      // or handler has done anything.
      await assertLive(call);
      return answerBoundRequest(call, request, authorize);
  }
}

/**
 * The Exclude keeps both switches in step: an action listed in UnboundAction but not handled in
 * the first switch fails to type-check where this function is called.
 */
async function answerBoundRequest(
  call: ChatCall,
  request: Exclude<ChatRequest, { action: UnboundAction }>,
  authorize: Authorize,
): Promise<unknown> {
  const { ports, scope, sessionId, signal } = call;
  switch (request.action) {
    case 'load_capabilities':
      return loadToolsets(call, request.ids);
    case 'local_search.progress':
      // The port's result is dropped; only a failure changes the answer.
      await ports.searchProgress(scope, request, signal);
      return { observed: true };
    case 'local_search.checkpoint':
      return accessSearchCheckpoint(
        activeAccess(call.localData, scope),
        request,
        catalogueStamp(call.catalog),
        call.now(),
      );
    case 'chat.message': {
      const message = { fromSessionId: sessionId, toSessionId: request.targetSessionId, text: request.text };
      return ports.chatMessage(scope, message);
    }
    case 'decision.ask':
      return ports.decider.ask(scope, request, signal);
    case 'advisor.ask':
      return ports.advisor.ask(scope, request, signal);
    case 'project_files.list':
      return listProjectFiles(call);
    case 'project_files.fetch':
      return fetchProjectFiles(call, request.paths);
    case 'chat.sessions':
      return { sessions: await ports.chatSessions(scope, sessionId) };
    case 'chat.history':
      // A missing history is answered as null, which stays distinct from an empty list.
      return { messages: (await ports.planChatHistory(scope, sessionId)) ?? null };
    case 'session.files': {
      const { root, directory } = await ports.temporaryFiles(scope, sessionId, signal);
      // The chat may have ended while the port was working, so it is checked again before the
      // paths are given out.
      await assertLive(call);
      return { root, directory };
    }
    case 'connector.materialize':
      return materializeResult(call, request);
    case 'connector.execute':
      return executeConnectorTool(call, request, authorize);
    case 'connector.authenticate':
      return authenticateConnector(call, request.connectorId, authorize);
    case 'subagent.work':
      return recordSubagentWork(call, request.work);
    case 'subagent.register':
      return registerSubagent(call, request);
    default:
      // An action without a case above lands here, so a new action needs its own case unless it is
      // an approval.
      return relayApproval(call, request);
  }
}
