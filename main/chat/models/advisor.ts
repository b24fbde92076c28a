/*
 * Sends an agent's question to the organization's reasoning model and returns the reply as advice.
 * The model is picked by one rule, used both to report its id and to make the request. A request
 * first looks up the task and project that its usage belongs to. Failures of the model request are
 * recorded with their details, while the caller gets a single general code.
 */
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { RecordDiagnostic } from '../../contracts/diagnostics/events.ts';
import type { CapabilityRequestOf } from '../../governance/bridge.ts';
import type { ResolvedHarnessCatalog } from '../../governance/catalogue.ts';
import type { GovernedModelRoute } from '../../governance/records.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import { attributeUsage, type UsageLookup } from '../usage/attribution.ts';
import { ADVISOR_PROMPTS } from './advisor-prompts.ts';
import { MemoryModelTextError, permittedModel, type MemoryModelText } from './one-shot.ts';

const ADVISOR_MAX_TOKENS = 16_000;

interface AdvisorOptions {
  readonly text: Pick<MemoryModelText, 'request'>;
  readonly chatTask: UsageLookup;
  readonly chatProject: UsageLookup;
  readonly record: RecordDiagnostic;
}

/** A second opinion from the organization's reasoning model, which sees the agent's brief and nothing else. */
export class DesktopAdvisor {
  readonly #options: AdvisorOptions;

  constructor(options: AdvisorOptions) {
    this.#options = options;
  }

  /**
   * Undefined means that the catalogue offers no usable advisor; ask would then fail with
   * model_unavailable.
   */
  modelId(catalog: ResolvedHarnessCatalog): string | undefined {
    return advisorModel(catalog)?.id;
  }

  async ask(
    scope: LocalDataScope,
    { sessionId, type, message }: CapabilityRequestOf<'advisor.ask'>,
    signal: AbortSignal,
  ): Promise<{ readonly advice: string }> {
    const { text, chatTask, chatProject, record } = this.#options;
    // Both lookups run side by side and finish before the model is asked. They stand outside the
    // try, so a rejection here would not become advisor_unavailable.
    const [taskId, projectId] = await Promise.all([
      attributeUsage(chatTask(scope, sessionId), 'task', 'advisor', record),
      attributeUsage(chatProject(scope, sessionId), 'project', 'advisor', record),
    ]);
    try {
      const advice = await text.request({
        scope,
        signal,
        instructions: ADVISOR_PROMPTS[type],
        text: message,
        system: true,
        appSessionId: `advisor.${sessionId.replaceAll('_', '-')}`,
        taskId,
        projectId,
        maxTokens: ADVISOR_MAX_TOKENS,
        keepReasoning: true,
        model: requireAdvisorModel,
      });
      return { advice };
    } catch (error) {
      // Must come first: a cancelled request rethrows the signal's reason, and is neither recorded
      // nor reported as an unavailable advisor.
      signal.throwIfAborted();
      const attributes = { type, ...failureAttributes(error) };
      emitOperationDiagnostic(record, {
        component: 'advisor',
        code: 'advisor.failed',
        level: 'warning',
        attributes,
      });
      // The reason stays in the diagnostic above; the agent sees just this code.
      throw new CapabilityFailure('advisor_unavailable');
    }
  }
}

/**
 * A missing default is passed on as null. A permitted model that doesn't authenticate with an API
 * key is treated like no model at all.
 */
function advisorModel(catalog: ResolvedHarnessCatalog): GovernedModelRoute | undefined {
  const model = permittedModel(
    catalog,
    catalog.effectiveConfiguration.modelDefaults.reasoningModelId ?? null,
  );
  return model?.authenticationMode === 'api_key' ? model : undefined;
}

/**
 * Turns the missing model into an error whose reason failureAttributes can read.
 */
function requireAdvisorModel(catalog: ResolvedHarnessCatalog): GovernedModelRoute {
  const model = advisorModel(catalog);
  if (!model) throw new MemoryModelTextError('model_unavailable');
  return model;
}

/**
 * Yields as much as the error knows: an unknown error gives its name, a model error its reason,
 * and one with details also the model and sizes. The message text is left out.
 */
function failureAttributes(error: unknown) {
  if (!(error instanceof MemoryModelTextError))
    return { reason: error instanceof Error ? error.name : 'unknown' };
  if (!error.details) return { reason: error.reason };
  // A null finishReason is omitted below, since spreading false adds no key.
  const { modelId, inputChars, outputCap, finishReason } = error.details;
  return {
    reason: error.reason,
    modelId,
    inputChars,
    outputCap,
    ...(finishReason !== null && { finishReason }),
  };
}
