/*
 * Carries out one HTTP call of a connector tool and turns the answer into the tool's result. The
 * target is built from the arguments, then a page fetcher is made that sends, bounds, decodes and
 * checks each response. A tool without pagination uses it once; one with pagination hands it to a
 * reader that goes by key order or by next links. The fetcher keeps a running byte total, so it
 * belongs to a single execution.
 */
import type {
  ApiOperation,
  ApiPagination,
  ApiResponseShape,
} from '../../../contracts/connectors/definition-shape.ts';
import { isWholeNumberWithin, type PlainRecord } from '../../../contracts/values/records.ts';
import { parseExactJson } from '../../../support/exact-json.ts';
import { anySignal } from '../../../support/wait.ts';
import { ApiConnectorError } from '../errors.ts';
import { apiAuthenticationHeaders, reflectsSecret, type ApiAuthentication } from '../login.ts';
import { describeODataEntitySet, MAXIMUM_ODATA_METADATA_CHARACTERS } from '../odata/metadata.ts';
import { decodeUtf8, readBoundedBody, type ConnectorSend } from '../send.ts';
import { readJsonPointer, shapeItems, shapeValue } from '../shaping.ts';
import { readInKeyOrder } from './key-order.ts';
import { readByNextLinks } from './next-links.ts';
import type { ItemPage, PagedRead, ServicePage } from './paging.ts';
import { refusalOf } from './refusals.ts';
import { argumentOf, buildHttpJsonTarget } from './target.ts';

const DEFAULT_MAXIMUM_RESPONSE_BYTES = 2 * 1024 * 1024;

export interface HttpJsonExecution {
  readonly operation: ApiOperation;
  /** Already validated against the tool's parameters. */
  readonly arguments: PlainRecord;
  readonly allowedOrigins: readonly string[];
  readonly authentication: ApiAuthentication;
  /** Sent another way than in a header, and kept out of refusal messages all the same. */
  readonly transportSecret?: string | undefined;
  readonly headers?: Readonly<Record<string, string>> | undefined;
  readonly response?: ApiResponseShape | undefined;
  /** Ends paging early without failing the call. The first page is always read. */
  readonly stopPaging?: AbortSignal;
  /** Bounds each page. */
  readonly maximumResponseBytes?: number;
  /** Hears the size of all pages so far, before the last one is decoded. It may throw, or stop the paging. */
  readonly onBytesRead?: (total: number) => void;
  readonly signal: AbortSignal;
  readonly send: ConnectorSend;
}

type FetchPage = (url: URL, signal: AbortSignal) => Promise<unknown>;

/** Runs one tool call of an API connector. A tool with pagination returns an `ItemPage`. */
export async function executeHttpJsonOperation(execution: HttpJsonExecution): Promise<unknown> {
  const { arguments: values, response: shape, signal } = execution;
  const { url, body } = buildHttpJsonTarget(execution.operation, values, execution.allowedOrigins);
  const fetchPage = pageFetcher(execution, body);
  // Bad arguments and a forbidden origin are thrown above even when the call is already aborted;
  // from here on an abort keeps the request from being sent.
  signal.throwIfAborted();
  if (shape?.pagination) return readPages(execution, shape, shape.pagination, url, fetchPage);

  const value = await fetchPage(url, signal);
  if (!shape) return value;
  if (!shape.odataMetadata) return shapeValue(selection(value, shape), shape);
  const name = argumentOf(values, shape.odataMetadata.entitySetArgument);
  // The fetcher leaves metadata as text. An empty body arrives as an object instead, fails the
  // string check and ends as an unexpected response.
  const described =
    typeof value === 'string' && typeof name === 'string' && describeODataEntitySet(value, name);
  if (!described) throw new ApiConnectorError('unexpected_response');
  return described;
}

/**
 * The login headers are worked out once, when the fetcher is made, so a login that cannot be
 * written as a header fails before anything is sent.
 */
