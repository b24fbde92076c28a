/*
 * Turns a member's recent chat messages into notes that the project's other members can read.
 * digestProject gathers excerpts from all chats in order of time, sends them to the model chunk by
 * chunk with what is already known, and appends useful answers to the member's file of the day. An
 * excerpt leaves the queue only after its answer has been dealt with, and until moves along with
 * it. A run that stops early can therefore be continued from the returned until.
 */
import { randomUUID } from 'node:crypto';
import { redactCredentialLikeValues } from '../../contracts/safety/credentials.ts';
import { DAY_MS } from '../../contracts/values/wall-time.ts';
import { timestamp } from '../../support/clock.ts';
import { failureReason } from './diagnostics.ts';
import {
  byTime,
  messageExcerpts,
  nextDigestChunk,
  readMessagesSince,
  type ExcerptEntry,
} from './excerpts.ts';
import { indexLine, readMemoryIndex, readRejectedFactNames } from './facts.ts';
import type { MemoryPass } from './jobs.ts';
import { ensureProjectMemory, projectMemoryDirectory, type MemoryProject } from './layout.ts';
import { digestInput, NOTHING_NEW, type KnownMemory } from './prompts.ts';
import { readProjectRules } from './rules.ts';

export const DIGEST_MAX_OUTPUT = 100_000;
const DIGEST_CHUNK_CHARS = 10_000;
/**
 * At or below this size a chunk is not split again, and an answer that is too long ends the run.
 */
const MIN_DIGEST_CHUNK_CHARS = 2500;
const MAX_DIGEST_REQUESTS = 6;
const DIGEST_LOOKBACK_DAYS = 7;
const MIN_DIGEST_MESSAGES = 4;

interface DigestResult {
  readonly written: boolean;
  /** How many chats gave excerpts. */
  readonly chats: number;
  /**
   * Counts attempts, so a chunk that is retried at a smaller size uses up more than one.
   */
  readonly requests: number;
  /** Up to when the member's messages are digested. */
  readonly until: string;
  readonly complete: boolean;
  /** The failed model request that stopped it. */
  readonly failure: Error | null;
}

/** Appends what is worth keeping of the member's recent chats in a project to their digest of the day. */
export async function digestProject(
  pass: MemoryPass,
  project: MemoryProject,
  since: string | null,
  onProgress: (until: string) => void,
): Promise<DigestResult> {
  const { scope, signal, jobs, clock } = pass;
  // Read once, so that the window and the final until refer to the same moment however long the
  // model takes.
  const start = clock.now();
  const end = timestamp(() => start);
  // The later of the two wins: a since of two days ago is used as it is, while null or one of a
  // month ago gives seven days.
  const from = timestamp(() =>
    Math.max(start - DIGEST_LOOKBACK_DAYS * DAY_MS, since ? Date.parse(since) : 0),
  );
  const entries = await collectExcerpts(pass, project, from, end);
  const result = {
    written: false,
    chats: new Set(entries.map(({ chat }) => chat)).size,
    requests: 0,
    until: from,
  };
  let known: KnownMemory | undefined;
  let limit = DIGEST_CHUNK_CHARS;
  while (entries.length > 0) {
    if (result.requests === MAX_DIGEST_REQUESTS) return { ...result, complete: false, failure: null };
    // Read at the first chunk and kept for the run, so a project without new messages costs no
    // reads here.
    known ??= await readKnownMemory(project);
    const chunk = nextDigestChunk(entries, limit);
    result.requests += 1;
    const answer = await jobs
      .digest(scope, digestInput(known, chunk.text), `memory-digest.${project.id}.${randomUUID()}`, signal)
      .catch((error: unknown) => (error instanceof Error ? error : new Error('Digest request failed.')));
    // The catch above turns a failure into a value. Without this check a cancelled run would be
    // reported as a failed digest.
    signal.throwIfAborted();
    if (answer instanceof Error) {
      const canShrink =
        failureReason(answer) === 'output_limit' && chunk.text.length > MIN_DIGEST_CHUNK_CHARS;
      if (!canShrink) return { ...result, complete: false, failure: answer };
      // Half of what was really sent, not of the limit: a chunk of 6000 characters gives 3000, and
      // one of 3000 gives the minimum of 2500. The entries stay queued, and the smaller limit
      // holds for the rest of the run.
      limit = Math.max(MIN_DIGEST_CHUNK_CHARS, Math.floor(chunk.text.length / 2));
      continue;
    }
    if (!NOTHING_NEW.test(answer)) {
      // Written before the progress is reported. If the write fails, until has not moved and the
      // messages are digested again later.
      await appendDigest(pass, project, answer);
      result.written = true;
    }
    entries.splice(0, chunk.count);
    result.until = chunk.until;
    onProgress(chunk.until);
  }
  // Not the last chunk's time but the end of the window, so messages that gave no excerpt count as
  // done too.
  return { ...result, until: end, complete: true, failure: null };
}

/** The oldest first. */
async function collectExcerpts(
  { scope, signal, jobs }: MemoryPass,
  project: MemoryProject,
  from: string,
  end: string,
): Promise<ExcerptEntry[]> {
  const entries: ExcerptEntry[] = [];
  for (const chat of await jobs.chats(scope, project.id)) {
    signal.throwIfAborted();
    // Times are compared as text, which orders them correctly as long as all are ISO strings of
    // the same form.
    if (chat.lastActivityAt <= from) continue;
    const { messages, total } = await readMessagesSince(chat.sessionId, from, jobs);
    if (total < MIN_DIGEST_MESSAGES) continue;
    for (const message of messages) {
      // Messages that arrive after the run began are left for the next one, because until will say
      // that everything up to end is done.
      const lines = message.createdAt <= end ? messageExcerpts(message) : [];
      if (lines.length > 0) entries.push({ chat, createdAt: message.createdAt, lines });
    }
  }
  // until is one point in time for all chats. Without the common order, a run that stops halfway
  // would pass over older messages of another chat.
  return entries.toSorted(byTime);
}

async function readKnownMemory({ id, workspace }: MemoryProject): Promise<KnownMemory> {
  const memory = projectMemoryDirectory(workspace, id);
  const [index, rejected, rules] = await Promise.all([
    readMemoryIndex(memory, null),
    readRejectedFactNames(memory, null),
    readProjectRules(workspace),
  ]);
  return { indexLines: index.entries.map(indexLine), rejected, rules };
}

/** One file for each member and day, so that two members' devices never write the same one. */
async function appendDigest(pass: MemoryPass, project: MemoryProject, answer: string): Promise<void> {
  const memory = await ensureProjectMemory(project, pass.platform);
  // The day is taken when the answer is written, so a run that crosses midnight continues in a new
  // file.
  const file = `digests/${pass.localDate(pass.clock.now())}/${pass.scope.accountId.toLowerCase()}.md`;
  // Every member of the project reads this, and a model may repeat a secret whatever it was told.
  const block = `${redactCredentialLikeValues(answer.trim())}\n`;
  await memory.write(file, (await memory.status(file)) ? `\n\n${block}` : block, 'append');
}
