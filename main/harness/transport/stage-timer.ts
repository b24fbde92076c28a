import type { Clock } from '../../support/clock.ts';

const PROMPT_TIMING_STAGE = {
  'session-location': 'locationMs',
  'model-readiness': 'modelMs',
  'model-variant': 'modelMs',
  'mcp-readiness': 'mcpMs',
  'prompt-prepare': 'prepareMs',
  'prompt-admission': 'admissionMs',
} as const;

export type PromptStage = keyof typeof PROMPT_TIMING_STAGE;
type Durations = { [Field in (typeof PROMPT_TIMING_STAGE)[PromptStage]]?: number };

export type PromptTiming = Readonly<Durations> & {
  readonly totalMs: number;
  readonly outcome: 'admitted' | 'failed';
  readonly failedStage?: PromptStage;
};

export class PromptStageTimer {
  readonly #now: Clock;
  readonly #startedAt: number;
  readonly #durations: Durations = {};
  #stage: PromptStage = 'session-location';
  #enteredAt: number;

  constructor(monotonic: Clock) {
    this.#now = monotonic;
    this.#startedAt = monotonic();
    this.#enteredAt = this.#startedAt;
  }

  get stage(): PromptStage {
    return this.#stage;
  }

  enter(stage: PromptStage): void {
    const now = this.#now();
    const field = PROMPT_TIMING_STAGE[this.#stage];
    this.#durations[field] = (this.#durations[field] ?? 0) + now - this.#enteredAt;
    this.#stage = stage;
    this.#enteredAt = now;
  }

  timing(outcome: PromptTiming['outcome']): PromptTiming {
    this.enter(this.#stage);
    const totalMs = this.#enteredAt - this.#startedAt;
    return {
      ...this.#durations,
      totalMs,
      outcome,
      ...(outcome === 'failed' && { failedStage: this.#stage }),
    };
  }
}
