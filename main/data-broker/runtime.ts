/*
 * Wires one capability registry, one broker and one loopback server together and offers them as
 * sessions that an agent's command can use. Listening yields the origin, and opening, refreshing
 * or renewing a session is refused until it is known. Those three calls turn their request into a
 * pin for the broker, which checks it against the source before the registry changes. Marking a
 * session stale and closing it go straight to the registry, which the broker shares, so they take
 * effect without loading a snapshot.
 */
import path from 'node:path';
import type { LocalDataScope } from '../contracts/cloud/local-data.ts';
import {
  assertAgentDataBrokerLimits,
  DATA_BROKER_ORIGIN_VARIABLE,
  DATA_CAPABILITY_VARIABLE,
  DEFAULT_AGENT_DATA_BROKER_LIMITS,
  type AgentDataBrokerLimits,
  type StaleReason,
} from '../contracts/agents/data-broker.ts';
import type { ProjectionManifest } from '../local-data/projection.ts';
import type { Clock } from '../support/clock.ts';
import { AgentDataBroker } from './service/broker.ts';
import { LocalCapabilityRegistry } from './service/capabilities.ts';
import { AgentDataBrokerServer } from './service/server.ts';
import { FileAgentProjectionSource } from './sources/file-source.ts';
import type { AgentProjectionSource } from './sources/source.ts';

export type { AgentDataTool } from './launcher.ts';
export { CacheAgentProjectionSource } from './sources/cache-source.ts';
export { OSTREL_PROJECTION_COLLECTIONS } from './sources/documents.ts';

/**
 * Both bounds are inclusive: a command of 8 words passes and one of 9 is refused, and so is a word
 * of 4097 characters.
 */
const MAX_COMMAND_WORDS = 8;
const MAX_WORD_LENGTH = 4096;

class DesktopAgentDataRuntimeError extends Error {
  override readonly name = 'DesktopAgentDataRuntimeError';
  readonly code: 'already_started' | 'not_started' | 'projection_unavailable';

  constructor(code: DesktopAgentDataRuntimeError['code']) {
    super('The local agent-data runtime is unavailable.');
    this.code = code;
  }
}

interface AgentDataRuntimeOptions {
  /** Without one the projection is read from the files below `projectionRoot`. */
  readonly source?: AgentProjectionSource;
  readonly projectionRoot: string;
  readonly ripgrepExecutablePath: string;
  /**
   * The program comes first and must be an absolute path; fixed arguments may follow it.
   */
  readonly cliCommand: readonly string[];
  readonly limits?: AgentDataBrokerLimits;
  readonly now?: Clock;
}

interface SessionRequest {
  readonly scope: LocalDataScope;
  readonly localSessionId: string;
  /**
   * Null is accepted by the type but refused at run time with projection_unavailable, so callers
   * can pass on what they have without testing it.
   */
  readonly projection: Pick<ProjectionManifest, 'generationId' | 'snapshotRevision'> | null;
  readonly signal?: AbortSignal | undefined;
}

export interface AgentDataSession {
  readonly command: readonly string[];
  /**
   * The command finds the server by the first variable and proves its session by the second. The
   * second holds the plain token, which the registry cannot give out again later.
   */
  readonly environment: {
    readonly [DATA_BROKER_ORIGIN_VARIABLE]: string;
    readonly [DATA_CAPABILITY_VARIABLE]: string;
  };
  readonly expiresAtEpochMilliseconds: number;
  readonly localSessionId: string;
  readonly snapshotRevision: string;
}

/** Serves the cached product data to agents' commands, under one capability for each engine generation. */
export class DesktopAgentDataRuntime {
  readonly #command: readonly string[];
  readonly #capabilities: LocalCapabilityRegistry;
  readonly #broker: AgentDataBroker;
  readonly #server: AgentDataBrokerServer;
  /**
   * Null means not listening. It serves both as the guard against a second start and as the
   * condition for building a pin.
   */
  #origin: string | null = null;

