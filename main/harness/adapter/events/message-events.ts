/*
 * Turns engine messages and parts into harness events while keeping turns, accounting, attribution
 * and saved chat state up to date. Whole messages, live or replayed, go through normalizeMessage,
 * and single parts through normalizePart. Both hand their parts to rememberPart, which may publish
 * a question's resolution at once, ahead of the events that are returned to the caller.
 */
import type { HarnessSessionBinding } from '../../../contracts/harness/bindings.ts';
import type { HarnessEvent } from '../../../contracts/harness/events.ts';
import type { HarnessMessagePart, HarnessToolPart } from '../../../contracts/harness/messages.ts';
import { cutText } from '../../../contracts/values/text.ts';
import type { TransportMessage, TransportPart } from '../../engine-transport.ts';
import { defined } from '../../projection/fields.ts';
import { saveActivity, saveState } from '../chat-state.ts';
import type { AdapterContext } from '../context.ts';
import { toMessage } from '../messages.ts';
import { toPart } from '../parts.ts';
import { harnessEvent } from './harness-event.ts';

const MAX_ACTIVITY_SUMMARY_LENGTH = 512;

/** A replayed message was read back after the fact: it starts no turn and sets no chat running. */
export async function normalizeMessage(
  context: AdapterContext,
  binding: HarnessSessionBinding,
  native: TransportMessage,
  observation: 'live' | 'replay',
): Promise<HarnessEvent[]> {
  const { turns } = context;
  const { sessionId } = binding;
  const message = await toMessage(context, binding, native);
  context.accounting.observe(sessionId, native);
  // Null for a user message, and for an assistant message that names no parent.
  const promptId = message.role === 'assistant' ? message.parentMessageId : null;
  const released = context.attribution.learn(sessionId, message.id, promptId);
  if (message.role === 'user' && observation === 'live') turns.accept(sessionId, message.id);
  if (promptId !== null) turns.rememberAnswer(message, promptId);
  for (const part of message.parts) rememberPart(context, sessionId, message.id, part);
  await saveActivity(context, message);
  if (observation === 'live' && message.state === 'streaming') {
    // The run has outlived a refusal, so a later crash or failure is not the member's stop.
    await turns.takePassedRefusal(message)?.undoStop();
    await saveState(context, sessionId, 'running');
  }
  // Whatever the attribution released goes out ahead of the message itself.
  return [...released, { schemaVersion: 1, kind: 'message.upserted', message, observation }];
}

/**
 * Lays known progress over the part before it is remembered, so turns and listeners get the same
 * version. A tool part yields two events, the part and then its activity; other kinds yield the
 * part alone.
 */
export async function normalizePart(
  context: AdapterContext,
  binding: HarnessSessionBinding,
  messageId: string,
  native: TransportPart,
): Promise<HarnessEvent[]> {
  const { sessionId } = binding;
  const part = context.observations.part(
    sessionId,
    messageId,
    await toPart(context, binding, native, 'output'),
  );
  rememberPart(context, sessionId, messageId, part);
  const upserted = harnessEvent({ kind: 'message.part.upserted', sessionId, messageId, part });
  if (part.kind !== 'tool') return [upserted];
  return [upserted, context.attribution.attribute(toolActivity(sessionId, messageId, part))];
}

function toolActivity(sessionId: string, messageId: string, part: HarnessToolPart): HarnessEvent {
  const { toolCallId, source, mcpServerId, mcpToolId, displayName, state } = part;
  // Takes the first that is neither null nor undefined, so an error wins over output and output
  // over input. An empty string also ends the search and is sent as it is.
  const summary = part.error ?? part.outputSummary ?? part.inputSummary;
  return harnessEvent({
    kind: 'tool.activity',
    sessionId,
    messageId,
    partId: part.id,
    toolCallId,
    source,
    mcpServerId,
    mcpToolId,
    displayName,
    state,
    ...defined({ nativeTool: part.nativeTool, icon: part.icon, connectorBranding: part.connectorBranding }),
    summary: summary && cutText(summary, MAX_ACTIVITY_SUMMARY_LENGTH),
  });
}

/** An answered question part settles its card too, in case the engine's own word of that was missed. */
function rememberPart(
  { turns, questions, events }: AdapterContext,
  sessionId: string,
  messageId: string,
  part: HarnessMessagePart,
): void {
  turns.rememberPart(sessionId, messageId, part);
  if (part.kind !== 'question' || part.resolution !== 'answered') return;
  // One list for each question: a first question answered A and a second answered B and C give
  // [[A], [B, C]].
  const answers = part.questions.map((question) => question.answers.map(({ value }) => value));
  // One tool call can stand behind several question ids, and each must be settled or its card
  // would stay open.
  for (const { questionId } of questions.forTool(sessionId, messageId, part.toolCallId)) {
    questions.resolve(sessionId, questionId);
    events.publish(
      harnessEvent({ kind: 'question.resolved', sessionId, questionId, resolution: 'answered', answers }),
    );
  }
}
