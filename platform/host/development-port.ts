import { isPlainRecord, type PlainRecord } from '../../main/contracts/values/records.ts';

type Command = (values: PlainRecord) => unknown;

/**
 * Raises what this machine cannot: sleep and waking, links, answers to dialogs, permission states. Each port adds the
 * commands for its own part. Tests and tools reach it through the instance's socket (`askInstance`).
 */
export class DevelopmentPort {
  readonly #commands = new Map<string, Command>();
  readonly #open: boolean;

  /** A packaged application has this port only in a smoke run. */
  constructor(open: boolean) {
    this.#open = open;
  }

  add(name: string, command: Command): void {
    this.#commands.set(name, command);
  }

  run(request: unknown): unknown {
    if (!this.#open) throw new Error('This build takes no commands.');
    const command =
      isPlainRecord(request) && typeof request['command'] === 'string'
        ? this.#commands.get(request['command'])
        : undefined;
    if (command === undefined) {
      throw new Error(`The commands are ${[...this.#commands.keys()].toSorted().join(', ')}.`);
    }
    return command(request as PlainRecord);
  }
}
