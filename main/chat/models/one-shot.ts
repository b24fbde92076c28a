/*
 * Gets one complete text from a model through the inference gateway. A request resolves the
 * catalogue, checks that it belongs to the caller's scope, picks a model, obtains a capability
 * token, sizes the output and sends the prompt; the answer is then read within a byte limit and
 * refused unless it is whole and not empty. Failures found on the way become a
 * MemoryModelTextError with a short reason, while an abort surfaces as the signal's own reason.
 * The one state kept between requests is the set of models that refused the reasoning switch.
 */
import { MODEL_CALL_TASK_HEADERS, USAGE_PROJECT_HEADER } from '../../contracts/agents/model-call-headers.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { fieldsOf, type PlainRecord } from '../../contracts/values/records.ts';
import type { ResolvedHarnessCatalog } from '../../governance/catalogue.ts';
import type { GovernedModelRoute } from '../../governance/records.ts';
import { discardBody, readBodyWithin } from '../../support/response-body.ts';
import {
  answerFailure,
  answerText,
  canSkipReasoning,
  DIALECTS,
  finishReason,
  reportedUsage,
  type TextPrompt,
} from './dialects.ts';

const MAX_RESPONSE_BYTES = 262_144;
/**
 * A rough estimate for sizing the output; the margin below absorbs some of its error.
 */
const CHARS_PER_TOKEN = 3;
const CONTEXT_MARGIN_TOKENS = 1024;
/**
 * Stands in for the output limit of a route that states none.
 */
const UNKNOWN_OUTPUT_LIMIT = 32_000;
/** How a provider refuses a parameter that it does not know. */
const REFUSED_PARAMETER = [400, 404, 422];

interface ModelTextDetails {
  readonly modelId: string;
  readonly inputChars: number;
  readonly outputCap: number;
  /**
   * "refused" covers both a refusal in this request and one remembered from an earlier request;
   * "none" means that the switch was not applicable or the caller wanted reasoning kept.
   */
  readonly reasoningOff: 'sent' | 'refused' | 'none';
  readonly finishReason: string | null;
  readonly usage: ReturnType<typeof reportedUsage>;
}

export class MemoryModelTextError extends Error {
  override readonly name = 'MemoryModelTextError';
  readonly reason: string;
  /**
   * Null when the failure came before anything was sent, such as a missing model or a foreign
   * scope.
   */
  readonly details: ModelTextDetails | null;

  constructor(reason: string, details: ModelTextDetails | null = null) {
    super(reason);
    this.reason = reason;
    this.details = details;
  }
}

export interface ModelTextOptions {
  readonly catalog: (scope: LocalDataScope, signal: AbortSignal) => Promise<ResolvedHarnessCatalog>;
  /** The token of a newly issued capability for the inference gateway. */
  readonly capability: (organizationId: string, signal: AbortSignal) => Promise<string>;
  readonly gatewayUrl: string;
  readonly fetch?: (url: string, init: RequestInit) => Promise<Response>;
}

interface ModelTextRequest {
  readonly scope: LocalDataScope;
  /** Carries the caller's deadline. */
  readonly signal: AbortSignal;
  readonly instructions: string;
  readonly text: string;
  /** Sends the instructions as the system prompt instead of before the text. */
  readonly system: boolean;
  /** What the gateway attributes the call to. */
  readonly appSessionId: string;
  readonly taskId?: string | null;
  readonly projectId?: string | null;
  readonly maxTokens: number;
  readonly keepReasoning?: boolean;
  /**
   * Chooses the route from the resolved catalogue; memoryModel is used when this is absent. The
   * choice must still use an API key, or the request fails.
   */
  readonly model?: (catalog: ResolvedHarnessCatalog) => GovernedModelRoute;
}

export function permittedModel(
  catalog: ResolvedHarnessCatalog,
  id: string | null,
): GovernedModelRoute | undefined {
  // A null id permits nothing, so the search below then finds no model. Being listed is not
  // enough: the model must be permitted and enabled too.
  const permitted = id !== null && catalog.effectiveConfiguration.permissions.modelIds.includes(id);
  return catalog.models.find((model) => permitted && model.id === id && model.enabled);
}

/** The organization's small model where the gateway can call it, else its default model. */
export function memoryModel(catalog: ResolvedHarnessCatalog): GovernedModelRoute {
  const { smallModelId, defaultModelId } = catalog.effectiveConfiguration.modelDefaults;
  const small = permittedModel(catalog, smallModelId);
  // A small model with another authentication mode is passed over for the default one. The
  // default's own mode is not checked here but in #chooseModel.
  const model = small?.authenticationMode === 'api_key' ? small : permittedModel(catalog, defaultModelId);
  if (!model) throw new MemoryModelTextError('model_unavailable');
  return model;
}

/** Asks one of the organization's models for one complete text, through the gateway and without the engine. */
export class MemoryModelText {
  readonly #options: ModelTextOptions;
  /**
   * Model ids, kept for the life of this instance, so that a model's later requests skip the
   * attempt that would fail.
   */
  readonly #refusedReasoningSwitch = new Set<string>();

  constructor(options: ModelTextOptions) {
    this.#options = options;
  }

