// One day's work on one project: the digest, then the consolidation.
import type { DiagnosticAttributes } from '../../contracts/diagnostics/events.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { failureReason, type MemoryLog } from './diagnostics.ts';
import { digestProject } from './digest.ts';
import { dreamProject } from './dream.ts';
import type { MemoryPass } from './jobs.ts';
import type { MemoryProject } from './layout.ts';

interface ProjectWork {
  readonly project: MemoryProject;
  readonly since: string | null;
  /**
   * Handed on to digestProject and called once more with its final result, so it must accept
   * repeated calls.
   */
  readonly onDigested: (until: string) => void;
  readonly log: MemoryLog;
}

/** True when neither job failed. Rejects only when the pass was cancelled. */
export async function workOnProject(pass: MemoryPass, work: ProjectWork): Promise<boolean> {
  // Builds the handler for one job's error. A cancelled pass is thrown on, while any other error
  // is logged under the given code and becomes false.
  const failed = (code: string) => (error: unknown) => {
    pass.signal.throwIfAborted();
    work.log.warn(code, { reason: failureReason(error) });
    return false;
  };
  // A failed digest does not stop the consolidation, which can still work on what the memory
  // already holds.
  const digested = await digest(pass, work).catch(failed('digest.failed'));
  const dreamed = await dreamProject(pass, work.project).then((result) => {
    work.log.info('dream.finished', result);
    return true;
  }, failed('dream.failed'));
  return digested && dreamed;
}

async function digest(pass: MemoryPass, { project, since, onDigested, log }: ProjectWork): Promise<boolean> {
  const { written, chats, requests, until, complete, failure } = await digestProject(
    pass,
    project,
    since,
    onDigested,
  );
  // Reported before the failure is looked at, so progress made ahead of a failed request is passed
  // on as well.
  onDigested(until);
  if (failure) {
    const attributes = { reason: failureReason(failure), written: Number(written), requests };
    log.warn('digest.failed', { ...attributes, ...requestDetails(failure) });
    return false;
  }
  const outcome = written ? 'written' : 'nothing_new';
  log.info('digest.finished', { outcome, count: chats, requests, complete: Number(complete) });
  return true;
}

/** What a model's failure says of its request, as far as it does. */
function requestDetails(failure: Error): DiagnosticAttributes {
  const { modelId, inputChars, outputCap, reasoningOff, finishReason, usage } = fieldsOf(
    'details' in failure ? failure.details : null,
  );
  // Renamed so that the token counts stand beside the request's own fields in one flat record.
  const { input: usageInput, output: usageOutput, reasoning: usageReasoning } = fieldsOf(usage);
  const all = {
    modelId,
    inputChars,
    outputCap,
    reasoningOff,
    finishReason,
    usageInput,
    usageOutput,
    usageReasoning,
  };
  // Keeps strings and numbers only; undefined, booleans and objects drop out. Details of {
  // modelId: 'm', usage: { input: 900 } } become { modelId: 'm', usageInput: 900 }.
  return Object.fromEntries(
    Object.entries(all).flatMap(([name, value]) =>
      typeof value === 'string' || typeof value === 'number' ? [[name, value]] : [],
    ),
  );
}
