/*
 * Admits a tool call as a subagent job: it checks the call, finds or creates the child
 * conversation, saves the job in the journal and launches it. `admit` derives the job id and
 * remembers the promise of the result, `#prepare` does everything up to the saved job, and
 * `#start` reports and launches it. The journal is shared with recovery, so a job saved before an
 * interruption can be taken up again under the same id. When a job cannot be started, `#withdraw`
 * removes it or leaves its end to recovery.
 */
import { z } from 'zod';
import { PDF_READER_AGENT } from '../../contracts/agents/engine-names.ts';
import type { EngineAgent, EngineSession } from '../../contracts/engine/parts.ts';
import type { ToolContext, ToolResult } from '../../contracts/engine/tool.ts';
import { BoundedMap } from '../../contracts/values/recent-map.ts';
import { trimmedText } from '../../contracts/values/trimmed-text.ts';
import { sha256 } from '../../support/digest.ts';
import { anySignal } from '../../support/wait.ts';
import { parseToolArguments } from '../tools/adapt.ts';
import type { SubagentJob } from './journal.ts';
import { isPromptFor, subagentPrompt } from './messages.ts';
import type { SubagentRecovery, SubagentServices } from './recovery.ts';
import { isActive, isWorkRejected } from './sessions.ts';

/** So many calls are recognised when they are delivered again, which happens soon or never. */
const MAX_REMEMBERED_CALLS = 1024;

/**
 * Reaches the model as the output of a background call. A call that waits uses just the metadata
 * of the running reply.
 */
const RUNNING_NOTE =
  'The subagent is working in the background, and you will be notified automatically when it finishes. ' +
  "Go on with independent work; neither poll nor duplicate the subagent's work. " +
  'When nothing independent is left, end your turn instead of waiting or sleeping in it: results arrive as new messages, one at a time, each waiting until the current turn ends.';
/**
 * Stored as the final result of a withdrawn job whose end could not be reported at once.
 */
const NEVER_STARTED = { status: 'cancelled', output: 'The subagent was not started.' } as const;

/**
 * Unknown keys are rejected. An omitted `background` stays absent in the parsed input, and the
 * methods below read it as false.
 */
export const SubagentInputSchema = z.strictObject({
  agent: trimmedText(120).describe('The ID of the specialized agent to use.'),
  description: trimmedText(240).describe('A short 3-5 word label displayed to the user.'),
  prompt: z.string().min(1).max(100_000).describe('All relevant context and instructions for the subagent.'),
  background: z
    .boolean()
    .describe(
      'Optional; omit or use false to wait for completion. Use true to return immediately and notify this conversation when the subagent finishes.',
    )
    .optional(),
});
type SubagentInput = z.output<typeof SubagentInputSchema>;

/** Turns calls of the `subagent` tool into jobs. A call that is delivered twice is one job. */
export class SubagentAdmission {
  readonly #services: SubagentServices;
  readonly #recovery: SubagentRecovery;
  /**
   * Holds promises and not finished results, so a second delivery joins a call that is still being
   * prepared or is running.
   */
  readonly #admitted = new BoundedMap<
    string,
    { readonly signature: string; readonly result: Promise<ToolResult> }
  >(MAX_REMEMBERED_CALLS);

  constructor(services: SubagentServices, recovery: SubagentRecovery) {
    this.#services = services;
    this.#recovery = recovery;
  }

  async admit(args: unknown, call: ToolContext): Promise<ToolResult> {
    // Either the end of this call or the end of the job service stops the preparation.
    const signal = anySignal(call.abort, this.#services.jobs.lifetime);
    signal.throwIfAborted();
    // The id below is built from this value. Without it, two calls in one message would become the
    // same job.
    if (!call.callID) throw new Error('Subagent admission requires a trusted tool call ID.');
    const input = parseToolArguments('subagent', SubagentInputSchema, args);
    // The id depends on nothing but session, message and call, so the same call gets the same id
    // after a restart and is found in the journal. It is the prefix plus the first 40 characters
    // of the digest.
    const jobId = `msg_subagent_${sha256(`${call.sessionID}:${call.messageID}:${call.callID}`).slice(0, 40)}`;
    // A digest is kept instead of the input, whose prompt alone may have 100,000 characters.
    const signature = sha256(JSON.stringify(input));
    const earlier = this.#admitted.get(jobId);
    // The same id with other arguments is an error: returning the earlier result would answer a
    // question that was not asked.
    if (earlier && earlier.signature !== signature) {
      throw new Error('Subagent call arguments changed during redelivery.');
    }
    if (earlier) return earlier.result;
    // Nothing is awaited between the lookup above and the `set` below, so two deliveries cannot
    // both find the map empty and start two jobs.
    const result = this.#prepare(jobId, input, call, signal).then((job) => this.#start(job, call));
    // A failed promise stays in the map too, so a redelivery receives the same failure instead of
    // a second attempt.
    this.#admitted.set(jobId, { signature, result });
    return result;
  }

  /**
   * Runs the checks and the permission question before it creates a child, and saves the job last.
   * A call refused on the way therefore leaves no new job in the journal.
   */
  async #prepare(
    id: string,
    input: SubagentInput,
    call: ToolContext,
    signal: AbortSignal,
  ): Promise<SubagentJob> {
    const { sessions, journal } = this.#services;
    const { description, background = false } = input;
    // Waits for the sweep of recovery, so that the lookup sees the journal as the sweep left it.
    await this.#recovery.swept;
    const recovered = await journal.find(id);
    signal.throwIfAborted();

    const parent = await sessions.get(call.sessionID);
    // A session with a parent is itself a subagent. Refusing it here keeps the nesting at one
    // level.
    if (parent.parentID !== undefined) throw new Error('Subagent depth limit reached (1).');
    if (!isActive(parent) || parent.directory !== call.directory)
      throw new Error('Parent conversation is unavailable.');
    const { name: agent, model } = chooseAgent(await sessions.agents(), input.agent);
    // Comes before the child is created, so when this rejects, no conversation is left behind. A
    // recovered job passes through it again.
    await call.ask({
      permission: 'subagent',
      patterns: [agent],
      always: [agent],
      metadata: { description, agent },
    });

    // A recovered job goes on in the child it already had. Creating another would split one call
    // over two conversations.
    const child = recovered
      ? await this.#recoveredChild(recovered, input)
      : await sessions.create(parent, description, agent);
    signal.throwIfAborted();
    // Done for new and recovered children alike, and before the job is saved or returned, so the
    // child is registered by the time the job launches.
    await sessions.register(parent.id, child, agent, { messageId: call.messageID, callId: call.callID });
    // The saved job is returned as it stands, with the prompt and model chosen the first time.
    if (recovered) return recovered;
    // An agent without a model of its own uses the one of the parent conversation.
    const { providerID, modelID } = model ?? (await sessions.model(parent.id));
    const job = {
      id,
      parentID: parent.id,
      sessionID: child.id,
      agent,
      description,
      prompt: subagentPrompt(agent, input.prompt),
      model: { providerID, modelID },
      background,
      result: null,
    };
    // Saved before anything is launched, so that a redelivery after an interruption finds the job
    // and its child.
    await journal.save(job);
    return job;
  }

