import process from 'node:process';
import { createInterface } from 'node:readline';
import { parseJson } from '../../contracts/values/json.ts';
import { fieldsOf, isWholeNumberWithin } from '../../contracts/values/records.ts';
import { createSecret } from '../../support/bearer.ts';
import { SupervisedProcess } from '../../support/child-process.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { sha256 } from '../../support/digest.ts';
import { embeddedText } from '../../support/embedded-text.ts';
import { raceSignal } from '../../support/wait.ts';

export const EXCEL_START_TIMEOUT_MS = 180_000;

const EXCEL_SERVER_LAUNCHER = embeddedText(import.meta.url, './launcher.py');

/** One folder's hold on a server. It counts from the moment it is taken, also while the server still starts. */
export interface ExcelLease {
  readonly address: Promise<{ readonly url: string; readonly token: string }>;
  isAlive(): boolean;
  release(): void;
}

/** Starting Python costs seconds, so the folders of one engine generation share a server. One for each process. */
export class SharedExcelServers {
  readonly #servers = new Map<string, SharedServer>();

  /** `generation` is a credential that differs for each account, organization and engine generation. */
  acquire(interpreter: string, generation: string): ExcelLease {
    const key = sha256(`${interpreter}\0${generation}`);
    for (const [known, server] of this.#servers) if (!server.isAlive) this.#servers.delete(known);
    const server = this.#servers.get(key) ?? new SharedServer(interpreter);
    this.#servers.set(key, server);
    return server.lease();
  }
}

class SharedServer {
  readonly #ended = new AbortController();
  readonly #leases = new Set<ExcelLease>();
  readonly #address: ExcelLease['address'];

  constructor(interpreter: string) {
    this.#address = this.#start(interpreter);
    this.#address.catch(() => this.#ended.abort());
  }

  get isAlive(): boolean {
    return !this.#ended.signal.aborted;
  }

  lease(): ExcelLease {
    const lease: ExcelLease = {
      address: this.#address,
      isAlive: () => this.isAlive,
      release: () => {
        if (this.#leases.delete(lease) && this.#leases.size === 0) this.#ended.abort();
      },
    };
    this.#leases.add(lease);
    return lease;
  }

  async #start(interpreter: string) {
    const token = createSecret();
    const words = ['-I', '-B', '-c', EXCEL_SERVER_LAUNCHER, 'ostrel-shared'];
    const running = await SupervisedProcess.start(interpreter, words, {
      // Written with lxml, every sheet element repeats a namespace, on which the server's restore step fails.
      env: { ...process.env, OPENPYXL_LXML: 'False', EXCEL_MCP_AUTH_TOKEN: token },
      stdin: 'pipe',
    });
    const { stdin, stdout, stderr } = running.child;
    // It may quote the content of workbooks.
    stderr.resume();
    const { signal } = this.#ended;
    const stop = () => {
      stdin?.end();
      void running.stop();
    };
    if (signal.aborted) stop();
    else signal.addEventListener('abort', stop);
    void running.exited.then(() => this.#ended.abort(new Error('Excel server exited before it was ready')));

    const port = new Promise<number>((resolve) => {
      createInterface({ input: stdout }).on('line', (line) => {
        const reported = fieldsOf(parseJson(line))['port'];
        if (isWholeNumberWithin(reported, 1, 65_535)) resolve(reported);
      });
    });
    const until = deadlineSignal(EXCEL_START_TIMEOUT_MS, [signal]);
    return { url: `http://127.0.0.1:${await raceSignal(port, until)}/mcp`, token };
  }
}
