/*
 * Forwards model and MCP requests to their gateways and streams the replies back to the engine.
 * Each call is authorized, sent through an `UpstreamCall` that draws on a shared capability cache,
 * checked by `acceptReply` and written out by `stream`. Chat completions get more treatment:
 * images may be trimmed before sending and again after a 413, and the reply may pass through a
 * language guard and a cache usage observer. Those two wrap the chunks lazily, so their work
 * happens while `stream` reads.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { EnvHttpProxyAgent, fetch } from 'undici';
import { PROMPT_CACHE_PLUGIN_HEADERS } from '../../contracts/agents/model-call-headers.ts';
import { modelGatewayFailureDetails } from '../../contracts/harness/model-failure-classification.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { readRequestBody } from '../../support/loopback-server.ts';
import { operationFailure } from '../../support/operation-failure.ts';
import { discardBody } from '../../support/response-body.ts';
import type { RelayAccess, RelayCall } from './call.ts';
import { GatewayCapabilityCache } from './capability-cache.ts';
import { refuseForQuota } from './failures.ts';
import { RequestMediaLimits, type TrimmedRequest } from './model-calls/image-budget.ts';
import { guardReplyLanguage, needsLanguageGuard } from './model-calls/language-guard.ts';
import { PromptCacheTracker, type PromptCacheTracking } from './model-calls/prompt-cache.ts';
import { PromptCacheUsageReader } from './model-calls/reply-usage.ts';
import { ModelRequestBody } from './model-calls/request-body.ts';
import type { RelayOptions } from './options.ts';
import { CHAT_COMPLETIONS_PATH, modelInPath } from './routes.ts';
import { UpstreamCall, type UpstreamRequest } from './upstream-call.ts';
import {
  forwardedRequestHeaders,
  forwardedResponseHeaders,
  usageAttributionHeaders,
} from './upstream-headers.ts';
import {
  isQuotaRefusal,
  mediaType,
  providerPayload,
  readRefusalSnapshot,
  replyIds,
  type ProviderPayload,
} from './upstream-replies.ts';

const MAX_REQUEST_BYTES = 32 * 1024 * 1024;
/**
 * Counts the sends after the first, so one completion goes out at most four times before its 413
 * is passed on; language retries are separate.
 */
const MAX_IMAGE_RETRIES = 3;

/** A model request as it is sent, after the checks have read it. */
interface PreparedModelRequest {
  readonly body: ModelRequestBody;
  readonly guarded: boolean;
}

/** Passes a relay's model and connector calls on to the gateways and streams the replies back. */
export class GatewayForwarder {
  readonly #options: RelayOptions;
  /**
   * Shared by model and MCP calls, so a pair dropped by one call is renewed for both kinds.
   */
  readonly #capabilities: GatewayCapabilityCache;
  readonly #imageLimits = new RequestMediaLimits();
  readonly #promptCache: PromptCacheTracker;
  /** A model may think, and an event stream stay silent, for longer than any default timeout. */
  readonly #connections = new EnvHttpProxyAgent({ headersTimeout: 0, bodyTimeout: 0 });

  constructor(options: RelayOptions, access: RelayAccess) {
    this.#options = options;
    this.#capabilities = new GatewayCapabilityCache(options, access);
    this.#promptCache = new PromptCacheTracker(options.now);
  }

  invalidate(): void {
    this.#capabilities.invalidate();
  }

  close(): Promise<void> {
    this.invalidate();
    // `destroy` aborts requests still under way, whereas undici's `close` would wait for them, and
    // an event stream may stay open indefinitely.
    return this.#connections.destroy();
  }

  async forward(call: RelayCall): Promise<void> {
    // A request that is no POST, such as the GET that opens an MCP event stream, is passed on
    // without a body.
    if (call.request.method !== 'POST') return this.#forwardMcp(call, null);
    const body = await readRequestBody(call.request, MAX_REQUEST_BYTES);
    if (!body) return call.refuse(413);
    return call.route === 'llm'
      ? this.#forwardModel(call, new ModelRequestBody(body))
      : this.#forwardMcp(call, body);
  }

