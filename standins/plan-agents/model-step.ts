// One request to the model. Both agents offer it the engine's tools, so that one script drives all three.
import { COMPACTION_SUMMARY_HEADINGS, TITLE_PROMPT_OPENING } from '../../main/contracts/engine/plugin.ts';
import { textOf, type Entry, type OfferedTool, type Piece, type Usage } from '../gateway/exchange.ts';
import { NOT_THE_MEMBER } from '../gateway/purpose.ts';
import type { Conversation } from './conversation.ts';
import { vendorModel } from './vendor.ts';

const CHARACTERS_PER_TOKEN = 4;
export const CONTEXT_WINDOW = 200_000;
export const SUBAGENT_OPENING = 'You are a subagent spawned by another conversation.\n';

interface StepRequest {
  readonly model: string;
  readonly system: string;
  readonly entries: readonly Entry[];
  readonly tools: readonly OfferedTool[];
}

export interface Step {
  /** A run of text or reasoning pieces is one block, and so is each call. */
  readonly blocks: readonly Piece[];
  readonly usage: Usage;
}

export async function modelStep(
  request: StepRequest,
  signal: AbortSignal,
  onPiece: (piece: Piece, block: number) => void = () => undefined,
): Promise<Step> {
  // The scripted and the practice model tell a request for a title by the engine's words.
  const system = request.system.startsWith('You name chats.')
    ? `${TITLE_PROMPT_OPENING}\n${request.system}`
    : request.system;
  const answer = await vendorModel({ ...request, system, stream: true, maxOutputTokens: undefined }, signal);
  const blocks: Piece[] = [];
  let next = await answer.next();
  for (; !next.done; next = await answer.next()) {
    signal.throwIfAborted();
    const piece = next.value;
    const last = blocks.at(-1);
    if (piece.kind === 'call' || last?.kind !== piece.kind) blocks.push(piece);
    else blocks[blocks.length - 1] = { kind: piece.kind, text: last.text + piece.text };
    onPiece(piece, blocks.length - 1);
  }
  const tokensIn = (value: unknown) => Math.ceil(JSON.stringify(value).length / CHARACTERS_PER_TOKEN);
  const texts = request.entries.filter(({ kind }) => kind !== 'file');
  return {
    blocks,
    usage: next.value?.usage ?? { input: tokensIn([system, texts]), output: tokensIn(blocks) },
  };
}

export function answerEntries({ blocks }: Step): Entry[] {
  return blocks.flatMap((block): Entry[] => {
    if (block.kind === 'call') return [block];
    return block.kind === 'text' ? [{ kind: 'assistant', text: block.text }] : [];
  });
}

/** A plan's prompt is one text. The practice model must not take the notes at its end for the member's words. */
export function promptEntries(text: string): Entry[] {
  const paragraphs = text.split('\n\n');
  const notes = paragraphs.findIndex((paragraph, index) => index > 0 && NOT_THE_MEMBER.test(paragraph));
  const parts = notes < 0 ? [paragraphs] : [paragraphs.slice(0, notes), paragraphs.slice(notes)];
  return parts.map((part) => ({ kind: 'user', text: part.join('\n\n') }));
}

/** Replaces what the model reads of the conversation by a summary. */
export async function compact(
  conversation: Conversation,
  model: string,
  checkpoint: string,
  signal: AbortSignal,
): Promise<Usage> {
  const lines = conversation.context.flatMap((entry) => {
    if (entry.kind === 'call') return [`Called ${entry.name} with ${entry.input}`];
    return entry.kind === 'file' ? [] : [`${entry.kind === 'user' ? 'User' : 'Assistant'}: ${entry.text}`];
  });
  const system = `Summarize the conversation under these headings:\n${COMPACTION_SUMMARY_HEADINGS.join('\n')}`;
  const entries = [{ kind: 'user', text: lines.join('\n') }] as const;
  const { blocks, usage } = await modelStep({ model, system, entries, tools: [] }, signal);
  conversation.addSummary(textOf(blocks, 'text'), checkpoint);
  conversation.charge(usage);
  return usage;
}
