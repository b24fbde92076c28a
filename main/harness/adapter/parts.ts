/*
 * Turns one transport part into the validated record that a chat shows. toPart lets projectPart
 * choose the fields by part type, then redacts and parses the result, so the helpers return plain
 * objects and leave the final check to it. Tool parts are the largest case: a descriptor is looked
 * up first, and it decides how much of the call is shown and which cards and files it may carry.
 * Subagent parts also publish the child chat, so projecting a message has an effect beyond its
 * return value.
 */
import { LocalToolNameSchema } from '../../contracts/agents/tool-names.ts';
import { TEMPLATE_RUNTIME_TOOL_NAMES } from '../../contracts/agents/toolsets.ts';
import { QUESTION_TEXT_MAX_LENGTH } from '../../contracts/chat/question-text.ts';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import {
  HarnessMessagePartSchema,
  MAX_TOOL_ATTACHMENTS,
  type HarnessMessagePart,
  type HarnessToolState,
} from '../../contracts/harness/messages.ts';
import { PrivateLocationSchema } from '../../contracts/harness/private-records.ts';
import { isSuccessfulAssistantResponse } from '../../contracts/harness/responses.ts';
import { ToolDescriptorSchema, type ToolDescriptor } from '../../contracts/harness/tool-descriptor.ts';
import { redactCredentialLikeContent } from '../../contracts/safety/credentials.ts';
import { publicText } from '../../contracts/safety/public-text.ts';
import type {
  AttachmentDirection,
  ScriptToolCall,
  TransportMessage,
  TransportPart,
  TransportSubagentPart,
  TransportToolPart,
  TransportToolState,
} from '../engine-transport.ts';
import { defined } from '../projection/fields.ts';
import { toolFileUri } from '../projection/tool-files.ts';
import { findNativeOpenCodeTool, findProductOpenCodeTool } from '../projection/tool-lookup.ts';
import type { AdapterContext } from './context.ts';
import { sessionUpserted } from './events/harness-event.ts';
import { optionalTimestamp } from './session-records.ts';

/**
 * Stands in for the descriptor of a tool that no lookup knows, so that the call still has a valid
 * identity while toolPart withholds its details.
 */
const UNIDENTIFIED_TOOL: ToolDescriptor = {
  source: 'local',
  mcpServerId: null,
  mcpToolId: null,
  displayName: 'Tool activity',
};
/** The only local tools that a script can call. */
const SCRIPTABLE_TOOLS: ReadonlySet<string> = new Set(TEMPLATE_RUNTIME_TOOL_NAMES);

/**
 * Redaction runs before the parse, so the schema checks the text as it will be shown. A part that
 * the schema refuses throws here, and readablePart in messages.ts turns that error into a
 * placeholder.
 */
export async function toPart(
  context: AdapterContext,
  binding: HarnessSessionBinding,
  part: TransportPart,
  direction: AttachmentDirection,
): Promise<HarnessMessagePart> {
  const fields = await projectPart(context, binding, part, direction);
  return HarnessMessagePartSchema.parse(redactCredentialLikeContent({ id: part.id, ...fields }));
}

/** A chat's subagent works under it, in the same workspace. */
export function isChildOf(parent: HarnessSessionBinding, child: HarnessSessionBinding): boolean {
  // Both conditions must hold: a chat that names this parent but has another workspace handle is
  // not treated as its child. Two null handles count as the same workspace.
  return child.parentSessionId === parent.sessionId && child.workspaceHandleId === parent.workspaceHandleId;
}