  async #forwardMcp(call: RelayCall, body: Buffer | null): Promise<void> {
    const { authorizeMcpCall, configuration } = this.#options;
    // A null body gives a null message, while malformed JSON throws here, before anything is sent
    // to the gateway.
    const message: unknown = body && JSON.parse(body.toString());
    const { jsonrpc, method, id } = fieldsOf(message);
    // The id is tested by type because 0 is a valid id. It is stored before authorization, so that
    // a refusal there can already be answered as a tool result.
    if (jsonrpc === '2.0' && method === 'tools/call' && (typeof id === 'string' || typeof id === 'number')) {
      call.toolCallId = id;
    }
    const authorize = async () => {
      if (body) await authorizeMcpCall(call.path, message, call.signal);
    };
    // A refusal here ends the call before any request goes out. The same function is handed to the
    // upstream call, so that the question can be put again.
    await authorize();
    const upstream = new UpstreamCall(call, {
      audience: 'mcp',
      capabilities: this.#capabilities,
      headers: forwardedRequestHeaders(call),
      authorize,
      transmit: (request) => this.#transmit(configuration.mcpBaseUrl + call.path, request),
    });
    const reply = await upstream.sendWithRenewal(body);
    acceptReply(call, reply);
    // The gateway did not accept the capability, so the next request must not reuse it. The reply
    // itself still goes to the engine.
    if (reply.status === 401 || reply.status === 403) upstream.dropCapability();
    await stream(call, reply, { contentType: reply.headers.get('content-type'), chunks: reply.body });
  }

  async #forwardModel(call: RelayCall, received: ModelRequestBody): Promise<void> {
    // Other model paths are forwarded with their body unchanged: no trimming, cache tracking,
    // language guard or retry after a 413.
    const isCompletion = call.path === CHAT_COMPLETIONS_PATH;
    const trimmed = isCompletion ? this.#imageLimits.prepare(received) : undefined;
    if (trimmed) call.record('media.trimmed', 'info', trimFacts(received, trimmed));
    const body = trimmed?.body ?? received;
    // Tracking starts from the trimmed body, since that is what the provider will see.
    const tracking = isCompletion
      ? this.#promptCache.begin(
          body,
          call.header(PROMPT_CACHE_PLUGIN_HEADERS.lineage),
          call.header(PROMPT_CACHE_PLUGIN_HEADERS.events),
        )
      : undefined;
    try {
      // A model named in the path takes precedence over the one in the body; the id may be null if
      // neither names one.
      const modelId = modelInPath(call.path) ?? body.model;
      const first = prepare(body, isCompletion);
      // After trimming, this is a separate body whose tree `prepare` has not released. Without
      // trimming it is the same object, so `release` has to bear a second call.
      received.release();
      const upstream = await this.#openModelCall(call, modelId, tracking);
      const { reply, sent } = await this.#sendModelRequest(call, upstream, first, isCompletion);
      acceptReply(call, reply);
      // Leaves before the next check, so a quota refusal with status 403 does not cost a valid
      // capability. The `await` keeps `finally` from running before the refusal is answered.
      if (isQuotaRefusal(reply)) return await this.#relayQuotaRefusal(call, reply);
      if (reply.status === 401 || reply.status === 403) upstream.dropCapability();
      let payload = this.#payload(reply);
      // The guard gets `sent.body`, not the first body, because a 413 may have shrunk it. The
      // observer is wrapped around the guard and so reads the chunks that the engine receives.
      if (reply.ok && sent.guarded) payload = this.#guard(call, upstream, sent.body, payload);
      if (reply.ok && tracking) payload = observeUsage(call, reply, tracking, payload);
      await stream(call, reply, payload);
    } finally {
      // Covers refusals, errors and streams cut short. It also runs after a normal finish, so
      // `abandon` has to tolerate that.
      tracking?.abandon();
    }
  }

  async #openModelCall(
    call: RelayCall,
    modelId: string | null,
    tracking: PromptCacheTracking | undefined,
  ): Promise<UpstreamCall> {
    const { authorizeModel, configuration } = this.#options;
    const authorize = () => authorizeModel(modelId, call.signal);
    await authorize();
    // Later headers win, so tracking and attribution replace entries of the same name that came
    // from the engine.
    return new UpstreamCall(call, {
      audience: 'llm',
      capabilities: this.#capabilities,
      headers: {
        'x-ostrel-quota-stream': '1',
        ...forwardedRequestHeaders(call),
        ...tracking?.headers,
        ...(await usageAttributionHeaders(call, this.#options)),
      },
      authorize,
      transmit: (request) => this.#transmit(configuration.llmBaseUrl + call.path, request),
    });
  }

  /** Sends a chat completion again with fewer images for as long as the model refuses it as too large. */
  async #sendModelRequest(
    call: RelayCall,
    upstream: UpstreamCall,
    first: PreparedModelRequest,
    canShrink: boolean,
  ): Promise<{ reply: Response; sent: PreparedModelRequest }> {
    let sent = first;
    let reply = await upstream.sendWithRenewal(sent.body.bytes);
    for (let retry = 0; canShrink && reply.status === 413 && retry < MAX_IMAGE_RETRIES; retry++) {
      // Each round shrinks what was sent last, not the original, so the reductions add up.
      const smaller = this.#imageLimits.shrink(sent.body);
      sent.body.release();
      // With nothing left to drop, the 413 goes back to the engine. This check must precede
      // `discardBody`, or that reply would have lost its body.
      if (!smaller) break;
      discardBody(reply);
      call.record('media.retry', 'warning', trimFacts(sent.body, smaller));
      sent = prepare(smaller.body, true);
      reply = await upstream.send(sent.body.bytes);
    }
    return { reply, sent };
  }

  /** The engine learns of the limit even when the snapshot that came with it cannot be read. */
  async #relayQuotaRefusal(call: RelayCall, reply: Response): Promise<void> {
    const snapshot = await readRefusalSnapshot(reply);
    if (snapshot) this.#options.quotas.accept(snapshot);
    refuseForQuota(call, 'gateway', reply.headers.get('x-ostrel-gateway-request-id') ?? randomUUID());
  }

  #payload(reply: Response): ProviderPayload {
    return providerPayload(reply, (snapshot) => this.#options.quotas.accept(snapshot));
  }

  #guard(
    call: RelayCall,
    upstream: UpstreamCall,
    body: ModelRequestBody,
    payload: ProviderPayload,
  ): ProviderPayload {
    // The guard works on event streams; a reply in plain JSON, or one without a body, passes
    // unchanged.
    if (!payload.chunks || mediaType(payload.contentType) !== 'text/event-stream') return payload;
    const chunks = guardReplyLanguage(body, payload.chunks, {
      send: async (retryBody) => {
        call.record('language.retry', 'info');
        try {
          const reply = await upstream.send(retryBody);
          // The second reply goes through `#payload` too, so the quota snapshots it carries are
          // accepted like those of the first.
          if (reply.ok && reply.body) return this.#payload(reply).chunks;
          discardBody(reply);
          call.record('language.retry.failed', 'warning', { httpStatus: reply.status });
        } catch (error) {
          // If the call has ended, the abort is thrown on instead of being recorded as a failed
          // retry. Other errors end in null, which tells the guard that there is no second reply.
          call.signal.throwIfAborted();
          call.record('language.retry.failed', 'warning', { ...operationFailure(error) });
        } finally {
          // Restores the stage whatever the retry did to it, so that a later failure is attributed
          // to the stream still being written.
          call.stage = 'upstream-stream';
        }
        return null;
      },
      finished: (languageRepeated) => call.record('language.retry.finished', 'info', { languageRepeated }),
    });
    return { ...payload, chunks };
  }

  async #transmit(url: string, request: UpstreamRequest): Promise<Response> {
    // Redirects are not followed, so the headers of this request go to no other address. The 3xx
    // reply comes back as it is and `acceptReply` rejects it.
    const reply = await fetch(url, { ...request, redirect: 'manual', dispatcher: this.#connections });
    return reply as unknown as Response;
  }
}

