import { existsSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { z } from 'zod';
import { commandSandbox, type CommandSandbox } from '../command-sandbox.ts';
import { isWithin } from '../contained-path.ts';

const PlaceSchema = z.string();
const PlacesSchema = z.array(PlaceSchema);

/** Where the plugin that judges tool calls lets commands go. */
const PluginOptionsSchema = z.object({
  toolPolicy: z.object({
    scratchRoots: PlacesSchema,
    commandPlaces: z.object({
      kind: z.literal('bubblewrap'),
      program: PlaceSchema.optional(),
      privateFolder: PlaceSchema,
      trash: PlaceSchema,
      startupRecord: PlaceSchema,
      application: PlacesSchema,
      hidden: PlacesSchema,
    }),
  }),
});
type ToolPolicy = z.infer<typeof PluginOptionsSchema>['toolPolicy'];

/**
 * A program that a command has left running can exchange a folder for a link while Git reads it. The snapshot would then
 * hold what no command may see, and going back would write that into the work tree.
 */
export class GitSandbox {
  readonly #pluginOptions: () => unknown;
  #latest: unknown;
  #policy: ToolPolicy | undefined;
  #sandbox: CommandSandbox | undefined;

  /** Between two engines the options may be undefined; the last ones then still hold. */
  constructor(pluginOptions: () => unknown) {
    this.#pluginOptions = pluginOptions;
  }

  /** Returns the words to put before Git: none while no command's program can be running. */
  async launcher(workTree: string, repository: string): Promise<readonly string[]> {
    this.#update();
    if (!this.#policy || !this.#sandbox) return [];
    const { scratchRoots, commandPlaces } = this.#policy;
    // It is there until the last of these programs has ended.
    if (!existsSync(commandPlaces.startupRecord)) return [];
    const places = [...commandPlaces.application, ...commandPlaces.hidden];
    const real = await Promise.all(places.map((place) => realpath(place).catch(() => place)));
    const open = scratchRoots.filter((root) => !commandPlaces.hidden.includes(root));
    // Elsewhere a command can exchange the work tree itself for a link, whose target must not open with it.
    const isClosed = places.some((place) => isWithin(place, workTree));
    if (isClosed && !open.some((root) => isWithin(root, workTree))) open.push(workTree);
    return this.#sandbox.ownLauncher({
      // What the work tree itself holds would count as deleted.
      hidden: places.filter((_, index) => !isWithin(workTree, real[index]!)),
      writable: [...open, repository],
    });
  }

  #update(): void {
    const options = this.#pluginOptions();
    if (options === undefined || options === this.#latest) return;
    this.#latest = options;
    this.#policy = PluginOptionsSchema.safeParse(options).data?.toolPolicy;
    this.#sandbox = this.#policy && commandSandbox({ ...this.#policy.commandPlaces, sockets: [] });
  }
}
