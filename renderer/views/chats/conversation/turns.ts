import {
  readQuestionAnswers,
  type AnsweredQuestion,
} from '../../../../main/contracts/chat/question-answers.ts';
import type {
  HarnessAttachmentPart,
  HarnessMessage,
  HarnessMessagePart,
} from '../../../../main/contracts/harness/messages.ts';

export type Turn =
  | { readonly kind: 'prompt'; readonly key: string; readonly message: HarnessMessage }
  /** The engine writes one message for each step of an answer; none yet while the model has not begun. */
  | { readonly kind: 'answer'; readonly key: string; readonly messages: readonly HarnessMessage[] }
  | { readonly kind: 'summary'; readonly key: string; readonly message: HarnessMessage };

export type PartOf<Kind extends HarnessMessagePart['kind']> = Extract<HarnessMessagePart, { kind: Kind }>;
export type Step = PartOf<'tool' | 'thinking' | 'subagent'>;

export type Segment =
  | { readonly kind: 'steps'; readonly key: string; readonly steps: readonly Step[] }
  | { readonly kind: 'part'; readonly key: string; readonly part: PartOf<'text' | 'question' | 'unknown'> };

/** What the member sees of a chat's messages: those before a revert, with the steps of each answer joined. */
export function toTurns(messages: readonly HarnessMessage[], revertedFrom: string | null): readonly Turn[] {
  const turns: Turn[] = [];
  let answer: HarnessMessage[] | null = null;
  for (const message of messages) {
    if (message.id === revertedFrom) break;
    // A summary that failed in the middle of an answer is what ended that answer.
    const endsAnswer = message.summary && hasBrokenOff(message) && isUnfinished(turns.at(-1));
    if (message.role === 'assistant' && (!message.summary || endsAnswer)) {
      if (!answer) {
        answer = [];
        turns.push({ kind: 'answer', key: answerKey(turns, message.id), messages: answer });
      }
      answer.push(endsAnswer ? { ...message, parts: [] } : message);
    } else if (message.summary || marksHiddenSummary(message)) {
      answer = null;
      turns.push({ kind: 'summary', key: message.id, message });
    } else if (message.role === 'user' && hasOwnContent(message)) {
      if (answer && showsAnswers(answer, textOf([message]))) continue;
      answer = null;
      turns.push({ kind: 'prompt', key: message.id, message });
    }
  }
  return turns;
}

/**
 * After a restart, answers reach the agent as a prompt. They are shown where it asked, and the answer goes on from there.
 * Returns false for any other prompt.
 */
function showsAnswers(answer: HarnessMessage[], prompt: string): boolean {
  const answered = readQuestionAnswers(prompt);
  const place = answer.findIndex(({ parts }) => parts.some(isCutOffQuestion));
  const asking = answer[place];
  if (!answered || !asking) return false;
  const cutOff = asking.parts.find(isCutOffQuestion);
  const parts = asking.parts.map((part) => (part === cutOff ? withAnswers(cutOff, answered) : part));
  answer[place] = { ...asking, parts };
  return true;
}

function isCutOffQuestion(part: HarnessMessagePart): part is PartOf<'tool'> {
  return part.kind === 'tool' && part.nativeTool === 'question' && part.state !== 'completed';
}

function withAnswers(
  { id, toolCallId }: PartOf<'tool'>,
  answered: readonly AnsweredQuestion[],
): PartOf<'question'> {
  const questions = answered.map(({ question, answers }) => ({
    header: question,
    question,
    answers: answers.map((value) => ({ kind: 'custom', value }) as const),
  }));
  return { kind: 'question', id, toolCallId, resolution: 'answered', questions };
}

/** The errors of a model that was given more text than it takes. */
export function isOverflow(code: string | null): boolean {
  return code === 'ContextOverflowError' || code === 'context_full';
}