  constructor(options: AgentDataRuntimeOptions) {
    const { cliCommand, limits = DEFAULT_AGENT_DATA_BROKER_LIMITS, now } = options;
    assertAgentDataBrokerLimits(limits);
    // The checked limits are laid over the options because the options may have none, and the file
    // source must work under the same bounds as the broker and the server.
    const source = options.source ?? new FileAgentProjectionSource({ ...options, limits });
    this.#command = assertCommand(cliCommand);
    this.#capabilities = new LocalCapabilityRegistry({ limits, now });
    this.#broker = new AgentDataBroker({ source, capabilities: this.#capabilities, limits });
    this.#server = new AgentDataBrokerServer(this.#broker, limits);
  }

  async start(signal: AbortSignal): Promise<void> {
    if (this.#origin !== null) throw new DesktopAgentDataRuntimeError('already_started');
    this.#origin = await this.#server.listen(signal);
  }

  async openSession(request: SessionRequest): Promise<AgentDataSession> {
    const { origin, pin } = this.#pin(request);
    const { token, expiresAtEpochMilliseconds } = await this.#broker.openSession(pin);
    // Session id and revision come from the pin, so they name what was checked and bound, not what
    // the projection may have become during the wait.
    return Object.freeze({
      command: this.#command,
      environment: Object.freeze({
        [DATA_BROKER_ORIGIN_VARIABLE]: origin,
        [DATA_CAPABILITY_VARIABLE]: token,
      }),
      expiresAtEpochMilliseconds,
      localSessionId: pin.localSessionId,
      snapshotRevision: pin.snapshotRevision,
    });
  }

  /** Pins the session to a newer projection; its token and expiry stay. */
  async refreshSession(request: SessionRequest): Promise<void> {
    await this.#broker.refreshSession(this.#pin(request).pin);
  }

  /** Pins the session anew and gives it a full lifetime. Returns the new expiry. */
  async renewSession(request: SessionRequest): Promise<number> {
    return this.#broker.renewSession(this.#pin(request).pin);
  }

  /**
   * The token keeps working; only the status in the session's snapshot changes. It stays stale
   * until a refresh or renewal binds a complete snapshot again. A session that is not registered
   * is ignored.
   */
  markProjectionStale(localSessionId: string, reason: StaleReason): void {
    this.#capabilities.setSessionStatus(localSessionId, { state: 'stale', reason });
  }

  closeSession(localSessionId: string): void {
    this.#capabilities.revokeSession(localSessionId);
  }

  async stop(): Promise<void> {
    // Clearing the origin first makes new pins fail at once, while closing the server may still
    // take time. Revoking before the close means that a request which still arrives meanwhile
    // finds no capability.
    this.#origin = null;
    this.#capabilities.revokeAll();
    await this.#server.close();
  }

  /**
   * Runs without waiting, so origin and projection are read at the moment of the call. A missing
   * origin is reported before a missing projection.
   */
  #pin({ scope, localSessionId, projection, signal }: SessionRequest) {
    const origin = this.#origin;
    if (origin === null) throw new DesktopAgentDataRuntimeError('not_started');
    if (projection === null) throw new DesktopAgentDataRuntimeError('projection_unavailable');
    const { generationId, snapshotRevision } = projection;
    return { origin, pin: { scope, localSessionId, generationId, snapshotRevision, signal } };
  }
}

function assertCommand(words: readonly string[]): readonly string[] {
  // For an empty list the test of every word succeeds, so only the undefined program reveals that
  // there is no command.
  const [program] = words;
  const isBounded = words.every((word) => word.length > 0 && word.length <= MAX_WORD_LENGTH);
  if (program === undefined || words.length > MAX_COMMAND_WORDS || !isBounded) {
    throw new TypeError('The ostrel-data command is invalid.');
  }
  if (!path.isAbsolute(program)) throw new TypeError('The ostrel-data executable path must be absolute.');
  // Freezes a copy: the caller's own array stays changeable, and changing it later does not alter
  // the command that sessions receive.
  return Object.freeze([...words]);
}
