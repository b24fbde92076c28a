/*
 * Checks that closing an MCP server during its connection attempt keeps its command from being
 * started.
 */
import { existsSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it } from 'vitest';
import { McpServer } from './mcp.ts';

it('starts no process for a server that is closed while it connects', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'mcp-'));
  const server = new McpServer('notes', { type: 'local', command: ['touch', 'started'] }, folder);
  const connecting = server.connect();
  // Closes before the attempt is awaited. Had the command run, `touch` would have left the file
  // 'started' in the folder.
  await server.close();
  await connecting;
  expect(existsSync(path.join(folder, 'started'))).toBe(false);
  await rm(folder, { recursive: true });
});
