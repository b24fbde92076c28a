import { readBodyWithin } from '../../support/response-body.ts';
import { parseSecretJson } from '../../support/secret-json.ts';

/** The reply of an edge function; undefined when it is empty or no JSON, since its status then says all there is. */
export async function boundedEdgeResponseJson(response: Response, maxBytes: number): Promise<unknown> {
  if (!response.body) return undefined;
  const bytes = await readBodyWithin(response, maxBytes);
  if (!bytes) throw new Error('Edge response exceeded its bounded contract');
  try {
    return parseSecretJson(new TextDecoder().decode(bytes));
  } catch {
    return undefined;
  }
}