/** The last look at a request's parsed tree: only its bytes stay in memory while the reply streams. */
function prepare(body: ModelRequestBody, isCompletion: boolean): PreparedModelRequest {
  const guarded = isCompletion && needsLanguageGuard(body);
  body.release();
  return { body, guarded };
}

function trimFacts(before: ModelRequestBody, { body, droppedImages, mediaLimitBytes }: TrimmedRequest) {
  return {
    requestBytes: before.bytes.byteLength,
    sentBytes: body.bytes.byteLength,
    droppedImages,
    mediaLimitBytes,
  };
}

function acceptReply(call: RelayCall, reply: Response): void {
  // Recorded before the stage moves on, so this event still carries the stage in which the headers
  // arrived.
  call.record('upstream.headers', reply.ok ? 'info' : 'error', {
    httpStatus: reply.status,
    ...(call.route === 'llm' && modelGatewayFailureDetails(forwardedResponseHeaders(reply))),
    ...replyIds(reply),
  });
  call.stage = 'upstream-stream';
  // Statuses 300 to 399 are rejected, so 299 and 400 pass. The stage has already changed, which
  // keeps `connectionFailed` from taking a redirect for a transport failure.
  if (reply.status < 300 || reply.status >= 400) return;
  discardBody(reply);
  throw new Error('Gateway redirect is unavailable.');
}