  /**
   * Accepts the stored job only if the call still asks for the same work and its child can still
   * be used; otherwise it throws and nothing is launched.
   */
  async #recoveredChild(job: SubagentJob, input: SubagentInput): Promise<EngineSession> {
    const { agent, description, prompt, background = false } = input;
    // An omitted `background` equals a stored false here, because the default is applied on both
    // sides.
    const isSameCall =
      job.agent === agent && job.description === description && job.background === background;
    // The stored prompt was built by `subagentPrompt` and can differ from the raw input, so it is
    // compared through `isPromptFor`.
    if (!isSameCall || !isPromptFor(job, prompt))
      throw new Error('Subagent call arguments changed during recovery.');
    const child = await this.#services.sessions.get(job.sessionID);
    // The child must belong to the parent named in the job, lie in the directory of these services
    // and still be active.
    if (child.parentID !== job.parentID || child.directory !== this.#services.directory || !isActive(child)) {
      throw new Error('The conversation is not an active child of this parent.');
    }
    return child;
  }

  /**
   * Reports the job before launching it. A background call returns at once, while any other waits
   * for the child and turns an unsuccessful end into an error.
   */
  async #start(job: SubagentJob, call: ToolContext): Promise<ToolResult> {
    const { sessions, jobs } = this.#services;
    const { sessionID, agent, description: title, background } = job;
    try {
      await sessions.report(job, 'pending');
      // The last point at which an abort can withdraw the job. It stands inside the `try`, so an
      // abort is cleaned up in the same way as a failed report.
      call.abort.throwIfAborted();
    } catch (error) {
      await this.#withdraw(job, error);
      throw error;
    }
    const reply = (status: string, output: string) => ({
      title,
      metadata: { sessionID, agent, description: title, background, status },
      output: JSON.stringify({ status, output }),
    });
    const running = reply('running', RUNNING_NOTE);
    // Published before the launch, so the session id of the child is known while a waiting call is
    // still running.
    call.metadata({ title, metadata: running.metadata });
    const launched = jobs.launch(job);
    // The launched promise is not awaited for a background job, and no abort listener is added, so
    // ending the call does not stop the child from here.
    if (background) return running;

    // Ends the child together with a waiting call. Nothing is awaited between the abort check
    // above and this listener, so an abort cannot slip through in between.
    const stopChild = () => void sessions.abort(sessionID);
    call.abort.addEventListener('abort', stopChild);
    // The listener goes whether the job succeeds or fails. Otherwise a later abort of the call
    // would still act on the finished child.
    const { status, output } = await launched.finally(() =>
      call.abort.removeEventListener('abort', stopChild),
    );
    // Any other end reaches the model as a failed call: status `cancelled` with output `x` becomes
    // "Subagent cancelled: x".
    if (status !== 'completed') throw new Error(`Subagent ${status}: ${output}`);
    return reply(status, output);
  }

  /** The model is told that the call failed, so the job must never run, and no task may go on waiting for it. */
  async #withdraw(job: SubagentJob, cause: unknown): Promise<void> {
    const { sessions, journal } = this.#services;
    try {
      // Rejected work gets no further report, and its journal entry is simply deleted below.
      if (!isWorkRejected(cause)) await sessions.report(job, 'delivered');
    } catch {
      // If the report fails, the entry is kept with a final result, so recovery has something to
      // deliver. It is saved first because recovery is given only the id.
      await journal.save({ ...job, background: true, result: NEVER_STARTED });
      return this.#recovery.add(job.id);
    }
    // Reached when the end was reported or needed no report, so nothing is left to recover.
    await journal.delete(job.id);
  }
}

/**
 * The name must match exactly. Primary agents are refused, and hidden ones too, with the PDF
 * reader as the single exception. All refusals give the same message, so the caller cannot tell a
 * hidden agent from an unknown one.
 */
function chooseAgent(agents: readonly EngineAgent[], name: string): EngineAgent {
  const agent = agents.find((known) => known.name === name);
  if (!agent || agent.mode === 'primary' || (agent.hidden && name !== PDF_READER_AGENT)) {
    throw new Error(`Unavailable subagent: ${name}`);
  }
  return agent;
}
