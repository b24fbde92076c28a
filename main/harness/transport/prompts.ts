/*
 * Sends a prompt to the engine, or resumes an earlier one, and returns the resulting message. A
 * new prompt moves through named stages: the model and its variant are checked, the product's MCP
 * server is made ready, the parts are built, and only then is the prompt handed over. The stage
 * reached decides which error the caller gets if something fails. Observers hear of failures and
 * timings, but cannot change the outcome.
 */
import { OSTREL_PRODUCT_RUNTIME_SERVER_NAME } from '../../contracts/agents/product-tools.ts';
import { OpenCodeTransportError } from '../../contracts/harness/failures.ts';
import { ignoringFailure } from '../../contracts/values/listeners.ts';
import { monotonicClock, type Clock } from '../../support/clock.ts';
import type { TransportMessage, TransportPrompt } from '../engine-transport.ts';
import { projectOpenCodeMessage } from '../projection/engine-records.ts';
import { promptAdmissionDeadlineMs, waitForPromptAdmission } from './admission.ts';
import { quotaRecoveryText, resumePrompt } from './continuation.ts';
import { transportError, type EngineClient } from './engine-client.ts';
import type { FailureReports } from './failure-reports.ts';
import { OpenCodeMcpRecovery } from './mcp-recovery.ts';
import { runnableModels } from './models.ts';
import { preparePrompt, type PreparedPrompt } from './prompt-parts.ts';
import { PromptStageTimer, type PromptStage, type PromptTiming } from './stage-timer.ts';

export interface PromptObservers {
  readonly onPromptFailure?: ((stage: PromptStage, error: unknown) => void) | undefined;
  readonly onPromptTiming?: ((timing: PromptTiming) => void) | undefined;
  readonly monotonic?: Clock | undefined;
}

export class PromptSender {
  readonly #engine: EngineClient;
  readonly #reports: FailureReports;
  readonly #observers: PromptObservers;
  readonly #mcp = new OpenCodeMcpRecovery();

  constructor(engine: EngineClient, reports: FailureReports, observers: PromptObservers) {
    this.#engine = engine;
    this.#reports = reports;
    this.#observers = observers;
  }

  async send(input: TransportPrompt): Promise<TransportMessage> {
    const { onPromptFailure, onPromptTiming, monotonic = monotonicClock } = this.#observers;
    const timer = new PromptStageTimer(monotonic);
    const isResumption = input.delivery === 'resume';
    let outcome: PromptTiming['outcome'] = 'admitted';
    try {
      // The await keeps a rejection inside this try; a bare return of the promise would skip the
      // catch below.
      if (!isResumption) return await this.#admit(input, timer);
      const { info, parts } = await resumePrompt(this.#engine, input);
      return projectOpenCodeMessage(info, parts);
    } catch (error) {
      outcome = 'failed';
      // The observer gets the original error and the stage at which it happened. If the observer
      // itself throws, the report and the mapped error still follow.
      ignoringFailure(() => onPromptFailure?.(timer.stage, error));
      this.#reports.report('sendPrompt', error);
      // A prompt that may have reached the engine is never reported as not sent.
      const isHandedOver = isResumption || timer.stage === 'prompt-admission';
      throw isHandedOver ? transportError(error) : new OpenCodeTransportError('prompt_not_admitted');
    } finally {
      // Runs after the catch has set the outcome, so a failed send is timed as 'failed'.
      // Resumptions are not timed.
      if (!isResumption) ignoringFailure(() => onPromptTiming?.(timer.timing(outcome)));
    }
  }

  async #admit(input: TransportPrompt, timer: PromptStageTimer): Promise<TransportMessage> {
    const { agent, variant, messageId, delivery } = input;
    const model = { providerID: input.model.providerId, modelID: input.model.modelId };
    const client = await this.#engine.ofMovedSession(input.sessionId, input.directory);
    // With a recovery message id, the text built from it replaces the input's text in both the
    // prompt and the returned message.
    const text =
      input.quotaRecoveryMessageId === undefined ? input.text : await quotaRecoveryText(client, input);

    // Started before the model check, so that both waits overlap.
    const connected = this.#mcp.ensure(client, OSTREL_PRODUCT_RUNTIME_SERVER_NAME);
    // Awaited below, unless the model is not ready.
    connected.catch(() => undefined);

    timer.enter('model-readiness');
    const ready = runnableModels(await client.read('provider.list', {})).find(
      ({ id, providerID }) => id === model.modelID && providerID === model.providerID,
    );
    if (!ready) throw new OpenCodeTransportError('unavailable');
    if (variant !== null) {
      timer.enter('model-variant');
      // Looks at own keys only, so a variant called 'toString' does not match an inherited member.
      if (!Object.hasOwn(ready.variants, variant)) throw new OpenCodeTransportError('conflict');
    }

    timer.enter('mcp-readiness');
    await connected;

    timer.enter('prompt-prepare');
    // A prompt with a delivery mode must bring its own message id; a generated one is not accepted
    // there.
    if (delivery !== undefined && messageId === null) throw new OpenCodeTransportError('prompt_not_admitted');
    const prompt = preparePrompt({ ...input, text });
    const send = (signal?: AbortSignal) => {
      const { sessionID, messageID, parts } = prompt;
      const choices = { model, agent: agent ?? undefined, variant: variant ?? undefined };
      // The stage changes inside the function, just before the call. Anything that fails earlier
      // is therefore still reported as not admitted.
      timer.enter('prompt-admission');
      return client.call('session.promptAsync', { sessionID, messageID, ...choices, parts }, signal);
    };
    // Without a caller's id, the engine's acceptance of the call is enough and the returned
    // message is built locally. With an id, the message comes from the admission wait, whose
    // deadline depends on the files.
    if (messageId === null) {
      const sent = asSent(input, prompt, Date.now());
      await send();
      return sent;
    }
    const { info, parts } = await waitForPromptAdmission(
      client,
      prompt,
      promptAdmissionDeadlineMs(input.files),
      send,
    );
    return projectOpenCodeMessage(info, parts);
  }
}

/**
 * Describes the prompt as a completed user message from local data. It holds the user's text and
 * files but leaves out the synthetic note and skill parts.
 */
function asSent(
  { files, agent, model }: TransportPrompt,
  prompt: PreparedPrompt,
  now: number,
): TransportMessage {
  // Start and completion share one time, taken before the call to the engine. The file ids below
  // match by index, since they were made from the same files array.
  const times = { startedAtMs: now, completedAtMs: now };
  return {
    id: prompt.messageID,
    sessionId: prompt.sessionID,
    parentMessageId: null,
    role: 'user',
    parts: [
      { type: 'text', id: prompt.textPartId, text: prompt.text, synthetic: false, ignored: false, ...times },
      ...files.map(({ uri, mimeType, displayName }, index) => ({
        type: 'file' as const,
        id: prompt.filePartIds[index] as string,
        uri,
        mimeType,
        displayName,
      })),
    ],
    state: 'complete',
    agentName: agent,
    providerId: model.providerId,
    modelId: model.modelId,
    createdAtMs: now,
    completedAtMs: now,
    finishReason: null,
    tokens: null,
    error: null,
    summary: false,
  };
}
