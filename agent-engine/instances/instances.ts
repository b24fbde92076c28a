/*
 * Keeps the plugins, model providers and MCP servers of each folder, and builds them on first use.
 * An entry begins with its MCP servers alone; loading adds the plugins and then the providers,
 * which need the plugins. Callers that arrive during a load share its promise.
 */
import { EngineRefusal } from '../../main/contracts/engine/calls.ts';
import type { EngineEvent } from '../../main/contracts/engine/events.ts';
import type { Configuration } from '../configuration.ts';
import { logFailure } from '../log.ts';
import type { ModelCatalogue } from '../models/catalogue.ts';
import { Providers } from '../models/providers.ts';
import { McpServers } from './mcp.ts';
import { createPluginClient, type EngineCall } from './plugin-client.ts';
import { Plugins } from './plugins.ts';

/** What the chats of one folder share. */
export interface Instance {
  readonly plugins: Plugins;
  readonly providers: Providers;
  readonly mcp: McpServers;
}

interface Entry {
  readonly mcp: McpServers;
  loading?: Promise<Instance> | undefined;
  plugins?: Plugins;
}

/** One instance for each folder, made by the first call that needs it. */
export class Instances {
  readonly #configuration: Configuration;
  readonly #catalogue: ModelCatalogue;
  readonly #call: EngineCall;
  readonly #entries = new Map<string, Entry>();

  constructor(configuration: Configuration, catalogue: ModelCatalogue, call: EngineCall) {
    this.#configuration = configuration;
    this.#catalogue = catalogue;
    this.#call = call;
  }

  /** Does not wait for the plugins, which may ask for it while they load. */
  mcp(directory: string): McpServers {
    return this.#entry(directory).mcp;
  }

  load(directory: string): Promise<Instance> {
    const entry = this.#entry(directory);
    // A failed load clears the promise before it rejects, so the next call tries again instead of
    // getting the old failure.
    entry.loading ??= this.#load(directory, entry).catch((error: unknown) => {
      logFailure('plugin load', error);
      entry.loading = undefined;
      throw new EngineRefusal('UnknownError', 'A plugin could not be loaded.');
    });
    return entry.loading;
  }

  notify(directory: string, event: EngineEvent): void {
    // Creates nothing: an event for a folder whose plugins are not loaded yet is dropped.
    this.#entries.get(directory)?.plugins?.notify(event);
  }

  async dispose(directory: string): Promise<void> {
    const entry = this.#entries.get(directory);
    // Removed before the first await, so that a call arriving meanwhile gets a fresh entry and not
    // one being closed.
    this.#entries.delete(directory);
    // A load under way may still set `plugins`, so they are read after it settles. Its failure has
    // been logged by `load`.
    await entry?.loading?.catch(() => undefined);
    await Promise.all([entry?.plugins?.dispose(), entry?.mcp.close()]);
  }

  async disposeAll(): Promise<void> {
    await Promise.all([...this.#entries.keys()].map((directory) => this.dispose(directory)));
  }

  #entry(directory: string): Entry {
    const entry = this.#entries.get(directory) ?? { mcp: new McpServers(this.#configuration.mcp, directory) };
    this.#entries.set(directory, entry);
    return entry;
  }

  async #load(directory: string, entry: Entry): Promise<Instance> {
    const client = createPluginClient(this.#call, directory);
    // Plugins that loaded are kept when the providers fail, so a second try does not start them
    // twice.
    entry.plugins ??= await Plugins.load(this.#configuration.plugin, {
      client,
      directory,
      worktree: directory,
    });
    const providers = await Providers.resolve(this.#configuration, this.#catalogue, entry.plugins);
    return { plugins: entry.plugins, providers, mcp: entry.mcp };
  }
}