function pageFetcher(execution: HttpJsonExecution, body: string | undefined): FetchPage {
  const { maximumResponseBytes = DEFAULT_MAXIMUM_RESPONSE_BYTES, operation, transportSecret } = execution;
  const isMetadata = execution.response?.odataMetadata !== undefined;
  const { headers: login, secrets } = apiAuthenticationHeaders(execution.authentication);
  // Later entries replace earlier ones of the same name: the login wins over configured headers,
  // and the two content headers win over both.
  const headers = {
    ...execution.headers,
    ...login,
    accept: isMetadata ? 'application/xml' : 'application/json',
    ...(body !== undefined && { 'content-type': 'application/json' }),
  };
  let total = 0;
  return async (url, signal) => {
    const response = await execution.send({ url, method: operation.method, headers, body }, signal);
    if (!response.ok) throw await refusalOf(response, transportSecret ? [transportSecret] : secrets);
    const limit = isMetadata ? MAXIMUM_ODATA_METADATA_CHARACTERS : maximumResponseBytes;
    const bytes = await readBoundedBody(response, limit);
    // A success without a body, as with status 204, still gives the caller a value. It adds
    // nothing to the total and is not reported.
    if (bytes.byteLength === 0) return { ok: true };
    total += bytes.byteLength;
    // Two pages of 300 and 200 bytes are reported as 300 and then 500. If the listener throws,
    // this page is never parsed; if it stops the paging, this page still counts and no further one
    // is requested.
    execution.onBytesRead?.(total);
    const text = isMetadata ? bytes.toString() : (decodeUtf8(bytes) ?? '');
    const value = isMetadata ? text : decodeJson(text);
    // Both forms are checked, since a secret can be spelled with JSON escapes in the text and show
    // only in the decoded value.
    if (reflectsSecret(value, secrets, text)) throw new ApiConnectorError('credential_in_response');
    return value;
  };
}

function decodeJson(text: string): unknown {
  try {
    return parseExactJson(text);
  } catch {
    throw new ApiConnectorError('invalid_json');
  }
}

function selection(value: unknown, { select = '' }: ApiResponseShape): unknown {
  const selected = readJsonPointer(value, select);
  // A pointer that leads nowhere is an error, so that an answer of another form is not taken for
  // an empty one.
  if (selected === undefined) throw new ApiConnectorError('unexpected_response');
  return selected;
}

async function readPages(
  { arguments: values, operation, signal, stopPaging }: HttpJsonExecution,
  shape: ApiResponseShape,
  pagination: ApiPagination,
  url: URL,
  fetchPage: FetchPage,
): Promise<ItemPage> {
  const pageAt = async (pageUrl: URL, pageSignal: AbortSignal): Promise<ServicePage> => {
    const value = await fetchPage(pageUrl, pageSignal);
    const rows = selection(value, shape);
    if (!Array.isArray(rows)) throw new ApiConnectorError('unexpected_response');
    // The link is looked up in the whole answer, not in the selected rows. A missing, null or
    // empty link marks the last page.
    const link = readJsonPointer(value, pagination.nextLinkPointer);
    return { rows, nextLink: typeof link === 'string' && link !== '' ? link : undefined };
  };
  const isStopped = () => stopPaging?.aborted === true;
  const token = argumentOf(values, pagination.pageTokenArgument);
  const read: PagedRead = {
    url,
    pagination,
    limit: shape.maxItems ?? Infinity,
    token: typeof token === 'string' ? token : undefined,
    isStopped,
    // Only the call's own signal reaches the first page, so stopping the paging cannot cost the
    // caller that page.
    first: (pageUrl) => pageAt(pageUrl, signal),
    follow: (pageUrl) =>
      pageAt(pageUrl, anySignal(signal, stopPaging)).catch((error: unknown) => {
        // A failure after a stop becomes null, which lets the reader return what it has. An abort
        // of the call itself still rejects.
        if (isStopped() && !signal.aborted) return null;
        throw error;
      }),
  };

  const { keyOrder } = pagination;
  const entitySet = String(argumentOf(values, keyOrder?.entitySetArgument));
  // A data set without a declared key is read by next links instead.
  const key = keyOrder && Object.hasOwn(keyOrder.keys, entitySet) ? keyOrder.keys[entitySet] : undefined;
  const wanted = argumentOf(values, pagination.limitArgument);
  // With a maximum of 50, a wanted 10 gives 10, while 0, 80 or a missing value gives 50.
  const limit = isWholeNumberWithin(wanted, 1, read.limit) ? wanted : read.limit;
  const page = await (keyOrder && key
    ? readInKeyOrder(read, keyOrder, key)
    : readByNextLinks({ ...read, limit }, operation));
  // Shaping waits until the end because the readers need the rows as the service sent them, key
  // field included.
  return { ...page, items: shapeItems(page.items, shape) };
}
