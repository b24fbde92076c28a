import type { PlanCompactInput, PlanTitleInput, PlanTurnInput, PlanTurnRunner } from '../runner.ts';
import { ClaudePlanRunner } from './runner.ts';

/** Loads the vendor's library on first use, and again after a failed load. */
export class LazyClaudeRunner implements PlanTurnRunner {
  readonly cli = 'claude-code';
  readonly #library: string;
  #loading: Promise<PlanTurnRunner> | undefined;

  /** `library` is the path of the module that exports the query operation. */
  constructor(library: string) {
    this.#library = library;
  }

  async run(input: PlanTurnInput) {
    return (await this.#load()).run(input);
  }

  async title(input: PlanTitleInput) {
    return (await this.#load()).title(input);
  }

  async compact(input: PlanCompactInput) {
    return (await this.#load()).compact(input);
  }

  async steer(sessionId: string, text: string, messageId: string) {
    const runner = await this.#loading?.catch(() => undefined);
    return runner?.steer(sessionId, text, messageId) ?? false;
  }

  #load(): Promise<PlanTurnRunner> {
    this.#loading ??= ClaudePlanRunner.load(this.#library).catch((error: unknown) => {
      this.#loading = undefined;
      throw error;
    });
    return this.#loading;
  }
}
