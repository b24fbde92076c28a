// A member's chats, cut down to what a model needs for a digest.
import { z } from 'zod';
import {
  HarnessMessageSchema,
  type HarnessMessage,
  type HarnessMessagePart,
} from '../../contracts/harness/messages.ts';
import { compareCodeUnits, cutText, cutWhole } from '../../contracts/values/text.ts';
import type { MemoryJobs } from './jobs.ts';

export const MESSAGE_PAGE = 200;
const MAX_PAGES = 3;
const MAX_EXCERPT_LENGTH = 600;

export interface ExcerptEntry {
  /** The same object for all entries of one chat. */
  readonly chat: { readonly title: string };
  readonly createdAt: string;
  readonly lines: readonly string[];
}

/** The messages newer than `since`, the oldest first, and how many were read to find them. */
export async function readMessagesSince(
  sessionId: string,
  since: string,
  jobs: Pick<MemoryJobs, 'readMessages'>,
) {
  const messages: HarnessMessage[] = [];
  let total = 0;
  for (let pages = 0; pages < MAX_PAGES; pages += 1) {
    const page = z
      .array(HarnessMessageSchema)
      .parse(await jobs.readMessages(sessionId, messages[0]?.id ?? null));
    if (page.some((message) => message.sessionId !== sessionId))
      throw new Error('Invalid chat message destination');
    const fresh = page
      .filter(({ createdAt }) => createdAt > since)
      .toSorted((left, right) => byTime(left, right) || compareCodeUnits(left.id, right.id));
    total += page.length;
    messages.unshift(...fresh);
    if (fresh.length < MESSAGE_PAGE) break;
  }
  return { messages, total };
}

export function byTime(left: { readonly createdAt: string }, right: { readonly createdAt: string }): number {
  return compareCodeUnits(left.createdAt, right.createdAt);
}

/** What the member said, what went wrong, and the agent's final answer. */
export function messageExcerpts({ summary, role, parts, state, error }: HarnessMessage): string[] {
  if (summary) return [];
  const texts = parts.flatMap((part) =>
    part.kind === 'text' && !part.synthetic && !part.ignored && part.text.trim() !== '' ? [part.text] : [],
  );
  const last = texts.at(-1);
  if (role === 'user') return last === undefined ? [] : [`Member: ${fold(texts.join(' '))}`];
  const lines = parts.flatMap(troubleOf);
  if (state === 'complete' && last !== undefined) lines.push(`Agent: ${fold(last)}`);
  if (state === 'failed' && error) lines.push(`The agent's turn failed: ${fold(error.message)}`);
  return lines;
}

function troubleOf(part: HarnessMessagePart): string[] {
  if (part.kind === 'question' && part.resolution === 'rejected')
    return ["The member rejected the agent's question."];
  if (part.kind !== 'tool') return [];
  const { displayName, state, error, issues = [] } = part;
  if (state === 'failed' || state === 'cancelled') {
    return [`Tool ${displayName} ${state}${error ? `: ${fold(error)}` : ''}`];
  }
  const reported = issues.map(({ label, status, reason }) => `${label ?? 'an item'} ${status} (${reason})`);
  return reported.length === 0 ? [] : [`Tool ${displayName} reported: ${fold(reported.join('; '))}`];
}

/**
 * The first entries that fit into `limit` characters, and at least one. Entries of the same time stay together,
 * because a digest resumes after a time.
 */
export function nextDigestChunk(entries: readonly ExcerptEntry[], limit: number) {
  let taken: readonly ExcerptEntry[] = [];
  for (const group of Map.groupBy(entries, ({ createdAt }) => createdAt).values()) {
    const more = [...taken, ...group];
    if (taken.length > 0 && chunkText(more).length > limit) break;
    taken = more;
  }
  return {
    text: cutText(chunkText(taken), limit),
    count: taken.length,
    until: taken.at(-1)?.createdAt ?? '',
  };
}

function chunkText(entries: readonly ExcerptEntry[]): string {
  return [...Map.groupBy(entries, ({ chat }) => chat)]
    .map(([{ title }, own]) => [`### ${fold(title)}`, ...own.flatMap(({ lines }) => lines)].join('\n'))
    .join('\n\n');
}

function fold(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim();
  return line.length > MAX_EXCERPT_LENGTH ? `${cutWhole(line, MAX_EXCERPT_LENGTH)}…` : line;
}
