/*
 * Answers model calls on four provider routes. A call passes a fixed chain of checks (capability,
 * route, request, policy, quota, files), and the first that fails throws a refusal before the
 * model is asked. Then the route's format writes the model's answer, and the usage is recorded
 * through a callback as the answer is written. All four routes share this path; they differ in the
 * format that reads and writes and in the kind of model they serve.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { blockingQuotas } from '../../main/contracts/usage/blocking.ts';
import { QUOTA_STREAM_CONTENT_TYPE } from '../../main/contracts/usage/quota-stream.ts';
import { nativeMediaType } from '../../main/support/native-media.ts';
import type { Clock } from '../backend/clock.ts';
import { bearerOf, type Call, type Reply } from '../backend/http/calls.ts';
import type { RowStore } from '../backend/store/rows.ts';
import type { GatewayCapabilities } from './capabilities.ts';
import type { Entry, Model, ModelRequest, WireFormat } from './exchange.ts';
import { chatCompletions } from './formats/chat-completions.ts';
import { GENERATE_CONTENT_PATH, generateContent } from './formats/generate-content.ts';
import { messages } from './formats/messages.ts';
import { responses } from './formats/responses.ts';
import { GATEWAY_MODELS, type ProviderKind } from './models.ts';
import { GatewayRefusal, providerRefusal } from './refusals.ts';
import { frameQuotaStream, writeAnswer } from './reply.ts';
import { policyOf, quotaSnapshot, recordUsage } from './usage.ts';

export const GATEWAY_PATH = '/llm/';

/**
 * `kind` ties a route to the models it may serve: a model of another kind is refused there even if
 * the member has access to it.
 */
const ROUTES: readonly { path: RegExp; kind: ProviderKind; format: WireFormat }[] = [
  { path: /^\/llm\/v1\/chat\/completions$/, kind: 'custom', format: chatCompletions },
  { path: /^\/llm\/v1\/responses$/, kind: 'openai', format: responses },
  { path: /^\/llm\/v1\/messages$/, kind: 'anthropic', format: messages },
  { path: GENERATE_CONTENT_PATH, kind: 'google', format: generateContent },
];

export interface GatewayOptions {
  readonly store: RowStore;
  readonly clock: Clock;
  readonly capabilities: GatewayCapabilities;
  readonly model: Model;
}

/** A model call: checks the capability, the member's policy and the quota, lets the model answer, and counts the usage. */
export async function answerModelCall(options: GatewayOptions, call: Call): Promise<Reply> {
  // Made before anything can fail, so a refusal carries a request ID just as a successful reply
  // does.
  const requestId = randomUUID();
  try {
    return await answer(options, call, requestId);
  } catch (error) {
    // A refusal leaves as a thrown `Reply`, not as a returned one, so the caller has to catch it.
    // Other errors pass through unchanged.
    throw error instanceof GatewayRefusal ? error.toReply(requestId) : error;
  }
}

