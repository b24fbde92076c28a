/*
 * Compares a connector tool call through the gateway with its own HTTP requests sent without the
 * client code. One call is made first with a recording `fetch`, and `sendBare` repeats what it
 * noted, in the same order.
 */
import { executeConnectorTool } from '../main/connectors/gateway/operations.ts';
import { startGateway } from '../standins/gateway/testing/member.ts';
import type { Prepared, Row } from '../tooling/bench/row.ts';

async function prepareCall(): Promise<Prepared> {
  const { backend, control, organizationId, capability } = await startGateway();
  const email = backend.members.find((member) => member.email.startsWith('mara@'))?.email ?? '';
  await control.change({ change: 'connect_connector', organizationId, email, connector: 'notes' });
  const call = {
    baseUrl: `${backend.origin}/functions/v1/mcp-gateway`,
    route: 'notes',
    token: await capability('mcp'),
    toolName: 'notes.notes_search',
    arguments: {},
  };

  const recorded: [url: string, init: RequestInit][] = [];
  await executeConnectorTool({
    ...call,
    // The signal is dropped from the record, since one that belongs to the finished call could
    // abort a later repeat.
    fetch(url, init) {
      recorded.push([url, { ...init, signal: null }]);
      return fetch(url, init);
    },
  });
  const sendBare = async () => {
    // Every round opens its own session. Once a response names an id, it overrides the recorded
    // one in the requests that follow.
    let session = {};
    for (const [url, init] of recorded) {
      const response = await fetch(url, {
        ...init,
        headers: { ...(init.headers as Record<string, string>), ...session },
      });
      const text = await response.text();
      if (!response.ok) throw new Error(text);
      // An answer may have no body, and parsing an empty text would throw.
      if (text !== '') JSON.parse(text);
      const id = response.headers.get('mcp-session-id');
      if (id !== null) session = { 'mcp-session-id': id };
    }
  };
  return { plain: sendBare, ours: () => executeConnectorTool(call), end: () => backend.close() };
}

export const rows: readonly Row[] = [
  {
    name: 'a tool call through the connector gateway against its four requests sent bare',
    limit: 2,
    prepare: prepareCall,
  },
];
