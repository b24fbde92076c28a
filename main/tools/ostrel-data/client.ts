/*
 * Puts one request to the data broker over loopback HTTP and returns its checked answer. Origin
 * and capability are tested before anything is sent; the response is then read up to a size limit,
 * parsed and compared with the request. Failures during the exchange reach the caller as an
 * `AgentDataBrokerError`, unless the cancellation check throws first.
 */
import { once } from 'node:events';
import { request as httpRequest, type IncomingMessage } from 'node:http';
import {
  AgentDataBrokerError,
  DATA_CAPABILITY_PREFIX,
  DATA_QUERY_PATH,
  DEFAULT_AGENT_DATA_BROKER_LIMITS,
  throwIfCancelled,
} from '../../contracts/agents/data-broker.ts';
import {
  BrokerResponseSchema,
  type BrokerAnswer,
  type BrokerRequest,
} from '../../contracts/agents/data-queries.ts';
import { isSecret } from '../../support/bearer.ts';
import { readRequestBody } from '../../support/loopback-server.ts';

interface Broker {
  readonly origin: string;
  readonly capability: string;
}

/** Sends the one request. With `node:http`, which starts sooner than `fetch` and follows neither redirects nor proxies. */
export async function askBroker(
  { origin, capability }: Broker,
  request: BrokerRequest,
  signal: AbortSignal,
): Promise<BrokerAnswer> {
  const url = new URL(DATA_QUERY_PATH, validateLoopbackOrigin(origin));
  if (!isSecret(capability, DATA_CAPABILITY_PREFIX)) throw new TypeError('Broker capability is invalid.');
  const headers = { authorization: `Bearer ${capability}`, 'content-type': 'application/json' };
  const sent = httpRequest(url, { method: 'POST', headers, signal, agent: false }).end(
    JSON.stringify(request),
  );
  try {
    // Rejects when `error` comes before `response`, so a refused connection also ends in the catch
    // below.
    const [response] = (await once(sent, 'response')) as [IncomingMessage];
    // `once` has removed its own error listener by now. Without this one, an abort while the body
    // is being read could raise an unhandled `error` event and end the process.
    sent.on('error', () => undefined);
    const body = await readRequestBody(response, DEFAULT_AGENT_DATA_BROKER_LIMITS.maximumResponseBytes);
    if (body === null) throw new AgentDataBrokerError('resource_exhausted');
    const answer = BrokerResponseSchema.parse(JSON.parse(body.toString()));
    // Our own message for the code: whatever listens on that port must not put words before an agent.
    if (!answer.ok) throw new AgentDataBrokerError(answer.error.code);
    if (response.statusCode !== 200 || answer.operation !== request.operation)
      throw new AgentDataBrokerError('unavailable');
    return answer;
  } catch (cause) {
    // An abort makes the request fail too, so the signal is looked at before the failure is called
    // `unavailable`.
    throwIfCancelled(signal);
    throw cause instanceof AgentDataBrokerError ? cause : new AgentDataBrokerError('unavailable', { cause });
  } finally {
    sent.destroy();
  }
}

/** The capability must never leave this computer. */
function validateLoopbackOrigin(text: string): string {
  const url = new URL(text);
  // Comparing the whole address with one rebuilt from its host rejects HTTPS, user names, paths
  // and queries at once, while a port may stay. The name `localhost` is refused as well.
  if (url.href === `http://${url.host}/` && ['127.0.0.1', '[::1]'].includes(url.hostname)) return url.origin;
  throw new TypeError('Broker origin must be an uncredentialed loopback HTTP origin.');
}
