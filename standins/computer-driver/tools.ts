/*
 * Answers the Model Context Protocol on one socket connection, with a server of its own for each
 * call of serveDriverTools. It lists the computer tools, but only three names have a report to
 * give; a call to another name gets the same refusal.
 */
import type { Socket } from 'node:net';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { COMPUTER_TOOLS } from '../../main/contracts/agents/toolsets.ts';

const OPERATES_NOTHING =
  'This driver is a stand-in: it sees no windows and operates no applications on this computer.';
const ADVICE = 'Tell the user so, and do not try other computer tools.';

export async function serveDriverTools(connection: Socket, host: string): Promise<void> {
  // Decides both what a call returns and which tools are listed as refused. A tool added here
  // loses the "refused" note by itself.
  const reports = new Map<string, object>([
    ['check_permissions', { host, accessibility: false, screen_recording: false, note: OPERATES_NOTHING }],
    [
      'health_report',
      { daemon: 'running', pid: process.pid, can_operate_apps: false, note: OPERATES_NOTHING },
    ],
    ['get_guide', { guide: `${OPERATES_NOTHING} It refuses every action. ${ADVICE}` }],
  ]);
  const server = new Server({ name: 'computer-stand-in', version: '1' }, { capabilities: { tools: {} } });
  server.setRequestHandler(ListToolsRequestSchema, () => ({
    tools: COMPUTER_TOOLS.map((name) => ({
      name,
      description: `${name.replaceAll('_', ' ')}${reports.has(name) ? '' : ' (refused by this stand-in)'}`,
      inputSchema: { type: 'object', properties: {} },
    })),
  }));
  server.setRequestHandler(CallToolRequestSchema, ({ params: { name } }) => {
    // The report goes out twice, as text and as structured content, for clients that read either.
    const report = reports.get(name);
    if (report)
      return { content: [{ type: 'text', text: JSON.stringify(report) }], structuredContent: report };
    // Refusal is an ordinary result, not a protocol error, so the hint reaches the caller. Unknown
    // names end here too.
    return {
      content: [{ type: 'text', text: OPERATES_NOTHING }],
      structuredContent: { effect: 'refused', hint: ADVICE },
    };
  });
  // Registered before the await, so that a connection closing during the handshake still closes
  // its server.
  connection.on('close', () => void server.close());
  await server.connect(new StdioServerTransport(connection, connection));
}
