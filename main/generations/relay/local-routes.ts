/*
 * Serves three kinds of local request on a relay call: media preparation, template commands and
 * search. On the normal path a size-limited body is read and parsed, authorization is asserted,
 * the given handler runs, ownership is asserted again after the wait, and the result is answered
 * with status 200. The three differ in how failure travels: media turns preparation errors into a
 * reply value, templates answer bad input with failure results, and search throws to its caller.
 */
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { classifyDiagnosticCauses } from '../../contracts/diagnostics/identifiers.ts';
import { MediaPreparationError, mediaFailureResult } from '../../contracts/media/failures.ts';
import { MAX_MEDIA_REQUEST_BYTES, MediaReplySchema } from '../../contracts/media/requests.ts';
import { isAudioMime } from '../../contracts/media/types.ts';
import { templateFailure } from '../../contracts/templates/results.ts';
import { TEMPLATE_COMMAND_MAX_BYTES } from '../../contracts/templates/tools.ts';
import { parseJson } from '../../contracts/values/json.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { readRequestBody } from '../../support/loopback-server.ts';
import { operationFailure } from '../../support/operation-failure.ts';
import type { RelayCall } from './call.ts';
import { RESULT_TRANSFER_HEADER } from './capability-route.ts';
import type { LocalRequestHandler, MediaRequestHandler } from './options.ts';

const MEDIA_DEADLINE_MS = 175_000;
const SEARCH_DEADLINE_MS = 40_000;
const MAX_SEARCH_REQUEST_BYTES = 16_384;

export async function serveMedia(call: RelayCall, handle: MediaRequestHandler): Promise<void> {
  call.stage = 'media-preparation';
  const body = await readRequestBody(call.request, MAX_MEDIA_REQUEST_BYTES);
  if (!body) return call.refuse(413);
  // The catch covers the argument check, the authorization assertion and the handler alike,
  // because an async function turns their throws into a rejection. Such failures therefore reach
  // the client as an error reply with status 200.
  const prepared = await prepareMedia(call, handle, parseJson(body.toString())).catch((error: unknown) => {
    call.record('media.exception', 'error', {
      ...operationFailure(error),
      ...classifyDiagnosticCauses(error),
    });
    return mediaFailureResult(error);
  });
  // This stands outside the catch, so lost ownership is thrown to the caller instead of becoming a
  // media reply.
  call.access.assertOwned();
  const result = MediaReplySchema.parse(prepared);
  if (result.kind === 'error') {
    // The null defaults give the record the same fields whether or not the failure came with
    // details.
    const {
      actualBytes = null,
      limitBytes = null,
      httpStatus = null,
      timeoutMs = null,
    } = result.details ?? {};
    const failureCode = result.code ?? 'media_preparation_failed';
    call.record('media.failed', 'error', { failureCode, actualBytes, limitBytes, httpStatus, timeoutMs });
  }
  call.answer(200, result);
}

async function prepareMedia(
  call: RelayCall,
  handle: MediaRequestHandler,
  request: unknown,
): Promise<unknown> {
  // The caller passes undefined when the body held no usable JSON. Throwing here, not in the
  // caller, lets its catch turn this into a media reply.
  if (request === undefined) throw new MediaPreparationError('invalid_media_request');
  call.assertAuthorized();
  const { mime } = fieldsOf(request);
  if (typeof mime !== 'string' || !isAudioMime(mime)) {
    return handle(request, deadlineSignal(MEDIA_DEADLINE_MS, [call.signal]));
  }
  // A transcription has no deadline; its progress keeps the connection alive.
  call.beginJson();
  // The third argument is a progress callback. It asserts ownership first, so progress after a
  // loss throws into the handler instead of writing. A newline is legal whitespace before a JSON
  // value, so many of them can precede the reply without spoiling it.
  return handle(request, call.signal, () => {
    call.access.assertOwned();
    call.keepAlive('\n');
  });
}

export async function serveTemplateCommand(call: RelayCall, handle: LocalRequestHandler): Promise<void> {
  const body = await readRequestBody(call.request, TEMPLATE_COMMAND_MAX_BYTES);
  if (!body) {
    return call.answer(
      413,
      templateFailure(
        'payload_limit',
        'Template request exceeds 8 MiB.',
        'Use smaller atomic graph batches.',
      ),
    );
  }
  const request = parseJson(body.toString());
  if (request === undefined) {
    return call.answer(
      200,
      templateFailure('invalid_json', 'Invalid template request JSON.', 'Use the advertised tool schema.'),
    );
  }
  // Just the number of argument keys and the presence of one are recorded, not their values. This
  // comes before the authorization check, so requests that fail it are recorded too.
  const keys = Object.keys(fieldsOf(fieldsOf(request)['arguments']));
  call.record('templates.received', 'info', {
    payloadBytes: body.byteLength,
    argumentKeyCount: keys.length,
    hasWorkflowTemplateId: keys.includes('workflow_template_id'),
  });
  call.assertAuthorized();
  const result = await handle(request, call.signal);
  call.access.assertOwned();
  call.answer(200, result);
}

export async function serveSearch(call: RelayCall, handle: LocalRequestHandler): Promise<void> {
  const body = await readRequestBody(call.request, MAX_SEARCH_REQUEST_BYTES);
  if (!body) throw new CapabilityFailure('limit_exceeded');
  call.stage = 'request-validation';
  // Unlike the parser used for media and templates, JSON.parse throws on malformed text, and the
  // stage set above is then the current one.
  const request: unknown = JSON.parse(body.toString());
  // The mere presence of the header is refused, whatever its value. Node keeps incoming header
  // names in lower case, so the constant has to be lower case for this test to match.
  if (RESULT_TRANSFER_HEADER in call.request.headers) throw new CapabilityFailure('invalid_arguments');
  call.assertAuthorized();
  call.stage = 'search-handler';
  const answer = await handle(request, deadlineSignal(SEARCH_DEADLINE_MS, [call.signal]));
  call.access.assertOwned();
  call.answer(200, answer);
}
