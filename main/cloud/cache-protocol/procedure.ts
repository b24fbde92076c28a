import type { PlainRecord } from '../../contracts/values/records.ts';
import { CloudSupabaseError } from '../errors.ts';
import type { CloudTransport } from '../transport.ts';

export type CacheProtocol = 'v5' | 'v6';

/** The backend is older than this protocol: the caller goes on with the one before it. */
export class CacheRefreshProtocolUnavailableError extends Error {
  override readonly name = 'CacheRefreshProtocolUnavailableError';
  readonly rpc: string;
  readonly protocol: CacheProtocol;

  constructor(rpc: string, protocol: CacheProtocol = 'v5', options?: ErrorOptions) {
    super(`Cache refresh protocol ${protocol} is unavailable: ${rpc} is not deployed.`, options);
    this.rpc = rpc;
    this.protocol = protocol;
  }
}

// The REST layer's code and the database's own.
const MISSING_FUNCTION_CODES: readonly unknown[] = ['PGRST202', '42883'];

/** The error for a stored position or snapshot that the backend no longer keeps. */
export const POSITION_GONE_CODE = 'PT410';

/** Calls a procedure of one protocol version. Its members are sent in the order given, those undefined left out. */
export async function callProcedure(
  transport: CloudTransport,
  protocol: CacheProtocol,
  rpc: string,
  input: PlainRecord,
  signal?: AbortSignal,
): Promise<unknown> {
  try {
    return await transport.rpc(rpc, input, signal);
  } catch (cause) {
    if (cause instanceof CloudSupabaseError && MISSING_FUNCTION_CODES.includes(cause.providerCode)) {
      throw new CacheRefreshProtocolUnavailableError(rpc, protocol, { cause });
    }
    throw cause;
  }
}
