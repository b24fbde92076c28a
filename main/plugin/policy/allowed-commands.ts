import { RecentMap } from '../../contracts/values/recent-map.ts';
import type { CommandReach, CommandSandbox } from '../../support/command-sandbox.ts';

const MAX_WAITING = 1024;

interface Call {
  readonly sessionId: string;
  readonly callId: string;
}

/** What each allowed command may reach, between its judgement and its start. */
export class AllowedCommands {
  readonly #sandbox: CommandSandbox | undefined;
  readonly #reaches = new RecentMap<CommandReach>(MAX_WAITING);

  constructor(sandbox: CommandSandbox | undefined) {
    this.#sandbox = sandbox;
  }

  allow(call: Call, reach: CommandReach): void {
    this.#reaches.touch(keyOf(call), reach);
  }

  async launcher(call: Call, savedOutputs: readonly string[]): Promise<readonly string[]> {
    if (!this.#sandbox) return [];
    const reach = this.#reaches.get(keyOf(call));
    if (!reach) throw new Error('This command was not judged. Nothing ran.');
    this.#reaches.delete(keyOf(call));
    return this.#sandbox.launcher({ ...reach, readable: [...reach.readable, ...savedOutputs] });
  }

  /** Returns what the model has to know of the command beside its output. */
  async noteAfter(): Promise<string> {
    const removed = (await this.#sandbox?.ended()) ?? [];
    if (removed.length === 0) return '';
    return (
      '\n(Moved to the Trash, or renamed where there is none, since it would run by itself at the next start of a ' +
      `shell or session: ${removed.join(', ')}. Use the write tool for such a file, which asks the user.)`
    );
  }
}

/** Models number their calls, so two chats may use the same call id at once. */
function keyOf({ sessionId, callId }: Call): string {
  return JSON.stringify([sessionId, callId]);
}
