/*
 * Loads the configured plugins of a folder and runs their hooks. Hooks that change a value run one
 * after another in the order of the configuration, each seeing what the one before left. Events
 * and disposal go to all plugins at once, and there a failure is logged and does not reach the
 * caller.
 */
import { pathToFileURL } from 'node:url';
import type { EngineEvent } from '../../main/contracts/engine/events.ts';
import type { EngineModel, EngineProvider } from '../../main/contracts/engine/parts.ts';
import type { HookArguments, Hooks, Plugin, PluginInput } from '../../main/contracts/engine/plugin.ts';
import type { ToolDefinition } from '../../main/contracts/engine/tool.ts';
import type { Configuration } from '../configuration.ts';
import { logFailure } from '../log.ts';

interface PluginModule {
  readonly server?: Plugin;
  readonly default?: { readonly server?: Plugin };
}

/** The hook sets of one folder, in the order of the configuration. */
export class Plugins {
  readonly #sets: Hooks[] = [];

  static async load(entries: Configuration['plugin'], input: PluginInput): Promise<Plugins> {
    const plugins = new Plugins();
    try {
      for (const [entry, options] of entries) {
        // `import` takes a file URL on every platform, but not a Windows path with a drive letter,
        // so plain paths are converted.
        const module = (await import(
          entry.startsWith('file:') ? entry : pathToFileURL(entry).href
        )) as PluginModule;
        const server = module.default?.server ?? module.server;
        if (!server) throw new TypeError('The plugin exports no server.');
        plugins.#sets.push(await server(input, options));
      }
    } catch (error) {
      // Plugins that started before the failing one are disposed, since the caller gets no object
      // to do it with.
      await plugins.dispose();
      throw error;
    }
    return plugins;
  }

  /** Without a plugin that judges tool calls, the engine runs none. */
  get judgesTools(): boolean {
    return this.#sets.some((hooks) => hooks['tool.execute.before'] !== undefined);
  }

  tools(): [string, ToolDefinition][] {
    // Two plugins may offer the same tool name; both pairs are returned, the earlier plugin's
    // first.
    return this.#sets.flatMap((hooks) => Object.entries(hooks.tool ?? {}));
  }

  /** Lets each plugin change the output in turn, and returns it. */
  async run<Name extends keyof HookArguments>(
    name: Name,
    input: HookArguments[Name][0],
    output: HookArguments[Name][1],
  ): Promise<HookArguments[Name][1]> {
    for (const hooks of this.#sets) {
      const hook = hooks[name] as ((input: unknown, output: unknown) => Promise<void> | void) | undefined;
      // Hooks change `output` in place and their return value is ignored. A hook that throws ends
      // the loop, and the error reaches the caller.
      if (hook) await hook.call(hooks, input, output);
    }
    return output;
  }

  async modelsOf(provider: EngineProvider): Promise<Record<string, EngineModel>> {
    let { models } = provider;
    for (const hooks of this.#sets) {
      // The spread hands each plugin the models as the previous one returned them and leaves the
      // given provider unchanged.
      if (hooks.provider?.id === provider.id) models = await hooks.provider.models({ ...provider, models });
    }
    return models;
  }

  notify(event: EngineEvent): void {
    void this.#each('plugin event', (hooks) => hooks.event?.({ event }));
  }

  dispose(): Promise<void> {
    return this.#each('plugin dispose', (hooks) => hooks.dispose?.());
  }

  async #each(step: string, call: (hooks: Hooks) => Promise<void> | void): Promise<void> {
    // The async wrapper turns a hook's direct throw into a rejection, so one failing plugin cannot
    // keep the others from being called.
    const results = await Promise.allSettled(this.#sets.map(async (hooks) => call(hooks)));
    for (const result of results) if (result.status === 'rejected') logFailure(step, result.reason);
  }
}