async function projectPart(
  context: AdapterContext,
  binding: HarnessSessionBinding,
  part: TransportPart,
  direction: AttachmentDirection,
): Promise<object> {
  switch (part.type) {
    case 'text':
      return {
        kind: 'text',
        text: part.text,
        synthetic: part.synthetic,
        ignored: part.ignored,
        ...times(part),
      };
    case 'reasoning':
      return { kind: 'thinking', text: part.text, ...times(part) };
    case 'file':
      // The part keeps its place in the message when its file cannot be offered, as a part of kind
      // "unknown" with a short notice.
      return (
        (await attachment(context, binding, part, direction)) ?? {
          kind: 'unknown',
          sourceType: 'file',
          displaySummary: 'Attachment unavailable',
        }
      );
    case 'question': {
      // Every header, question and answer value is cut to the same limit on its own, so a long
      // question does not use up the room of its answers.
      const shown = (text: string) => publicText(text, QUESTION_TEXT_MAX_LENGTH);
      const questions = part.questions.map(({ header, question, answers }) => ({
        header: shown(header),
        question: shown(question),
        answers: answers.map(({ kind, value }) => ({ kind, value: shown(value) })),
      }));
      return { kind: 'question', toolCallId: part.callId, resolution: part.resolution, questions };
    }
    case 'tool':
      return toolPart(context, binding, part);
    case 'source':
      return { kind: 'source', url: part.url, title: part.title };
    case 'agent':
      return { kind: 'agent', agentName: part.agentName };
    case 'subagent':
      return subagentPart(context, binding, part);
    case 'compaction':
      return { kind: 'compaction', automatic: part.automatic };
    case 'retry':
      return {
        kind: 'retry',
        attempt: part.attempt,
        message: publicText(part.message, 2000),
        nextAttemptAt: optionalTimestamp(part.nextAttemptAtMs),
        failure: part.failure,
      };
    default:
      // Part types without a case above still give a valid record, so a new type in the transport
      // does not break the chat.
      return { kind: 'unknown', sourceType: part.sourceType, displaySummary: 'Unsupported message part' };
  }
}

function times(span: { readonly startedAtMs?: number | null; readonly completedAtMs?: number | null }) {
  return {
    startedAt: optionalTimestamp(span.startedAtMs),
    completedAt: optionalTimestamp(span.completedAtMs),
  };
}

/** Undefined for a file that cannot be offered: one such file must not make a chat unreadable. */
async function attachment(
  context: AdapterContext,
  { organizationId, sessionId }: HarnessSessionBinding,
  { id, uri }: { readonly id: string; readonly uri: string | null },
  direction: AttachmentDirection,
) {
  // Covers a null uri as well as any other scheme: only local files are passed to the attachment
  // store.
  if (!uri?.startsWith('file:')) return undefined;
  try {
    const file = await context.options.attachments.resolveMessageFile({ organizationId, uri });
    return file ? { kind: 'attachment', id, ...file, direction } : undefined;
  } catch (error) {
    // Throws when the account has changed; only a fault of this one file is tolerated.
    await context.bindings.require(sessionId);
    // Reached only when the binding is still valid. The error is then reported and the file left
    // out, while the rest of the message goes on.
    context.report('messageAttachment', error);
    return undefined;
  }
}

async function toolPart(context: AdapterContext, binding: HarnessSessionBinding, part: TransportToolPart) {
  const { toolName, state } = part;
  const descriptor = pinnedDescriptor(context, binding, part);
  // The fields that are shown for known and unknown tools alike. A shell call whose exit outcome
  // is "cancelled" shows as cancelled, whatever status the transport gives.
  const common = {
    kind: 'tool',
    toolCallId: part.callId,
    ...toolIdentity(toolName, descriptor ?? UNIDENTIFIED_TOOL),
    state: state.shellExitOutcome === 'cancelled' ? 'cancelled' : state.status,
    ...times(state),
    ...defined({ stageTimings: state.stageTimings, issuesTruncated: state.issuesTruncated }),
  };
  // Must come before the lines that copy titles, summaries, output and files. Those come from the
  // call itself and are shown only for a tool with a descriptor.
  if (!descriptor) return { ...common, ...withheldDetails(state) };
  // Script calls whose tool has no descriptor fall out in scriptCalls. If none is left, the field
  // is omitted rather than sent as an empty list.
  const calls = scriptCalls(context, state.scriptToolCalls ?? []);
  const { templateCards, inlineUi, memoryFact, taskCards, automationCards, workflowRunCards } = state;
  return {
    ...common,
    title: state.title ?? null,
    inputSummary: state.inputSummary,
    outputSummary: state.outputSummary ?? null,
    error: state.error ?? null,
    attachments: await toolAttachments(context, binding, part, descriptor),
    sources: state.sources ?? [],
    ...defined({
      searchProgress: state.searchProgress,
      shellOutput: state.shellOutput,
      shellExitOutcome: state.shellExitOutcome,
      shellExitCode: state.shellExitCode,
      scriptCalls: calls.length > 0 ? calls : undefined,
      capabilitySearchResultCount: state.capabilitySearchResultCount,
      issues: state.issues,
      // A connector that takes a product tool's name gets no cards.
      ...(descriptor.source === 'local' && { templateCards, inlineUi, memoryFact }),
      ...(descriptor.source === 'ostrel_product' && { taskCards, automationCards, workflowRunCards }),
    }),
  };
}

