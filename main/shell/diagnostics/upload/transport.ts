/*
 * Builds the function that posts reports to the backend with the member's own token. Each call
 * waits for the token, checks that the scope is still the current one, posts, and reads the
 * accepted ids from a receipt of bounded size. One signal, made from the deadline and the caller's
 * own, goes to both the token and the request. Only a refusal has an error class of its own, by
 * which the uploader tells it from a failure that deserves a retry.
 */
import {
  desktopDiagnosticReceiptSchema,
  type DesktopDiagnosticReport,
} from '../../../contracts/diagnostics/upload-report.ts';
import { deadlineSignal } from '../../../support/deadline.ts';
import { discardBody, readBodyWithin } from '../../../support/response-body.ts';
import type { DiagnosticScope } from './queue-file.ts';

const ENDPOINT_PATH = '/functions/v1/desktop-diagnostics-ingestor';
const DEADLINE_MS = 15_000;
const MAX_RECEIPT_BYTES = 4096;
const LOCAL_HOSTS: ReadonlySet<string> = new Set(['localhost', '127.0.0.1']);

/** The statuses by which the backend refuses what it was sent, and would refuse it again. */
const REFUSALS: readonly number[] = [400, 413, 422];

export class DiagnosticReportsRefusedError extends Error {
  override readonly name = 'DiagnosticReportsRefusedError';
}

interface DiagnosticTransportOptions {
  readonly supabaseUrl: string;
  readonly publicApiKey: string;
  readonly currentScope: () => DiagnosticScope | null;
  readonly accessToken: (signal: AbortSignal) => Promise<string | null>;
  readonly fetch?: typeof globalThis.fetch;
}

/** Sends reports in the name of the member whose they are, and answers the ids that the backend took. */
export type SendDiagnosticReports = (
  scope: DiagnosticScope,
  reports: readonly DesktopDiagnosticReport[],
  signal: AbortSignal,
) => Promise<readonly string[]>;

export function createDiagnosticUploadTransport(options: DiagnosticTransportOptions): SendDiagnosticReports {
  const { accessToken, currentScope, fetch = globalThis.fetch, publicApiKey } = options;
  const endpoint = new URL(ENDPOINT_PATH, options.supabaseUrl);
  // Plain http passes for a host on this computer alone; with any other the factory throws before
  // a token is asked for.
  const local = endpoint.protocol === 'http:' && LOCAL_HOSTS.has(endpoint.hostname);
  if (endpoint.protocol !== 'https:' && !local) throw new Error('Invalid diagnostic endpoint');

  return async ({ organizationId, userId }, reports, caller) => {
    const signal = deadlineSignal(DEADLINE_MS, [caller]);
    const token = await accessToken(signal);
    // Waiting for the token takes time in which somebody else may have signed in.
    const current = currentScope();
    // With nobody signed in, current is null and the first comparison already differs, so its
    // organization is not read.
    if (!token || current?.userId !== userId || current.organizationId !== organizationId) {
      throw new Error('Diagnostic authority unavailable');
    }
    signal.throwIfAborted();
    // A redirect rejects the call, so the token and the reports do not follow it to another
    // address.
    const response = await fetch(endpoint, {
      method: 'POST',
      redirect: 'error',
      headers: {
        authorization: `Bearer ${token}`,
        apikey: publicApiKey,
        'content-type': 'application/json',
      },
      body: JSON.stringify({ organizationId, reports }),
      signal,
    });
    if (!response.ok) {
      discardBody(response);
      // A 413 makes the uploader split the batch, while a 503 ends in the plain error below and is
      // tried again later.
      if (REFUSALS.includes(response.status)) {
        throw new DiagnosticReportsRefusedError('The backend refuses the diagnostic reports');
      }
      throw new Error('Diagnostic upload unavailable');
    }
    if (!response.body) throw new Error('Missing diagnostic receipt');
    const receipt = await readBodyWithin(response, MAX_RECEIPT_BYTES);
    if (!receipt) throw new Error('Diagnostic receipt too large');
    return desktopDiagnosticReceiptSchema.parse(JSON.parse(new TextDecoder().decode(receipt))).acceptedIds;
  };
}