/** Without the summary that was to make a chat's first message fit, and could not. */
export function withoutVainSummary(turns: readonly Turn[]): readonly Turn[] {
  const [, summary, answer] = turns;
  const isVain =
    summary?.kind === 'summary' &&
    answer?.kind === 'answer' &&
    isOverflow(answer.messages.at(-1)?.error?.code ?? null);
  return isVain ? turns.filter((turn) => turn !== summary) : turns;
}

export function hasBrokenOff({ state }: HarnessMessage): boolean {
  return state !== 'complete' && state !== 'streaming';
}

function isUnfinished(turn: Turn | undefined): boolean {
  return (
    turn?.kind === 'prompt' ||
    (turn?.kind === 'answer' && turn.messages.at(-1)?.finishReason === 'tool-calls')
  );
}

/** Where the answer stands that the agent works on. Prompts sent into it stand behind it until its step has ended. */
export function currentAnswer(turns: readonly Turn[]): number {
  const index = turns.findLastIndex(({ kind }) => kind !== 'prompt');
  const turn = turns[index];
  const isUnderWay = turn?.kind === 'answer' && turn.messages.at(-1)?.state === 'streaming';
  return isUnderWay ? index : turns.length - 1;
}

/** An answer is keyed by what it follows, so that it stays the same element from before its first message on. */
export function answerKey(before: readonly Turn[], fallback: string): string {
  return `answer:${before.at(-1)?.key ?? fallback}`;
}

/** The agent of a member's own plan keeps its summary to itself, and leaves a mark that names no model. */
function marksHiddenSummary({ role, modelId, parts }: HarnessMessage): boolean {
  return role === 'user' && modelId === null && parts.some(({ kind }) => kind === 'compaction');
}

/** The engine writes prompts of its own, such as the one that asks for a summary. */
function hasOwnContent({ parts }: HarnessMessage): boolean {
  return parts.some((part) => part.kind === 'attachment' || isShownText(part));
}

function isShownText(part: HarnessMessagePart): part is PartOf<'text'> {
  return part.kind === 'text' && !part.synthetic && !part.ignored && /\S/.test(part.text);
}

export function textOf(messages: readonly HarnessMessage[]): string {
  return messages.flatMap(({ parts }) => parts.filter(isShownText).map(({ text }) => text)).join('\n\n');
}

/** All that an answer shows. The engine calls the steps failed that a stop cut off. */
export function partsOf(messages: readonly HarnessMessage[]): readonly HarnessMessagePart[] {
  return messages.flatMap(({ state, parts }, index) =>
    state === 'cancelled' && index === messages.length - 1 ? parts.map(asStopped) : parts,
  );
}

function asStopped(part: HarnessMessagePart): HarnessMessagePart {
  const isStep = part.kind === 'subagent' || (part.kind === 'tool' && !part.shellExitOutcome);
  return isStep && part.state === 'failed' ? { ...part, state: 'cancelled' } : part;
}

/** The files that an answer leaves behind. One that was written in several steps counts once, as the last one left it. */
export function filesOf(parts: readonly HarnessMessagePart[]): readonly HarnessAttachmentPart[] {
  const files = parts.flatMap((part) => {
    if (part.kind === 'attachment') return [part];
    if (part.kind !== 'tool' || part.state !== 'completed') return [];
    return part.attachments.filter(({ direction }) => direction === 'output');
  });
  return [...new Map(files.map((file) => [file.attachmentHandleId, file])).values()];
}

/** An answer in reading order, with each run of steps as one segment. */
export function toSegments(parts: readonly HarnessMessagePart[]): readonly Segment[] {
  const segments: Segment[] = [];
  let steps: Step[] | null = null;
  for (const part of parts) {
    if (part.kind === 'tool' || part.kind === 'thinking' || part.kind === 'subagent') {
      if (!steps) {
        steps = [];
        segments.push({ kind: 'steps', key: part.id, steps });
      }
      steps.push(part);
    } else if (
      part.kind === 'question' ||
      (part.kind === 'unknown' && part.displaySummary !== '') ||
      isShownText(part)
    ) {
      steps = null;
      segments.push({ kind: 'part', key: part.id, part });
    }
  }
  return segments;
}
