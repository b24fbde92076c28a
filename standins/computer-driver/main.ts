// A stand-in for the computer-use driver: its two command lines are real, and it operates nothing.
import { writeFileSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import process from 'node:process';
import { parseArgs } from 'node:util';
import { serveDriverTools } from './tools.ts';

const [flag, text] = [{ type: 'boolean' }, { type: 'string' }] as const;
/**
 * Parsing is strict by default, so an option not listed here throws. Positionals are allowed
 * because the command itself is one.
 */
const { values, positionals } = parseArgs({
  allowPositionals: true,
  options: {
    embedded: flag,
    'parent-liveness-stdio': flag,
    'no-permissions-gate': flag,
    'permission-mode': text,
    'host-bundle-id': text,
    socket: text,
    'pid-file': text,
  },
});
const { socket, 'pid-file': pidFile, 'host-bundle-id': host } = values;
const [mode] = positionals;

// Holds for both commands, so "mcp" needs the host's bundle id too, although it only uses the
// socket.
if (!socket || !host || !values.embedded || process.env['CUA_DRIVER_EMBEDDED'] !== '1') {
  throw new Error('The driver runs only embedded, with a socket and the bundle id of its host.');
} else if (mode === 'serve') {
  // A stream emits "end" only once its data is consumed, hence resume(). The process then exits
  // when its parent closes the pipe.
  if (values['parent-liveness-stdio']) process.stdin.on('end', () => process.exit(0)).resume();
  // Written before the socket listens, so the file alone does not show that the driver accepts
  // connections.
  if (pidFile) writeFileSync(pidFile, String(process.pid));
  createServer((connection) => void serveDriverTools(connection, host)).listen(socket, () =>
    process.stderr.write(`Cua Driver daemon listening on ${socket}\n`),
  );
} else if (mode === 'mcp') {
  const daemon = connect(socket).on('close', (failed) => process.exit(failed ? 1 : 0));
  // pipe() returns its target, so this chains stdin to the socket and the socket to stdout.
  process.stdin.pipe(daemon).pipe(process.stdout);
} else {
  throw new Error('The command is "serve" or "mcp".');
}
