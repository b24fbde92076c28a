/*
 * Turns the parts of an engine message, and the few kinds that other agents write, into the part
 * records of the transport. projectOpenCodePart picks the conversion by type and hands text and
 * tool parts on, because a text may stand for a file and a tool call may be a subagent or a
 * settled question. A kind without a record of its own becomes 'unknown' and keeps its id and
 * type. The question helpers read a whole card or nothing, and without a card the call is shown as
 * an ordinary tool.
 */
import { QUESTION_TEXT_MAX_LENGTH } from '../../contracts/chat/question-text.ts';
import type { EnginePart, EngineTextPart, EngineToolPart } from '../../contracts/engine/parts.ts';
import { localFileReference, storedMedia } from '../../contracts/media/prompt-files.ts';
import { publicSummary } from '../../contracts/safety/public-text.ts';
import { ChatIdSchema } from '../../contracts/values/text-forms.ts';
import { listOf, recordOf, textOf } from './fields.ts';
import { publicError } from './public-error.ts';
import type { TransportPart, TransportQuestionPart, TransportSubagentPart } from './records.ts';
import { fileName, filePart, toolState } from './tool-state.ts';
import { webSource } from './web-sources.ts';

/** The most questions of one call, options of one question, and answers to it. */
export const MAX_QUESTION_ENTRIES = 20;

/** Beside the engine's own parts, those that other agents in its place write. */
export type ProjectablePart =
  | EnginePart
  | ({ readonly id: string } & (
      | { readonly type: 'step-finish' | 'step-start' }
      | { readonly type: 'source-url'; readonly url: string; readonly title?: string }
      | { readonly type: 'agent'; readonly name: string }
      | { readonly type: 'subtask'; readonly agent: string; readonly description: string }
    ));

/**
 * projectOpenCodePart does not leave step markers out: given one, it returns an 'unknown' part. A
 * caller that wants none has to ask here first.
 */
export function isOpenCodeConversationPart({ type }: ProjectablePart): boolean {
  return type !== 'step-start' && type !== 'step-finish';
}

export function projectOpenCodePart(part: ProjectablePart): TransportPart {
  const { id } = part;
  // Made ahead of the switch because two branches need it: kinds that are not handled, and a
  // source whose address webSource does not accept.
  const unknown = { type: 'unknown', id, sourceType: part.type } as const;
  switch (part.type) {
    case 'source-url': {
      const source = webSource(part.url, part.title);
      return source ? { type: 'source', id, ...source } : unknown;
    }
    case 'text':
      return textPart(part);
    case 'reasoning': {
      // A missing end becomes null, which tells reasoning that is still going on from reasoning
      // that has ended.
      const { start, end = null } = part.time;
      return { type: 'reasoning', id, text: part.text, startedAtMs: start, completedAtMs: end };
    }
    case 'file':
      return filePart(part);
    case 'tool':
      return toolPart(part);
    case 'agent':
      return { type: 'agent', id, agentName: part.name };
    case 'subtask':
      // The part names neither a call nor a child session, so both stay null, and its state is
      // fixed at pending.
      return {
        type: 'subagent',
        id,
        callId: null,
        agentName: part.agent,
        description: delegatedWork(part.description),
        childSessionId: null,
        background: false,
        state: 'pending',
      };
    case 'compaction':
      return { type: 'compaction', id, automatic: part.auto };
    case 'retry':
      // The message is a fixed sentence; what went wrong is told only through publicError, which
      // does not pass on the provider's words.
      return {
        type: 'retry',
        id,
        attempt: part.attempt,
        message: 'The model request will be retried.',
        nextAttemptAtMs: null,
        failure: publicError(part.error),
      };
    default:
      return unknown;
  }
}

function textPart({ id, text, metadata, synthetic, ignored, time }: EngineTextPart): TransportPart {
  // A text part whose metadata names a file is shown as that file, and its text is dropped. A
  // local reference is tried before stored media.
  const file = metadata && (localFileReference(metadata) ?? storedMedia(metadata));
  if (file)
    return { type: 'file', id, uri: file.uri, mimeType: file.mime, displayName: fileName(file.filename) };
  return {
    type: 'text',
    id,
    text,
    synthetic: synthetic === true,
    ignored: ignored === true,
    startedAtMs: time?.start ?? null,
    completedAtMs: time?.end ?? null,
  };
}

