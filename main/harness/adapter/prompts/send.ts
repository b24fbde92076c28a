import type { HarnessSessionBinding } from '../../../contracts/harness/bindings.ts';
import {
  OpenCodeHarnessError,
  toOpenCodeHarnessError,
  type HarnessErrorCode,
} from '../../../contracts/harness/failures.ts';
import { INTERNAL_SESSION_AGENTS, internalSessionAgent } from '../../../contracts/harness/internal-agents.ts';
import type { HarnessMessage } from '../../../contracts/harness/messages.ts';
import {
  PrivateAttachmentSchema,
  PromptAuthorizationSchema,
} from '../../../contracts/harness/private-records.ts';
import {
  PromptContentSchema,
  SendHarnessPromptRequestSchema,
  type SendHarnessPromptRequest,
} from '../../../contracts/harness/prompts.ts';
import type { TransportPrompt } from '../../engine-transport.ts';
import { defined } from '../../projection/fields.ts';
import { saveActivity, saveState } from '../chat-state.ts';
import type { AdapterContext } from '../context.ts';
import { assertVersions } from '../guards.ts';
import { newestMessages, toMessage } from '../messages.ts';

type Request = SendHarnessPromptRequest;

/** These tell the caller more than "not sent", and promise the same. */
const NOT_SENT: ReadonlySet<HarnessErrorCode> = new Set([
  'connector_not_ready',
  'model_not_ready',
  'project_folder_missing',
  'skill_not_ready',
  'runtime_rotated',
]);

/** The engine is asked at most once, and the failure's code says whether the prompt can have reached it. */
export async function sendPrompt(context: AdapterContext, input: unknown): Promise<HarnessMessage> {
  let dispatched = false;
  try {
    const request = SendHarnessPromptRequestSchema.parse(input);
    return await context.sends.sending(request.sessionId, async () => {
      assertVersions(context.options);
      const binding = await context.bindings.require(request.sessionId);
      context.accounting.reconcile(request.sessionId);
      const prompt = await prepare(context, binding, request);
      dispatched = true;
      const message = await dispatch(context, binding, prompt);
      if (request.delivery !== 'resume') await recordAdmission(context, request, message);
      return message;
    });
  } catch (error) {
    context.report('sendPrompt', error);
    const { code, correlationId } = toOpenCodeHarnessError(error);
    if (!dispatched)
      throw new OpenCodeHarnessError(NOT_SENT.has(code) ? code : 'prompt_not_admitted', correlationId);
    // The relay sends again after "runtime_rotated", which must never repeat a prompt that the engine has.
    throw new OpenCodeHarnessError(code === 'runtime_rotated' ? 'harness_unavailable' : code, correlationId);
  }
}

async function prepare(
  context: AdapterContext,
  binding: HarnessSessionBinding,
  request: Request,
): Promise<TransportPrompt> {
  const { sessionId, organizationId } = binding;
  const { selectedModelId, skillSelections, connectorServerIds, delivery, quotaRecoveryMessageId, note } =
    request;
  // Beside the question to the backend. What fails here is told after what the policy refuses.
  const resolved = Promise.all([
    folderOf(context, binding),
    resolveFiles(context, binding, request),
    agentFor(context, binding, request.selectedAgent),
  ]);
  resolved.catch(() => undefined);
  const { skills, ...model } = PromptAuthorizationSchema.parse(
    await context.options.promptPolicy.authorize({
      sessionId,
      organizationId,
      selectedModelId,
      skillSelections,
      connectorServerIds,
    }),
  );
  const [directory, files, agent] = await resolved;
  return {
    sessionId,
    messageId: request.messageId ?? null,
    text: request.text,
    model,
    directory,
    files,
    agent,
    variant: request.modelVariant,
    ...defined({ delivery, quotaRecoveryMessageId, note, skills: skills?.length ? skills : undefined }),
  };
}

/** Where the member's folder is now. Undefined for one of the runtime's own, which never moves. */
async function folderOf(
  { options }: AdapterContext,
  { sessionId, organizationId, workspaceHandleId }: HarnessSessionBinding,
): Promise<string | undefined> {
  if (workspaceHandleId === null) return undefined;
  try {
    const folder = { sessionId, organizationId, workspaceHandleId };
    return (await options.workspaceResolver.resolve(folder)).directory;
  } catch (error) {
    if (toOpenCodeHarnessError(error).code !== 'not_found') throw error;
    throw new OpenCodeHarnessError('project_folder_missing');
  }
}

async function resolveFiles(
  { options }: AdapterContext,
  { sessionId, organizationId, workspaceHandleId }: HarnessSessionBinding,
  { attachmentHandleIds, workspaceReferenceIds }: Request,
) {
  const files = await Promise.all([
    ...attachmentHandleIds.map((attachmentHandleId) =>
      options.attachments.resolveInput({ sessionId, organizationId, attachmentHandleId }),
    ),
    ...workspaceReferenceIds.map(async (referenceId) => {
      if (workspaceHandleId === null) throw new OpenCodeHarnessError('permission_denied');
      const reference = { organizationId, workspaceHandleId, referenceId };
      const { uri, mimeType, displayName, byteSize } = await options.workspaceReferences.resolve(reference);
      return { uri, mimeType, displayName, byteSize };
    }),
  ]);
  return files.map((file) => PrivateAttachmentSchema.parse(file));
}

/** An internal chat runs its own agent and no other chat does; a child chat stays with the agent it has. */
async function agentFor(
  context: AdapterContext,
  binding: HarnessSessionBinding,
  selected: string | null,
): Promise<string | null> {
  const own = internalSessionAgent(binding);
  if (own ? selected !== own : INTERNAL_SESSION_AGENTS.includes(selected ?? '')) {
    throw new OpenCodeHarnessError('permission_denied');
  }
  if (selected !== null || binding.parentSessionId === null) return selected;
  const [latest] = await newestMessages(context, binding.sessionId, 1);
  // A summary is written by an agent of the engine's own, which cannot take a prompt.
  return latest?.summary ? null : (latest?.agentName ?? null);
}

async function dispatch(context: AdapterContext, binding: HarnessSessionBinding, prompt: TransportPrompt) {
  const steers = prompt.delivery === 'steer';
  if (steers) context.turns.markSteered(binding.sessionId, true);
  try {
    return await toMessage(context, binding, await context.transport.sendPrompt(prompt));
  } catch (error) {
    if (steers) context.turns.markSteered(binding.sessionId, false);
    throw error;
  }
}

/** The prompt stands whatever fails here; reporting a failure would make the member send it twice. */
async function recordAdmission(context: AdapterContext, request: Request, message: HarnessMessage) {
  const { turns, options } = context;
  const { schemaVersion, sessionId } = request;
  const report = (error: unknown) => context.report('sendPrompt', error);
  turns.accept(sessionId, message.id);
  const content = PromptContentSchema.parse(request);
  await options.promptSnapshots
    .save({ schemaVersion, sessionId, messageId: message.id, ...content })
    .catch(report);
  await saveActivity(context, message).catch(report);
  // A turn that failed at once may have ended already.
  const onlyIf = () => !turns.hasEnded(sessionId, message.id);
  await saveState(context, sessionId, 'running', { onlyIf }).catch(report);
}
