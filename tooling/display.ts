/*
 * Checks that something accepts connections at the display named in the environment, and throws a
 * `CommandError` when nothing does. The name is turned into one or two addresses, which are tried
 * at the same time; one that connects is enough.
 */
import { once } from 'node:events';
import { connect, type NetConnectOpts } from 'node:net';
import { CommandError } from './command.ts';

const X11_FIRST_PORT = 6_000;
const CONNECT_TIMEOUT_MS = 3_000;

/** Refuses a DISPLAY at which no X server listens; the browser would only end without a window. */
export async function assertDisplayAnswers(env: NodeJS.ProcessEnv): Promise<void> {
  const name = env['DISPLAY'];
  if (!name || env['WAYLAND_DISPLAY'] || name.startsWith('/')) return;
  // `box:10.0` gives host `box` and port 6010; `:1` gives the local socket `X1`, tried as a file
  // and under Linux's abstract name. A name of another form leaves `number` undefined and is
  // refused.
  const [, host = '', number] = /^(.*):(\d+)(?:\.\d+)?$/.exec(name) ?? [];
  const socket = `/tmp/.X11-unix/X${number}`;
  const addresses: NetConnectOpts[] =
    host === '' || host === 'unix'
      ? [{ path: socket }, { path: `\0${socket}` }]
      : [{ host, port: X11_FIRST_PORT + Number(number) }];
  if (number !== undefined && (await Promise.all(addresses.map(answers))).includes(true)) return;
  throw new CommandError(
    `No display answers at DISPLAY=${name}. Correct it, or unset it to run without one.`,
  );
}

async function answers(address: NetConnectOpts): Promise<boolean> {
  const socket = connect(address);
  try {
    // `once` also rejects when the socket reports an error, so a refusal and a timeout both end as
    // false.
    await once(socket, 'connect', { signal: AbortSignal.timeout(CONNECT_TIMEOUT_MS) });
    return true;
  } catch {
    return false;
  } finally {
    socket.destroy();
  }
}
