// The lock of the working folder is a socket that its holder listens on, so a dead helper never holds it.
import { once } from 'node:events';
import { rm } from 'node:fs/promises';
import { connect, createServer } from 'node:net';
import process from 'node:process';
import { sha256 } from '../../support/digest.ts';
import { IS_WINDOWS } from './system-tools.ts';

const address = () => (IS_WINDOWS ? String.raw`\\.\pipe\ostrel-update-${sha256(process.cwd())}` : 'lock');

export async function isLocked(): Promise<boolean> {
  const socket = connect(address());
  try {
    await once(socket, 'connect');
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}

/** Null when another helper holds it. */
export async function takeLock(): Promise<AsyncDisposable | null> {
  if (await isLocked()) return null;
  if (!IS_WINDOWS) await rm(address(), { force: true });
  const server = createServer((socket) => socket.destroy());
  await once(server.listen(address()), 'listening');
  return server;
}
