/*
 * Gives tests a throwaway computer that runs the real connector engine, along with makers for
 * bindings and small servers. A Computer owns a temporary folder with its key and credential file,
 * and collects reported statuses, events, notices and saved files in plain arrays and a map. A
 * test builds a binding with apiBinding or mcpBinding, passes it to execute or ask, and then looks
 * at what was collected. Both Computer and the servers are disposable, so a using declaration
 * cleans them up.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo, Server } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type {
  ApiConnectorDefinition,
  ApiToolDefinition,
} from '../../../contracts/connectors/definition-shape.ts';
import type { LocalToolCallEvent } from '../../../repositories/local-connectors.ts';
import { FileKeySecrets } from '../../../../platform/host/secrets.ts';
import { SafeStorageLocalConnectorCredentialStore } from '../credentials/store.ts';
import type { LocalConnectorCall } from '../engine/call.ts';
import { LocalConnectorEngine, type LocalConnectorEngineOptions } from '../engine/engine.ts';
import { LocalConnectorSessions } from '../network/sessions.ts';
import type { NetworkRoutes } from '../network/routes.ts';
import { apiToolset, localConnectorToolset, type LocalConnectorBinding } from '../toolset.ts';

/** A member's computer: the real engine, sessions and credential file, with what it reports and saves kept at hand. */
export class Computer {
  /**
   * Field initializers run from top to bottom: the folder must exist before the paths, the cipher
   * and the store that build on it.
   */
  readonly folder = mkdtempSync(path.join(tmpdir(), 'ostrel-local-'));
  readonly credentialFile = path.join(this.folder, 'private', 'credentials.bin');
  readonly cipher = new FileKeySecrets({
    keyFile: () => path.join(this.folder, 'key'),
    name: () => 'test',
    allowed: true,
  });
  readonly credentials = new SafeStorageLocalConnectorCredentialStore(this.credentialFile, this.cipher);
  readonly sessions: LocalConnectorSessions;
  readonly engine: LocalConnectorEngine;
  readonly events: LocalToolCallEvent[] = [];
  readonly statuses: string[] = [];
  readonly notices: string[] = [];
  readonly files = new Map<string, Buffer>();
  /**
   * Not readonly, so a test can switch to another member or organization; execute reads it afresh
   * on each call.
   */
  scope = { userId: randomUUID() as string, organizationId: randomUUID() as string };

  /**
   * Options are spread last into the engine, so a test can replace any part, the reporter
   * included. When it brings its own sessions, the routes are not used.
   */
  constructor(routes: NetworkRoutes, options: Partial<LocalConnectorEngineOptions> = {}) {
    this.sessions = options.sessions ?? new LocalConnectorSessions(routes);
    this.engine = new LocalConnectorEngine({
      credentials: this.credentials,
      sessions: this.sessions,
      sharedLogins: { release: () => Promise.reject(new Error('No backend.')) },
      onSharedLoginRejected: ({ displayName }) => void this.notices.push(displayName),
      reporter: {
        status: async (_scope, _id, _revision, status) => void this.statuses.push(status),
        toolCall: async (_scope, event) => void this.events.push(event),
        forgetAccount: () => undefined,
      },
      ...options,
    });
  }

  /**
   * Looks the tool up by name in the binding. The fields in more come last and override the
   * defaults, for example to pass a signal that the test can abort.
   */
  execute(
    { server, toolset }: Binding,
    name: string,
    values: unknown = {},
    more: Partial<LocalConnectorCall> = {},
  ) {
    return this.engine.execute({
      scope: this.scope,
      server,
      toolset,
      tool: toolset.tools.find((tool) => tool.name === name)!,
      arguments: values,
      managedConfigurationRevision: 1,
      signal: new AbortController().signal,
      // Keeps the bytes in memory under their file name, so a second file of the same name
      // replaces the first.
      saveFile: async (bytes, filename) => {
        this.files.set(filename, Buffer.from(bytes));
        return { filename };
      },
      ...more,
    });
  }

  /** The JSON of the result's text. */
  async ask(...call: Parameters<Computer['execute']>): Promise<any> {
    // Parses the first content item and ignores any others; text that is not JSON makes the call
    // reject.
    const { content } = (await this.execute(...call)) as { content: { text: string }[] };
    return JSON.parse(content[0]!.text);
  }

  /**
   * Sessions go first, while the folder still exists. The force option keeps a folder that is
   * already gone from raising an error.
   */
  [Symbol.dispose](): void {
    this.sessions.forget('');
    rmSync(this.folder, { recursive: true, force: true });
  }
}

export type Binding = Pick<LocalConnectorCall, 'server'> & Pick<LocalConnectorBinding, 'toolset'>;

/**
 * A new id each time keeps servers apart within one Computer.
 */
const newServer = () => ({ id: randomUUID(), activeRevision: 1, displayName: 'Service', sharedLogin: null });

/**
 * Derives origins and manifest from the tools, so each given tool is offered. Three tools on two
 * hosts yield two origins, since the set drops the repeat.
 */
export function apiBinding(
  tools: readonly ApiToolDefinition[],
  authentication: ApiConnectorDefinition['authentication'] = { kind: 'none' },
): Binding {
  const origins = [...new Set(tools.map(({ operation }) => operation.origin))];
  const manifest = tools.map(({ name }) => ({ id: randomUUID(), name }));
  const definition = { formatVersion: 1 as const, origins, authentication, tools: [...tools] };
  return { server: newServer(), toolset: apiToolset(definition, manifest) };
}

/**
 * The manifest sets no risk, so the toolset marks these tools as write. An empty list of names is
 * refused there.
 */
export function mcpBinding(
  activeSourceDefinition: { url: string; transport?: string },
  names: readonly string[],
  strategy: 'none' | 'static_bearer' | 'windows' = 'none',
): Binding {
  const manifest = names.map((name) => ({
    id: randomUUID(),
    name,
    description: '',
    inputSchema: { type: 'object' },
  }));
  const source = {
    sourceKind: 'remote' as const,
    authenticationStrategies: [strategy],
    activeSourceDefinition,
  };
  return { server: newServer(), toolset: localConnectorToolset(source, manifest) };
}

/**
 * Nine bytes encode to exactly 12 characters, so there is no remainder to pad.
 */
export const newSecret = () => randomBytes(9).toString('base64url');

/** A server on a free loopback port, for the length of a test. */
export async function serving<Listening extends Server & { closeAllConnections(): void }>(server: Listening) {
  // Port 0 lets the system choose a free port, which is known only once the server listens; hence
  // the wait before address is read.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    port: (server.address() as AddressInfo).port,
    [Symbol.dispose]() {
      // Closing first stops new connections. Connections kept alive would otherwise hold the
      // server open, so they are ended right after.
      server.close();
      server.closeAllConnections();
    },
  };
}

/**
 * The answer is a promise, so a test awaits it before it reads the port.
 */
export const serve = (listener: RequestListener) => serving(createServer(listener));