/** Compares the cached tokens that the provider reports at the end of its reply with what was expected. */
function observeUsage(
  call: RelayCall,
  reply: Response,
  tracking: PromptCacheTracking,
  { contentType, chunks }: ProviderPayload,
): ProviderPayload {
  async function* observed(source: AsyncIterable<Uint8Array>) {
    const reader = new PromptCacheUsageReader(mediaType(contentType) === 'text/event-stream');
    for await (const chunk of source) {
      // The chunk goes out first, so reading the usage does not delay it; the reader sees it once
      // the next chunk is asked for.
      yield chunk;
      reader.push(chunk);
    }
    // Reached when the source has run to its end. If the engine leaves early, the generator stops
    // at its `yield` and the tracking is abandoned by `#forwardModel`.
    const seen = tracking.finish(reader.finish(), replyIds(reply).gatewayRequestId);
    if (!seen) return;
    call.record('cache.observed', 'info', {
      cacheVerdict: seen.verdict,
      cacheExpectedCount: seen.expectedTokens,
      cacheReadCount: seen.cachedTokens,
      inputCount: seen.promptTokens,
      cacheBreakAt: seen.breakAt,
      cacheReasons: seen.reasons.join(',') || null,
      cacheIdleSeconds: seen.idleSeconds,
    });
  }
  return { contentType, chunks: chunks && observed(chunks) };
}

async function stream(
  call: RelayCall,
  reply: Response,
  { contentType, chunks }: ProviderPayload,
): Promise<void> {
  const { response, signal } = call;
  // The headers are flushed at once, so the engine sees the status while the model is still
  // thinking. The payload's content type comes last and overrides a forwarded one.
  response
    .writeHead(reply.status, {
      'cache-control': 'no-store',
      ...forwardedResponseHeaders(reply),
      ...(contentType !== null && { 'content-type': contentType }),
    })
    .flushHeaders();
  for await (const chunk of chunks ?? []) {
    // A false return means the write buffer is full, so reading pauses until it drains, and a slow
    // engine does not make the reply pile up in memory. The signal ends the wait if the engine
    // leaves, when `drain` might never come.
    if (!response.write(chunk)) await once(response, 'drain', { signal });
  }
  // Not reached when a chunk fails, which leaves the response open for `answerFailure` to destroy.
  response.end();
}