  async request(request: ModelTextRequest): Promise<string> {
    const { scope, signal, instructions, text, system } = request;
    // The model comes first, so no capability is requested when the scope or the model is
    // unsuitable.
    const model = await this.#chooseModel(request);
    const token = await this.#options.capability(scope.organizationId, signal);
    const user = system ? text : `${instructions}\n\n${text}`;
    // Counts the instructions once in either form: they are already inside the user text unless
    // sent as the system prompt.
    const inputChars = user.length + (system ? instructions.length : 0);
    const maxTokens = outputLimit(model, inputChars, request.maxTokens);
    const prompt = { model: model.id, system: system ? instructions : undefined, user, maxTokens };
    const skippable = !request.keepReasoning && canSkipReasoning(model);
    let reasoningOff = skippable && !this.#refusedReasoningSwitch.has(model.id);
    let response = await this.#send(request, model, token, { ...prompt, reasoningOff });
    // These statuses may have another cause than the switch, so the request is repeated without
    // it, and the model is remembered only if that repeat succeeds. If the repeat fails too, its
    // response is the one reported.
    if (reasoningOff && REFUSED_PARAMETER.includes(response.status)) {
      discardBody(response);
      reasoningOff = false;
      response = await this.#send(request, model, token, { ...prompt, reasoningOff });
      if (response.ok) this.#refusedReasoningSwitch.add(model.id);
    }
    // The callback builds the error only when needed. It checks the signal first, so that a passed
    // deadline is not reported as a fault of the model. Without a parsed answer the finish reason
    // and the usage counts are null.
    return readText(response, model, (reason, answer = {}) => {
      signal.throwIfAborted();
      return new MemoryModelTextError(reason, {
        modelId: model.id,
        inputChars,
        outputCap: maxTokens,
        reasoningOff: skippable ? (reasoningOff ? 'sent' : 'refused') : 'none',
        finishReason: finishReason(answer),
        usage: reportedUsage(answer),
      });
    });
  }

  async #chooseModel({
    scope,
    signal,
    model: choose = memoryModel,
  }: ModelTextRequest): Promise<GovernedModelRoute> {
    const catalog = await this.#options.catalog(scope, signal);
    // The catalogue may have arrived after the caller gave up; this stops before any further work.
    signal.throwIfAborted();
    const { userId: accountId, organizationId } = catalog.effectiveConfiguration;
    // The catalogue could belong to another account or organization than the one asked for, and
    // the text must not be sent under that one's policy.
    if (!scopesEqual({ accountId, organizationId }, scope)) throw new MemoryModelTextError('scope_mismatch');
    const model = choose(catalog);
    if (model.authenticationMode !== 'api_key') throw new MemoryModelTextError('authentication_unsupported');
    return model;
  }

  #send(
    request: ModelTextRequest,
    model: GovernedModelRoute,
    token: string,
    prompt: TextPrompt,
  ): Promise<Response> {
    const { appSessionId, taskId, projectId, signal } = request;
    // An absent or empty task or project id leaves its header out altogether.
    const attribution = {
      'x-ostrel-app-session-id': appSessionId,
      ...(taskId && { [MODEL_CALL_TASK_HEADERS.taskId]: taskId }),
      ...(projectId && { [USAGE_PROJECT_HEADER]: projectId }),
    };
    return sendPrompt(this.#options, { model, token, prompt, signal, attribution });
  }
}

interface GatewayPrompt {
  readonly model: GovernedModelRoute;
  readonly token: string;
  readonly prompt: TextPrompt;
  readonly signal: AbortSignal;
  readonly attribution?: Readonly<Record<string, string>>;
}

export function sendPrompt(
  { gatewayUrl, fetch = globalThis.fetch }: ModelTextOptions,
  { model, token, prompt, signal, attribution }: GatewayPrompt,
): Promise<Response> {
  const dialect = DIALECTS[model.providerKind];
  // Resolves for any HTTP status, so callers check response.ok themselves. The version header goes
  // out for all provider kinds. A redirect rejects the call, which keeps the token and the prompt
  // from following it to another address.
  return fetch(gatewayUrl + dialect.path(model.id), {
    method: 'POST',
    headers: {
      authorization: `Bearer ${token}`,
      'content-type': 'application/json',
      'anthropic-version': '2023-06-01',
      ...attribution,
    },
    body: JSON.stringify(dialect.body(prompt)),
    redirect: 'error',
    signal,
  });
}

function outputLimit(model: GovernedModelRoute, inputChars: number, wanted: number): number {
  // With a context of 8192 tokens and 12000 characters of input, the room is 8192 - 4000 - 1024 =
  // 3168, which caps a wanted 8000.
  const room = model.contextTokenLimit - Math.ceil(inputChars / CHARS_PER_TOKEN) - CONTEXT_MARGIN_TOKENS;
  // An input larger than the context makes the room negative; the request then still asks for one
  // token and leaves the refusal to the provider.
  return Math.max(1, Math.min(wanted, model.outputTokenLimit ?? UNKNOWN_OUTPUT_LIMIT, room));
}

async function readText(
  response: Response,
  { providerKind }: GovernedModelRoute,
  failure: (reason: string, answer?: PlainRecord) => Error,
): Promise<string> {
  if (!response.ok) {
    // The body is not read on this path, so it is released before the error is thrown.
    discardBody(response);
    throw failure(`http_${response.status}`);
  }
  if (!response.body) throw failure('empty_body');
  const bytes = await readBodyWithin(response, MAX_RESPONSE_BYTES);
  if (!bytes) throw failure('response_too_large');
  // Invalid JSON throws its own SyntaxError here, not the error built by the callback.
  const answer = fieldsOf(JSON.parse(new TextDecoder().decode(bytes)));
  const text = answerText(answer, providerKind);
  // A reported failure outranks an empty text, and a cut-off answer is refused even when it holds
  // some text.
  const reason = answerFailure(answer) ?? (text === '' ? 'empty_output' : undefined);
  if (reason) throw failure(reason, answer);
  return text;
}
