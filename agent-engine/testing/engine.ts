/*
 * Runs the engine's entry file as a child process in a temporary folder and drives it over its
 * server. Starting writes the configuration and launches the process; launching waits for the
 * printed address, builds the clients on it and begins to collect events. All waiting goes through
 * one list of events, from which each match is removed, so the order in which a test asks for
 * events matters. The functions at the end turn messages into short texts that tests can compare.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { rgPath } from '@vscode/ripgrep';
import type { EngineEvent } from '../../main/contracts/engine/events.ts';
import type { EngineMessage } from '../../main/contracts/engine/parts.ts';
import { allocateLoopbackPort } from '../../main/engine/process/port.ts';
import type { TransportPrompt } from '../../main/harness/engine-transport.ts';
import { createOpenCodeSdkTransport } from '../../main/harness/transport.ts';
import { EngineClient, type EngineConnection } from '../../main/harness/transport/engine-client.ts';
import { basicAuthorization, createSecret } from '../../main/support/bearer.ts';
import { removeTree } from '../../main/support/remove-tree.ts';
import { GATEWAY_MODELS, PUBLIC_CATALOGUE, type GatewayModel } from '../../standins/gateway/models.ts';
import type { GatewayMember } from '../../standins/gateway/testing/member.ts';

export const ENGINE_ENTRY = path.join(import.meta.dirname, '../main.ts');
export const CORS_ORIGIN = 'ostrel-app://renderer';

/**
 * Kept as a URL so that a query naming the provider can be added for each entry.
 */
const METADATA_PLUGIN = new URL('../../main/plugin/metadata.ts', import.meta.url).href;
const PACKAGES = { custom: 'openai-compatible', openai: 'openai', anthropic: 'anthropic', google: 'google' };

/** The real engine as a process, with the gateway as its provider and the harness's transport as its client. */
export class TestEngine {
  /**
   * The real path is taken because the temporary folder can lie behind a symbolic link, and tests
   * compare paths below it with those the engine reports.
   */
  readonly root = realpathSync(mkdtempSync(path.join(tmpdir(), 'ostrel-engine-')));
  /**
   * Lies one level below `root`, so a test can step out of it and still stay within what `stop`
   * removes.
   */
  readonly folder = path.join(this.root, 'work');
  readonly password = createSecret();
  /**
   * Events that no test has taken yet. `event` removes what it returns.
   */
  readonly events: EngineEvent[] = [];
  capability = '';
  /**
   * This and the next three fields are set by `launch`, and set again if it is called another
   * time.
   */
  connection!: EngineConnection;
  client!: EngineClient;
  transport!: ReturnType<typeof createOpenCodeSdkTransport>;
  process!: ChildProcess;
  /**
   * Settled at each new event and replaced at once, so it stands for the next event to come.
   */
  #heard = Promise.withResolvers<void>();

  static async start(gateway: GatewayMember, configuration: object = {}): Promise<TestEngine> {
    const engine = new TestEngine();
    engine.capability = await gateway.capability();
    const baseURL = `${gateway.backend.origin}/llm/v1`;
    // Makes one provider entry for each gateway model. The entries are later keyed by
    // `providerKey`, so of two models with the same key only the last would stay in `provider`.
    const providers = GATEWAY_MODELS.map(({ id, kind, providerKey, upstreamModelId }) => {
      const options = {
        baseURL,
        apiKey: engine.capability,
        headers: { Authorization: `Bearer ${engine.capability}` },
      };
      const model = {
        limit: { context: 100_000, output: 8_000 },
        modalities: { input: ['text', 'image'], output: ['text'] },
      };
      const route = {
        providerId: providerKey,
        providerKind: kind,
        authenticationMode: 'api_key',
        baseUrl: null,
        modelId: id,
        upstreamModelId,
      };
      // The real metadata plugin, through which a model gets its prices from the public catalogue.
      const metadata = [
        `${METADATA_PLUGIN}?ostrel-metadata-provider=${providerKey}`,
        {
          metadataProviderId: providerKey,
          gatewayBaseUrl: gateway.backend.origin,
          capability: engine.capability,
          routes: [route],
        },
      ];
      return {
        providerKey,
        metadata,
        settings: { npm: `@ai-sdk/${PACKAGES[kind]}`, options, models: { [id]: { id, ...model } } },
      };
    });
    const write = (name: string, value: object) =>
      writeFileSync(path.join(engine.root, name), JSON.stringify(value));
    // Both files have to be there before the launch, since the environment points the engine at
    // this folder.
    write('models.json', PUBLIC_CATALOGUE);
    // The caller's configuration comes last and replaces whole keys. Passing `permission`
    // therefore drops the default for `edit` unless it is repeated.
    write('opencode.json', {
      plugin: [path.join(import.meta.dirname, 'plugin.ts'), ...providers.map(({ metadata }) => metadata)],
      model: `${GATEWAY_MODELS[0].providerKey}/${GATEWAY_MODELS[0].id}`,
      provider: Object.fromEntries(providers.map(({ providerKey, settings }) => [providerKey, settings])),
      permission: { edit: 'allow' },
      ...configuration,
    });
    mkdirSync(engine.folder);
    await engine.launch();
    return engine;
  }

