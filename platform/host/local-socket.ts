// One request and one answer, each a line of JSON, over a socket that only this user can reach.
import { chmodSync, existsSync, openSync, rmSync } from 'node:fs';
import { createConnection, createServer, type Server, type Socket } from 'node:net';
import path from 'node:path';
import process from 'node:process';
import { setTimeout as wait } from 'node:timers/promises';
import { messageOf } from '../../main/contracts/values/errors.ts';
import { PRIVATE_FILE_MODE } from '../../main/support/private-file.ts';

const MAX_LINE = 32 * 1024 * 1024;
const MAX_ADDRESS_BYTES = 100;
const SOCKET_NAME = 'instance.sock';

export type Answerer = (request: unknown) => unknown;

function socketPath(folder: string): string {
  if (process.platform === 'win32') return `\\\\.\\pipe\\${folder.replaceAll(/[^\w]+/g, '-')}`;
  return path.join(folder, SOCKET_NAME);
}

/** Also true for what a killed instance has left. */
export function hasSocket(folder: string): boolean {
  return existsSync(socketPath(folder));
}

/** Socket addresses are short. Linux reaches a deep folder through an opened handle of it. */
function socketAddress(folder: string): string {
  const address = socketPath(folder);
  if (Buffer.byteLength(address) <= MAX_ADDRESS_BYTES || process.platform !== 'linux') return address;
  return `/proc/self/fd/${openSync(folder, 'r')}/${SOCKET_NAME}`;
}

function readLine(socket: Socket): Promise<unknown> {
  return new Promise((resolve, reject) => {
    let text = '';
    socket.setEncoding('utf8');
    socket.on('data', (piece: string) => {
      const end = piece.indexOf('\n');
      text += end === -1 ? piece : piece.slice(0, end);
      if (end === -1 && text.length <= MAX_LINE) return;
      socket.pause();
      try {
        if (end === -1) throw new Error('The message is too long.');
        resolve(JSON.parse(text));
      } catch (error) {
        reject(error);
      }
    });
    socket.on('error', reject);
    socket.on('close', () => reject(new Error('The connection closed before the message ended.')));
  });
}

/** Only the holder of the instance lock listens, so a socket file that is already there is a dead one. */
export function listenIn(folder: string, answer: Answerer): Server {
  const address = socketAddress(folder);
  if (process.platform !== 'win32') rmSync(address, { force: true });
  const server = createServer((socket) => {
    readLine(socket)
      .then(answer)
      .then(
        (value) => ({ value: value ?? null }),
        (error: unknown) => ({ error: messageOf(error) }),
      )
      .then((result) => socket.end(`${JSON.stringify(result)}\n`))
      .catch(() => socket.destroy());
  });
  // Whoever cannot reach this instance starts in vain, but the instance itself works on.
  server.on('error', () => server.close());
  server.on('listening', () => {
    if (process.platform !== 'win32') chmodSync(address, PRIVATE_FILE_MODE);
  });
  return server.listen(address);
}

/** Asks the instance that holds the folder. Right after a start it may not listen yet, so a refusal is tried again. */
export async function askInstance(
  folder: string,
  request: unknown,
  patience = 5_000,
  answerMs = patience,
): Promise<unknown> {
  const address = socketAddress(folder);
  const deadline = performance.now() + patience;
  for (;;) {
    try {
      const socket = createConnection(address);
      socket.setTimeout(answerMs, () => socket.destroy());
      const answer = readLine(socket);
      socket.write(`${JSON.stringify(request)}\n`);
      const result = (await answer) as { value?: unknown; error?: string };
      socket.destroy();
      if (result.error !== undefined) throw new RefusedRequest(result.error);
      return result.value;
    } catch (error) {
      if (error instanceof RefusedRequest || performance.now() > deadline) throw error;
      await wait(50);
    }
  }
}

class RefusedRequest extends Error {}