/** Of a tool that no catalogue knows, nothing that it was given or returned is shown. */
function withheldDetails({ status, issues = [] }: TransportToolState) {
  // Issues with a failure code are kept, but their label is set to null because it may hold text
  // from the call. Issues without a code are dropped.
  const coded = issues.filter(({ failureCode }) => failureCode).map((issue) => ({ ...issue, label: null }));
  return {
    title: null,
    inputSummary: null,
    outputSummary: null,
    error: status === 'failed' ? 'Tool execution failed.' : null,
    attachments: [],
    sources: [],
    ...(coded.length > 0 && { issues: coded }),
  };
}

/**
 * The order settles name clashes: the tools from the options win over product tools, and native
 * tools come last and only if `local` allows them. When nothing is found, the parse of null fails
 * and the result is null, the same as for a malformed descriptor.
 */
function currentDescriptor({ options }: AdapterContext, name: string, local: boolean): ToolDescriptor | null {
  const found =
    options.tools.findByOpenCodeName(name) ??
    findProductOpenCodeTool(name) ??
    (local ? findNativeOpenCodeTool(name) : null);
  return ToolDescriptorSchema.safeParse(found).data ?? null;
}

/** A call keeps the name and icon that it was first shown with, whatever becomes of its connector. */
function pinnedDescriptor(
  context: AdapterContext,
  { organizationId, sessionId }: HarnessSessionBinding,
  { id: partId, callId, toolName }: TransportToolPart,
): ToolDescriptor | null {
  // The current descriptor is offered to the history with the call's ids. What the history returns
  // wins; the current one serves only when it returns nothing. So a call can keep its name after
  // its connector is gone and the lookup gives null.
  const descriptor = currentDescriptor(context, toolName, true);
  const call = { organizationId, sessionId, partId, callId, toolName, descriptor };
  return context.options.toolDisplayHistory.resolve(call) ?? descriptor;
}

function toolIdentity(name: string, descriptor: ToolDescriptor) {
  // The name alone is not enough: a connector's tool may share the name of a native one, so the
  // descriptor's source must be local too.
  const isNative = descriptor.source === 'local' && LocalToolNameSchema.safeParse(name).success;
  return { ...descriptor, ...(isNative && { nativeTool: name }) };
}

function scriptCalls(context: AdapterContext, calls: readonly ScriptToolCall[]) {
  return calls.flatMap(({ name, count }) => {
    // A native tool outside SCRIPTABLE_TOOLS is not looked up as native here, so a script that
    // reports such a name gets no entry for it unless another catalogue knows the name.
    const descriptor = currentDescriptor(context, name, SCRIPTABLE_TOOLS.has(name));
    return descriptor ? [{ ...toolIdentity(name, descriptor), count }] : [];
  });
}