  /**
   * This is the whole environment of the process. Only PATH is taken over from the test run, with
   * the folder of ripgrep in front, and home, data and database lie below `root`, so the settings
   * of the user who runs the tests play no part.
   */
  get environment(): NodeJS.ProcessEnv {
    return {
      PATH: [path.dirname(rgPath), process.env['PATH']].join(path.delimiter),
      OPENCODE_CONFIG_DIR: this.root,
      OPENCODE_DB: path.join(this.root, 'engine.db'),
      OPENCODE_MODELS_PATH: path.join(this.root, 'models.json'),
      OPENCODE_SERVER_USERNAME: 'runtime',
      OPENCODE_SERVER_PASSWORD: this.password,
      XDG_DATA_HOME: path.join(this.root, 'data'),
      HOME: path.join(this.root, 'home'),
    };
  }

  /**
   * Can be called again after `kill`. The folder, database and password stay the same, while the
   * port, clients and event stream are new.
   */
  async launch(): Promise<void> {
    const words = await engineArguments();
    const child = spawn(process.execPath, [ENGINE_ENTRY, ...words], {
      cwd: this.root,
      env: this.environment,
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    this.process = child;
    // Waits for the first output or the end, whichever comes first. If the process ends early,
    // `line` is its exit code, which the pattern does not match, so the error below reports it.
    const [line] = await Promise.race([once(child.stdout, 'data'), once(child, 'exit')]);
    const baseUrl = /^opencode server listening on (\S+)\n$/.exec(String(line))?.[1];
    if (!baseUrl) throw new Error(`The engine did not start: ${String(line)}`);
    this.connection = { baseUrl, authorizationHeader: basicAuthorization('runtime', this.password) };
    this.client = new EngineClient(this.connection, this.folder);
    this.transport = createOpenCodeSdkTransport(this.connection);
    // Empties the list in place, so that events of an earlier process are not taken for those of
    // this one.
    this.events.length = 0;
    // Not awaited, because it runs as long as the stream does. The stream may break when the
    // process is killed, and that error is dropped here.
    this.#listen().catch(() => undefined);
    // Returning only now ensures that the stream is up before a test does anything whose events it
    // wants.
    await this.event('server.connected');
  }

  async kill(signal: NodeJS.Signals): Promise<number | null> {
    // A process ended by a signal has a null `exitCode`, so both fields are needed. Waiting for
    // `exit` after it has happened would never end.
    if (this.process.exitCode === null && this.process.signalCode === null) {
      this.process.kill(signal);
      await once(this.process, 'exit');
    }
    return this.process.exitCode;
  }

  async stop(): Promise<void> {
    await this.kill('SIGTERM');
    await removeTree(this.root);
  }

  /** Takes the first event of the type that passes the test, and waits for it if need be. */
  async event<Type extends EngineEvent['type']>(
    type: Type,
    test: (properties: Extract<EngineEvent, { type: Type }>['properties']) => boolean = () => true,
  ): Promise<Extract<EngineEvent, { type: Type }>['properties']> {
    // Looks through the list before it waits, so an event that came earlier is found too. Nothing
    // can arrive between a search without result and the wait, as no other code runs in between.
    for (; ; await this.#heard.promise) {
      const index = this.events.findIndex((event) => event.type === type && test(event.properties as never));
      // Takes out only the match. Events before it stay for other calls, and a second call of the
      // same kind gets the next one.
      if (index >= 0) return this.events.splice(index, 1)[0]?.properties as never;
    }
  }

  async newChat(title: string | null = 'A chat'): Promise<string> {
    return (
      await this.transport.createSession({
        location: { directory: this.folder },
        parentSessionId: null,
        title,
      })
    ).id;
  }

  /** Returns the prompt's id. */
  async send(sessionId: string, text: string, more: Partial<TransportPrompt> = {}): Promise<string> {
    return (await this.transport.sendPrompt({ ...promptOf(sessionId, text), ...more })).id;
  }

  /**
   * Uses up one idle event of the chat. One left over from an earlier turn would end the wait at
   * once, so each turn should be matched by one call.
   */
  async idle(sessionID: string): Promise<EngineMessage[]> {
    await this.event(
      'session.status',
      (event) => event.sessionID === sessionID && event.status.type === 'idle',
    );
    return this.client.call('session.messages', { sessionID });
  }

  /** A whole turn. Returns all messages of the chat. */
  async ask(sessionId: string, text: string, more: Partial<TransportPrompt> = {}): Promise<EngineMessage[]> {
    await this.send(sessionId, text, more);
    return this.idle(sessionId);
  }

  async #listen(): Promise<void> {
    for await (const event of this.client.globalEvents(new AbortController().signal)) {
      this.events.push(event);
      // The event is already in the list when the waiting calls wake up. They then search again,
      // and wait for the new promise if it was not theirs.
      this.#heard.resolve();
      this.#heard = Promise.withResolvers();
    }
  }
}

export async function engineArguments(): Promise<string[]> {
  const port = await allocateLoopbackPort();
  return [
    'serve',
    '--hostname',
    '127.0.0.1',
    '--port',
    String(port),
    '--log-level',
    'ERROR',
    '--cors',
    CORS_ORIGIN,
  ];
}

export function modelChoice({ providerKey, id }: GatewayModel): TransportPrompt['model'] {
  return { providerId: providerKey, modelId: id };
}

export function promptOf(sessionId: string, text: string): TransportPrompt {
  const messageId = `msg_${randomUUID().replaceAll('-', '')}`;
  return {
    sessionId,
    messageId,
    text,
    model: modelChoice(GATEWAY_MODELS[0]),
    agent: null,
    variant: null,
    files: [],
  };
}

/** One line for each message: what a reader of the chat would see. */
export function outline(messages: readonly EngineMessage[]): string[] {
  return messages.map(({ info, parts }) => {
    const said = parts.map((part) => {
      if (part.type === 'text') return part.text;
      if (part.type === 'reasoning') return `(${part.text})`;
      return part.type === 'tool' ? `[${part.tool} ${part.state.status}]` : `[${part.type}]`;
    });
    // A failed answer ends with a mark and the error's name, after whatever parts it still has. A
    // plain prompt `Go` gives `user: Go`.
    const failure = info.role === 'assistant' && info.error ? [`!${info.error.name}`] : [];
    return [`${info.role}:`, ...said, ...failure].join(' ');
  });
}

/** What each tool call answered, or why it failed. */
export function toolResults(messages: readonly EngineMessage[]): string[] {
  // Results come in the order of the messages and their parts. A call that has not ended gives its
  // bare status.
  return messages
    .flatMap(({ parts }) => parts)
    .filter((part) => part.type === 'tool')
    .map(({ state }) =>
      state.status === 'completed' ? state.output : state.status === 'error' ? state.error : state.status,
    );
}

/** A process that has ended and only waits to be collected does not count. */
export function isRunning(pid: number): boolean {
  // The state begins with Z for a process that has ended but was not collected. For an unknown id
  // the output is empty, and as the pattern needs one character, that counts as not running too.
  return /^[^Z]/.test(
    spawnSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' }).stdout.trim(),
  );
}