async function answer(
  { store, clock, capabilities, model }: GatewayOptions,
  call: Call,
  requestId: string,
): Promise<Reply> {
  // Comes first, so a caller without a valid capability gets 401 even for an unknown route and
  // learns nothing about routes or models.
  const member = capabilities.holder(bearerOf(call), 'llm');
  if (!member) throw new GatewayRefusal(401, 'invalid_capability', 'The capability is not valid.');
  const route = ROUTES.find(({ path }) => path.test(call.path));
  if (!route || call.method !== 'POST')
    throw new GatewayRefusal(404, 'invalid_request', 'There is no such route.');
  const request = readRequest(route.format, call);

  const isServed = GATEWAY_MODELS.some(({ id, kind }) => id === request.model && kind === route.kind);
  // The policy is looked up for each call, so a newly published one applies to the next request.
  // An unknown model and a forbidden one get the same answer.
  if (!isServed || !policyOf(store, member).permissions.modelIds.includes(request.model)) {
    throw new GatewayRefusal(403, 'model_access_denied', 'This model is not available to you on this route.');
  }
  // A function, because the quota is needed twice: once now for the check and once after the usage
  // has been recorded.
  const snapshot = () => quotaSnapshot(store, member, clock.now());
  const before = snapshot();
  // Judges by what has been used so far, not by what this call will cost. A call that starts below
  // the allowance may therefore end above it, and the next one is refused.
  if (blockingQuotas(before, request.model, 'inference', clock.now()).length > 0) {
    throw new GatewayRefusal(403, 'quota_exceeded', 'Usage allowance reached', {
      body: { quotaSnapshot: before },
    });
  }
  // Kept apart from `readRequest`, because this refusal is reported as the provider's and not as
  // an invalid request to the gateway.
  assertReadableFiles(request.entries);

  // The model is awaited before any headers are returned, so a failure to start can still become a
  // refusal. The clock is read again when usage is reported, which may be well after the call
  // began.
  const body = writeAnswer(
    request,
    await model(request, call.signal),
    route.format.writer(request.model),
    (usage) => recordUsage(store, member, request.model, usage, clock.now()),
  );
  const contentType = request.stream ? 'text/event-stream' : 'application/json';
  const headers = { 'content-type': contentType, 'x-ostrel-gateway-request-id': requestId };
  // Clients that do not ask for quota frames get the provider's plain format, which ordinary
  // provider clients can read.
  if (call.headers['x-ostrel-quota-stream'] !== '1') return { status: 200, headers, stream: body };
  // The frames replace the content type, so the original one travels in its own header for the
  // client to restore. `snapshot` is passed as a function so that the closing figures can be taken
  // after the answer.
  return {
    status: 200,
    headers: {
      ...headers,
      'content-type': QUOTA_STREAM_CONTENT_TYPE,
      'x-ostrel-provider-content-type': contentType,
    },
    stream: frameQuotaStream(before, body, snapshot),
  };
}

/**
 * Turns invalid JSON, a body that does not match the schema and a badly ordered conversation alike
 * into a 400 with the reason. The path goes along because a format may need it besides the body.
 */
function readRequest(format: WireFormat, { body, path }: Call): ModelRequest {
  try {
    const request = format.read(JSON.parse(body.toString()), path);
    assertWellFormed(request.entries);
    return request;
  } catch (error) {
    const why = error instanceof z.ZodError ? z.prettifyError(error) : (error as Error).message;
    throw new GatewayRefusal(400, 'invalid_request', why);
  }
}

/** The providers go by the content of a picture or PDF, and refuse the whole request for one that they cannot read. */
function assertReadableFiles(entries: readonly Entry[]): void {
  for (const entry of entries) {
    // Files of other types, such as plain text, are passed over without a check.
    if (entry.kind !== 'file' || !/^image\/|\/pdf$/.test(entry.mime)) continue;
    // Compares the type found in the bytes with the declared one. Bytes that start with `GIF89a`
    // pass as `image/gif` but not as `image/png`.
    if (nativeMediaType(Buffer.from(entry.base64, 'base64')) === entry.mime) continue;
    throw providerRefusal(
      400,
      entry.mime === 'application/pdf' ? 'Could not process PDF' : 'Could not process image',
    );
  }
}

/** As the providers insist: each call is followed by its result, and the model does not have the last word. */
function assertWellFormed(entries: readonly Entry[]): void {
  // IDs of calls that still wait for a result. Several may be open at once, and their results may
  // come in any order. If an ID is used twice, it needs two results, since each result removes
  // one.
  const open: string[] = [];
  for (const entry of entries) {
    if (entry.kind === 'call') open.push(entry.id);
    else if (entry.kind === 'result' && open.includes(entry.id)) open.splice(open.indexOf(entry.id), 1);
    else if (entry.kind === 'result') throw new TypeError('A tool result belongs to no call.');
    else if (entry.kind !== 'assistant' && open.length > 0) break;
  }
  // Reached after the loop has ended or stopped early at a user message or file with calls still
  // open. Assistant text between a call and its result does not stop it.
  if (open.length > 0) throw new TypeError('A tool call has no result.');
  // An empty conversation is treated like one that ends with the assistant, so it is refused as
  // well.
  if ((entries.at(-1)?.kind ?? 'assistant') === 'assistant')
    throw new TypeError('There is nothing to answer.');
}
