/*
 * Starts one app server process, ties its input and output to a connection and keeps its error
 * output. Instances come from `start`, and `initialize` then performs the handshake that precedes
 * other requests. When the process exits on its own, the connection closes once the output has
 * ended; `close` brings about the same end on purpose.
 */
import type { SupervisedProcess } from '../../../support/child-process.ts';
import { ownNamespace } from '../../process/own-namespace.ts';
import { outputEnded, spawnTool } from '../../process/spawn.ts';
import { appendStderr } from '../fields.ts';
import type { PlanCallInput } from '../runner.ts';
import { codexAppServerArguments, OSTREL_MCP_TOKEN_VARIABLE, type AppServerSetup } from './arguments.ts';
import { AppServerConnection, type AppServerHandlers } from './connection.ts';

/** One app server process. It lives for one turn, title or compaction. */
export class AppServer {
  readonly connection: AppServerConnection;
  readonly #process: SupervisedProcess;
  #stderr = '';

  private constructor(process: SupervisedProcess, handlers: AppServerHandlers, signal: AbortSignal) {
    const { child } = process;
    this.#process = process;
    this.connection = new AppServerConnection(child.stdin!, child.stdout, handlers, signal);
    // Setting the encoding keeps a multi-byte character whole when it is split between two chunks.
    child.stderr.setEncoding('utf8').on('data', (chunk: string) => {
      this.#stderr = appendStderr(this.#stderr, chunk);
    });
    // Its last messages, and the reason for a crash, may still be in the pipes when it exits.
    void process.exited.then(() => outputEnded(child)).then(() => this.connection.close());
  }

  static async start(
    {
      binary,
      environment,
      workingDirectory,
      filesystem,
      signal,
    }: PlanCallInput & { readonly signal: AbortSignal },
    setup: Omit<AppServerSetup, 'filesystem'>,
    handlers: AppServerHandlers,
  ): Promise<AppServer> {
    // The token variable is set only when there are tools, and then replaces one of the same name
    // from the caller's environment.
    const env = {
      ...environment,
      ...(setup.tools && { [OSTREL_MCP_TOKEN_VARIABLE]: setup.tools.bearerToken }),
    };
    // When `ownNamespace` returns words, the first of them is the program to start and the binary
    // becomes one of its arguments.
    const [program = '', ...words] = [
      ...(await ownNamespace()),
      binary,
      ...codexAppServerArguments({ ...setup, filesystem }),
    ];
    return new AppServer(await spawnTool(program, words, { env, cwd: workingDirectory }), handlers, signal);
  }

  get stderr(): string {
    return this.#stderr;
  }

  async initialize(): Promise<void> {
    const clientInfo = { name: 'ostrel', title: 'Ostrel', version: '1.0.0' };
    // The notification follows the server's reply; if the request rejects, it is not sent.
    await this.connection.request('initialize', { clientInfo, capabilities: null });
    this.connection.notify('initialized');
  }

  /** Ends the server and the commands that it started; `stderr` is complete afterwards. Never rejects. */
  async close(): Promise<void> {
    const { child } = this.#process;
    this.connection.close();
    child.stdin?.end();
    await this.#process.stop();
    // Error text may still be in the pipe after the process has stopped, so `stderr` should be
    // read only after this wait.
    await outputEnded(child);
  }
}