function toolPart(part: EngineToolPart): TransportPart {
  const { id, callID, tool, state } = part;
  if (tool === 'subagent' || tool === 'task') return subagentPart(part);
  // A question that is still open, or whose prompts cannot be read, gives undefined here and falls
  // through to the ordinary tool part.
  const question = tool === 'question' ? resolvedQuestionPart(part) : undefined;
  return question ?? { type: 'tool', id, callId: callID, toolName: tool, state: toolState(tool, state) };
}

function subagentPart({ id, callID, state }: EngineToolPart): TransportSubagentPart {
  const { input, status } = state;
  // A pending state is kept from the metadata lookup by the first test, and the empty record then
  // stands in for it.
  const metadata = (state.status !== 'pending' && state.metadata) || {};
  // The call itself can be completed while its subagent works on. The metadata then still says
  // running, and the part must not show the work as done.
  const stillWorks = status === 'completed' && metadata.status === 'running';
  // The input may name the agent in either of two fields. A child session id that fails its schema
  // becomes null instead of failing the projection.
  return {
    type: 'subagent',
    id,
    callId: callID,
    agentName: publicSummary(textOf(input.agent) ?? textOf(input.subagent_type), 120) ?? 'Subagent',
    description: delegatedWork(input.description),
    childSessionId: ChatIdSchema.safeParse(textOf(metadata.sessionID) ?? metadata.sessionId).data ?? null,
    background: metadata.background === true || input.background === true,
    state: status === 'error' ? 'failed' : stillWorks ? 'running' : status,
  };
}

function delegatedWork(description: unknown): string {
  return publicSummary(textOf(description), 1000) ?? 'Delegated work';
}

function resolvedQuestionPart({ id, callID, state }: EngineToolPart): TransportQuestionPart | undefined {
  // A dismissal arrives as a failed call and is told from other errors only by these words in its
  // text. Any other error is left to the ordinary tool part.
  const dismissed = state.status === 'error' && /dismissed this question/i.test(state.error);
  const answered = state.status === 'completed' ? listOf(state.metadata.answers) : undefined;
  const prompts = dismissed || answered ? everyEntry(state.input.questions, questionPrompt) : undefined;
  if (!prompts) return undefined;
  // Prompts come from the input and answers from the metadata, joined by position. Labels and
  // answers pass through the same questionText, so a shortened label still equals its answer. With
  // the label "Basic 1", the answers "Basic 1", "Mine" and " " give an option, a custom answer and
  // nothing. An answer that names an option after the twentieth counts as custom.
  const questions = prompts.map(({ header, question, labels }, index) => ({
    header,
    question,
    answers: (listOf(answered?.[index]) ?? [])
      .slice(0, MAX_QUESTION_ENTRIES)
      .flatMap((answer) => questionText(answer) ?? [])
      .map((value) => ({ kind: labels.includes(value) ? ('option' as const) : ('custom' as const), value })),
  }));
  return { type: 'question', id, callId: callID, resolution: dismissed ? 'rejected' : 'answered', questions };
}

function questionPrompt(entry: unknown) {
  const record = recordOf(entry);
  const header = questionText(record?.header);
  const question = questionText(record?.question);
  const labels = everyEntry(record?.options, (option) => questionText(recordOf(option)?.label));
  // One missing piece spoils the prompt, and through everyEntry one spoiled prompt spoils the
  // card.
  return header && question && labels ? { header, question, labels } : undefined;
}

function questionText(value: unknown): string | undefined {
  return publicSummary(textOf(value), QUESTION_TEXT_MAX_LENGTH) ?? undefined;
}

/** The first entries of a list that is not empty, when each of them can be read. */
function everyEntry<Entry>(list: unknown, read: (entry: unknown) => Entry | undefined): Entry[] | undefined {
  // Entries after the twentieth are cut off before reading, so an unreadable one among them does
  // no harm.
  const entries = (listOf(list) ?? []).slice(0, MAX_QUESTION_ENTRIES).map((entry) => read(entry));
  // The length is tested as well because every() is true for an empty list, which would pass as a
  // readable one.
  return entries.length > 0 && entries.every((entry) => entry !== undefined) ? entries : undefined;
}
