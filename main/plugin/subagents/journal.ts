/*
 * Keeps unfinished subagent jobs in one JSON file per scope, checked against the schema on both
 * read and write. Public calls pass through one serial queue, so the read, change and write of one
 * call cannot interleave with another's in this instance. Saving and deleting share one path that
 * rewrites the whole file.
 */
import { readFile, rename } from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import { parseJson } from '../../contracts/values/json.ts';
import { sha256 } from '../../support/digest.ts';
import { isMissing } from '../../support/missing-file.ts';
import { replacePrivateFile } from '../../support/private-file.ts';
import { SerialQueue } from '../../support/serial-queue.ts';

const MAX_JOBS = 128;
const MAX_JOURNAL_LENGTH = 16_000_000;

const SubagentResultSchema = z.strictObject({
  status: z.enum(['completed', 'failed', 'cancelled']),
  output: z.string(),
});
export type SubagentResult = z.infer<typeof SubagentResultSchema>;

/**
 * Strict parsing covers the whole array: one stored job with an unknown or missing field makes the
 * entire journal count as damaged, so changing a field affects files already on disk.
 */
const SubagentJobSchema = z.strictObject({
  /** Also the message id of the child's prompt, so a replay never prompts the child twice. */
  id: z.string(),
  parentID: z.string(),
  sessionID: z.string(),
  agent: z.string(),
  description: z.string(),
  prompt: z.string(),
  model: z.strictObject({ providerID: z.string(), modelID: z.string() }),
  /** The result goes to the parent as a message, instead of through the waiting tool call. */
  background: z.boolean(),
  result: SubagentResultSchema.nullable(),
});
export type SubagentJob = z.infer<typeof SubagentJobSchema>;

/**
 * Saving a 129th job rejects before the write and leaves the file as it was.
 */
const JobsSchema = z.array(SubagentJobSchema).max(MAX_JOBS);

/** The jobs whose results have not reached their parents yet. It outlives engine and runtime. */
export class SubagentJournal {
  readonly #file: string;
  readonly #queue = new SerialQueue();

  constructor(stateFolder: string, scope: string) {
    // Hashing turns a scope that contains path separators into a plain file name.
    this.#file = path.join(stateFolder, 'ostrel-subagents', `${sha256(scope)}.json`);
  }

  list(): Promise<SubagentJob[]> {
    return this.#queue.run(() => this.#read());
  }

  async find(jobId: string): Promise<SubagentJob | undefined> {
    return (await this.list()).find(({ id }) => id === jobId);
  }

  save(job: SubagentJob): Promise<void> {
    return this.#replace(job.id, [job]);
  }

  delete(jobId: string): Promise<void> {
    return this.#replace(jobId, []);
  }

  #replace(jobId: string, replacement: readonly SubagentJob[]): Promise<void> {
    return this.#queue.run(async () => {
      // Saving is an upsert that moves the job to the end: [A, B] with a new A becomes [B, A]. It
      // calls #read directly because list() would wait for the queue slot held here.
      const others = (await this.#read()).filter(({ id }) => id !== jobId);
      const text = JSON.stringify(JobsSchema.parse([...others, ...replacement]));
      if (text.length > MAX_JOURNAL_LENGTH) throw new Error('Subagent journal is too large.');
      await replacePrivateFile(this.#file, text, { temporaryName: `${path.basename(this.#file)}.tmp` });
    });
  }

  async #read(): Promise<SubagentJob[]> {
    const text = await readFile(this.#file, 'utf8').catch((error: unknown) => {
      if (isMissing(error)) return '[]';
      // Other read errors must reject; taking them for an empty journal would let the next save
      // overwrite existing jobs.
      throw error;
    });
    const jobs = text.length > MAX_JOURNAL_LENGTH ? undefined : JobsSchema.safeParse(parseJson(text)).data;
    if (!jobs) await rename(this.#file, `${this.#file}.damaged`).catch(() => undefined);
    return jobs ?? [];
  }
}
