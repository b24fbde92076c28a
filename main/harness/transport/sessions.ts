// The session operations that take more than one call.
import { encodeCursor } from '../../contracts/engine/calls.ts';
import type { EngineMessageInfo, EngineSession } from '../../contracts/engine/parts.ts';
import { OpenCodeTransportError } from '../../contracts/harness/failures.ts';
import type { OpenCodeTransport, TransportRunState } from '../engine-transport.ts';
import { withEngineDeadline, type EngineClient } from './engine-client.ts';

const FORK_PAGE_SIZE = 100;

export async function runState(client: EngineClient, sessionID: string): Promise<TransportRunState> {
  const type = (await client.read('session.status', {}))[sessionID]?.type;
  return type === 'busy' ? 'running' : type === 'retry' ? 'retrying' : 'idle';
}

export async function createSession(
  engine: EngineClient,
  { sessionId, location, parentSessionId, title }: Parameters<OpenCodeTransport['createSession']>[0],
): Promise<EngineSession> {
  const { directory } = location;
  const client = engine.inFolder(directory);
  if (sessionId === undefined) {
    return client.call('session.create', {
      title: title ?? undefined,
      parentID: parentSessionId ?? undefined,
    });
  }
  if (parentSessionId !== null) throw new OpenCodeTransportError('conflict');
  const asChosen = (session: EngineSession) => {
    if (session.id === sessionId && session.parentID === undefined && session.directory === directory)
      return session;
    throw new OpenCodeTransportError('conflict');
  };
  asChosen(await engine.call('session.createWithId', { id: sessionId, location: { directory } }));
  return asChosen(await client.call('session.update', { sessionID: sessionId, title: title ?? undefined }));
}

/** Unloads the folder's plugins and MCP connections, unless a chat there is at work. */
export function releaseLocation(client: EngineClient): Promise<void> {
  return withEngineDeadline(async (signal) => {
    const statuses = Object.values(await client.call('session.status', {}, signal));
    if (statuses.every(({ type }) => type === 'idle')) await client.call('instance.dispose', {}, signal);
  });
}

export async function messageInfo(
  client: EngineClient,
  sessionID: string,
  messageID: string,
): Promise<EngineMessageInfo> {
  const { info } = await client.call('session.message', { sessionID, messageID });
  if (info.id !== messageID || info.sessionID !== sessionID)
    throw new OpenCodeTransportError('invalid_response');
  return info;
}

export function cursorBefore({ id, time }: EngineMessageInfo): string {
  if (time.created < 0) throw new OpenCodeTransportError('invalid_response');
  return encodeCursor({ id, time: time.created });
}

/** The first message that a fork leaves out: a prompt itself, or what follows a reply. None when it takes all. */
export async function forkBoundary(
  client: EngineClient,
  sessionID: string,
  messageID: string,
): Promise<string | undefined> {
  if ((await messageInfo(client, sessionID, messageID)).role === 'user') return messageID;
  const seen = new Set<string>();
  let newer: EngineMessageInfo | undefined;
  for (;;) {
    const before = newer && cursorBefore(newer);
    const messages = await client.call('session.messages', { sessionID, limit: FORK_PAGE_SIZE, before });
    const page = messages.map(({ info }) => info);
    if (page.some((info) => info.sessionID !== sessionID))
      throw new OpenCodeTransportError('invalid_response');
    const position = page.findIndex(({ id }) => id === messageID);
    if (position >= 0) return (page[position + 1] ?? newer)?.id;
    newer = page[0];
    if (!newer || seen.has(newer.id)) throw new OpenCodeTransportError('invalid_response');
    seen.add(newer.id);
  }
}
