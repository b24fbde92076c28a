import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import {
  createServer as createPlainServer,
  type IncomingMessage,
  type Server,
  type ServerResponse,
} from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { dirname } from 'node:path';
import process from 'node:process';
import { RELEASE_METADATA_NAME, type UpdateRelease } from '../../main/contracts/desktop/update-feed.ts';
import { LOOPBACK_HOST } from '../../main/support/loopback-server.ts';
import { createLoopbackCertificate } from './certificate.ts';

const CHANNEL = '/desktop/stable/local';
export const POLICY_PATH = '/desktop/minimum-version.json';
export const METADATA_PATH = `${CHANNEL}/${RELEASE_METADATA_NAME}`;

/** "cut" and "stall" strike after a third of what was asked for; "silence" never answers; "alter" changes one byte. */
export type FeedFault = 'cut' | 'stall' | 'silence' | 'alter' | 'ignore-range' | 'missing' | 'redirect';

/** The host of releases, of the minimum version and of other pinned downloads. */
export class UpdateFeedServer {
  /** Every request so far, as "PATH" or "PATH bytes=N-". */
  readonly requests: string[] = [];
  readonly #files = new Map<string, Buffer>();
  readonly #faults = new Map<string, FeedFault[]>();
  readonly #server: Server;
  readonly #certificateFile: string | null;

  private constructor(server: Server, certificateFile: string | null) {
    this.#server = server.on('request', (request, response) => this.#answer(request, response));
    this.#certificateFile = certificateFile;
  }

  /** Speaks HTTPS when given a file for its certificate, which only a process that is told of that file trusts. */
  static async start(version: string, certificateFile: string | null = null): Promise<UpdateFeedServer> {
    const identity = createLoopbackCertificate();
    if (certificateFile !== null) {
      // Node.js reads only one such file, and the developer's own may be needed for their network.
      const own = await readFile(process.env['NODE_EXTRA_CA_CERTS'] ?? '', 'utf8').catch(() => '');
      await mkdir(dirname(certificateFile), { recursive: true, mode: 0o700 });
      await writeFile(certificateFile, `${own}\n${identity.cert}`);
    }
    const server = certificateFile === null ? createPlainServer() : createServer(identity);
    await once(server.listen(0, LOOPBACK_HOST), 'listening');
    const feed = new UpdateFeedServer(server, certificateFile);
    feed.release(version);
    feed.requireVersion(null);
    return feed;
  }

  get url(): string {
    const { port } = this.#server.address() as AddressInfo;
    return `${this.#certificateFile === null ? 'http' : 'https'}://${LOOPBACK_HOST}:${port}${CHANNEL}`;
  }

  /** What a runtime is told so that it works with this feed. */
  get settings(): Readonly<Record<string, string>> {
    return {
      OSTREL_UPDATER_ENABLED: '1',
      OSTREL_UPDATE_FEED_BASE_URL: this.url,
      ...(this.#certificateFile !== null && { NODE_EXTRA_CA_CERTS: this.#certificateFile }),
    };
  }

  publish(path: string, content: Buffer | string): void {
    this.#files.set(path, Buffer.from(content));
  }

  /** Makes this the current release. Returns the path of its package. */
  release(version: string, content = Buffer.from(version), name = `Ostrel-${version}.zip`): string {
    const url = encodeURIComponent(name);
    const sha512 = createHash('sha512').update(content).digest('base64');
    const release: UpdateRelease = { version, files: [{ url, sha512, size: content.length }] };
    this.publish(METADATA_PATH, JSON.stringify(release));
    this.publish(`${CHANNEL}/${url}`, content);
    return `${CHANNEL}/${url}`;
  }

  requireVersion(minimumVersion: string | null): void {
    this.publish(POLICY_PATH, JSON.stringify({ schemaVersion: 1, minimumVersion }));
  }

  /** Each fault meets one of the next requests for the path. */
  fail(path: string, ...faults: readonly FeedFault[]): void {
    this.#faults.set(path, [...faults]);
  }

  close(): Promise<void> {
    return new Promise((resolve) => {
      this.#server.close(() => resolve());
      this.#server.closeAllConnections();
    });
  }

  #answer({ url = '', headers: { range } }: IncomingMessage, response: ServerResponse): void {
    const [path = ''] = url.split('?');
    this.requests.push(range ? `${path} ${range}` : path);
    const fault = this.#faults.get(path)?.shift();
    const file = this.#files.get(path);
    if (fault === 'silence') return;
    if (fault === 'redirect') return void response.writeHead(302, { location: `${path}?moved` }).end();
    if (!file || fault === 'missing') return void response.writeHead(404).end();

    const asked = fault === 'ignore-range' ? undefined : /^bytes=(\d+)-$/.exec(range ?? '')?.[1];
    const from = Number(asked ?? 0);
    if (asked && from >= file.length) return void response.writeHead(416).end();
    let body = file.subarray(from);
    if (fault === 'alter') body = Buffer.concat([body.subarray(0, -1), Buffer.from([~(body.at(-1) ?? 0)])]);
    response.writeHead(asked ? 206 : 200, {
      'content-length': body.length,
      'accept-ranges': 'bytes',
      ...(asked && { 'content-range': `bytes ${from}-${file.length - 1}/${file.length}` }),
    });
    if (fault !== 'cut' && fault !== 'stall') return void response.end(body);
    response.write(body.subarray(0, Math.floor(body.length / 3)));
    if (fault === 'cut') response.socket?.end();
  }
}
