/*
 * Compares reading a task through the agent's tool with sending the same backend requests
 * directly. One read is recorded at the desktop's network, and the recorded requests are then
 * replayed as the baseline.
 */
import { startWorld } from '../main/product-tools/testing/world.ts';
import type { Prepared, Row } from '../tooling/bench/row.ts';

async function prepareTaskRead(): Promise<Prepared> {
  const world = await startWorld();
  const chat = await world.agent.chat();
  const { id } = await world.row('tasks', { title: 'Approve the label copy for the autumn blend' });
  const read = () => chat.data('tasks.get', { task_id: id });

  const { network } = world.desktop;
  const { fetch: send } = network;
  const recorded: [url: string, init: RequestInit][] = [];
  network.fetch = (url, init) => {
    // The signal is dropped because it belongs to the recorded read; once aborted, it would stop
    // every replay.
    recorded.push([url, { ...init, signal: null }]);
    return send(url, init);
  };
  await read();
  // Put back before measuring, so that later reads are neither recorded nor slowed.
  network.fetch = send;
  // The task, its context, its owner, its comments and their authors.
  if (recorded.length !== 5) throw new Error(`Reading a task took ${recorded.length} calls.`);
  // The replay goes one request at a time and reads each body as JSON, as the answers would be of
  // no use unread.
  const sendBare = async () => {
    for (const [url, init] of recorded) {
      const response = await fetch(url, init);
      if (!response.ok) throw new Error(await response.text());
      await response.json();
    }
  };
  return { plain: sendBare, ours: read, end: () => world.close() };
}

export const rows: readonly Row[] = [
  {
    name: 'tasks.get through the MCP server against its backend calls sent bare',
    limit: 2,
    prepare: prepareTaskRead,
  },
];