async function toolAttachments(
  context: AdapterContext,
  binding: HarnessSessionBinding,
  part: TransportToolPart,
  { source }: ToolDescriptor,
) {
  // For these two tools a file is something the call looked at; files attached by the others count
  // as results.
  const direction = part.toolName === 'read' || part.toolName === 'lsp' ? 'input' : 'output';
  const found = await Promise.all(
    (part.state.attachments ?? []).map((file) => attachment(context, binding, file, direction)),
  );
  // Only local tools may add files by path. A failure here, such as a folder that cannot be
  // resolved, costs these files alone and keeps the attachments found above.
  if (source === 'local') found.push(...(await reportedFiles(context, binding, part).catch(() => [])));
  // The first file with a given handle wins, and attachments stand before reported files, so a
  // file that comes both ways keeps its attachment entry. The limit is applied after duplicates
  // are gone, so they do not use up places.
  return found
    .filter((file) => file !== undefined)
    .filter(
      (file, index, all) =>
        all.findIndex((other) => other.attachmentHandleId === file.attachmentHandleId) === index,
    )
    .slice(0, MAX_TOOL_ATTACHMENTS);
}

async function reportedFiles(
  context: AdapterContext,
  binding: HarnessSessionBinding,
  { id, state: { files = [] } }: TransportToolPart,
) {
  // Spares the workspace lookup for the calls that report no files.
  if (files.length === 0) return [];
  const { organizationId, workspaceHandleId, sessionId } = binding;
  const { directory } = PrivateLocationSchema.parse(
    await context.options.workspaceResolver.resolve({ organizationId, workspaceHandleId, sessionId }),
  );
  // The limit here bounds the number of lookups; toolAttachments applies it again to the joined
  // list.
  return Promise.all(
    files.slice(0, MAX_TOOL_ATTACHMENTS).map(({ path, direction }, index) => {
      // The index keeps the ids of one call's files apart: part "p1" gives "p1_file_0" and
      // "p1_file_1". The order of the reported files must therefore stay the same for the ids to
      // stay the same.
      const file = { id: `${id}_file_${index}`, uri: toolFileUri(path, directory) };
      // A file whose lookup throws becomes undefined, so the others of the same call survive.
      return attachment(context, binding, file, direction).catch(() => undefined);
    }),
  );
}

async function subagentPart(
  context: AdapterContext,
  binding: HarnessSessionBinding,
  part: TransportSubagentPart,
) {
  const { agentName, description, background } = part;
  const found = await context.bindings.find(part.childSessionId ?? '');
  // The id comes from the transport, so the binding found for it counts only if it belongs under
  // this chat. Otherwise childSessionId is null and nothing is published.
  const child = found && isChildOf(binding, found) ? found : null;
  let state: HarnessToolState = part.state;
  // Lists learn of a child chat when its parent's part is seen.
  if (child) context.events.publish(sessionUpserted(child));
  // A background subagent can finish after its part was written, which leaves the part at
  // "running". Only when the child is idle is its newest message read to learn the outcome. If
  // that read fails or gives no answer of the child's own, the part's state stands.
  if (child?.state === 'idle' && background && state === 'running') {
    const [last] = await context.transport
      .listMessages({ sessionId: child.sessionId, limit: 1, beforeMessageId: null })
      .catch(() => []);
    if (last?.role === 'assistant' && last.sessionId === child.sessionId) state = backgroundState(last);
  }
  const childSessionId = child?.sessionId ?? null;
  return {
    kind: 'subagent',
    toolCallId: part.callId,
    agentName,
    description,
    childSessionId,
    background,
    state,
  };
}

function backgroundState(answer: TransportMessage): HarnessToolState {
  if (answer.state === 'interrupted' || answer.state === 'cancelled') return 'cancelled';
  if (answer.state === 'failed') return 'failed';
  // An answer with a tool still pending or running is not the end of the work, whatever its own
  // state says.
  const pendingWork = answer.parts.some(
    (part) => part.type === 'tool' && (part.state.status === 'pending' || part.state.status === 'running'),
  );
  // An answer that is neither stopped, failed nor successful leaves the subagent at "running"
  // instead of claiming an end.
  return isSuccessfulAssistantResponse({ ...answer, completedAt: answer.completedAtMs, pendingWork })
    ? 'completed'
    : 'running';
}
