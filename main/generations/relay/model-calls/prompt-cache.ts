/*
 * Compares a prompt with an earlier one of the same conversation and judges from token counts
 * whether the provider's cache was used as well as it could be. `begin` takes a snapshot, sets it
 * against the stored baseline and returns headers for the gateway; the caller must then end that
 * tracking with `finish` or `abandon`. Only `finish` replaces the baseline, so failed requests do
 * not disturb later comparisons. The baselines live in memory, by lineage and within it by model.
 */
import {
  PROMPT_CACHE_GATEWAY_HEADERS,
  PROMPT_CACHE_PLUGIN_EVENTS,
} from '../../../contracts/agents/model-call-headers.ts';
import { RecentMap } from '../../../contracts/values/recent-map.ts';
import type { Clock } from '../../../support/clock.ts';
import { firstChange, promptSnapshot, type PromptSnapshot, type SegmentKind } from './prompt-snapshot.ts';
import type { PromptCacheUsage } from './reply-usage.ts';
import type { ModelRequestBody } from './request-body.ts';

const MAX_LINEAGES = 512;
const MAX_MODELS_PER_LINEAGE = 4;
/** Providers keep an unused prompt for about this long. */
const PROMPT_CACHE_IDLE_SECONDS = 300;
const SHORTFALL_RATIO = 0.8;
/**
 * Exactly 32 lower-case hex digits. Anything else, the default empty id included, turns tracking
 * off for that request.
 */
const LINEAGE = /^[0-9a-f]{32}$/;

/**
 * The order here is the order in which reasons are reported, whatever order they were found in.
 */
const PROMPT_CACHE_REASONS = [
  'first_request',
  'previous_unfinished',
  'model_changed',
  'system_changed',
  'tools_changed',
  'history_changed',
  'options_changed',
  'idle',
  'previous_without_usage',
  ...PROMPT_CACHE_PLUGIN_EVENTS,
] as const;
type Reason = (typeof PROMPT_CACHE_REASONS)[number];

/** Good reasons for a prompt to change. */
const EXPLAINED: readonly Reason[] = ['model_changed', 'options_changed', ...PROMPT_CACHE_PLUGIN_EVENTS];

/**
 * Typed over every segment kind, so a new kind does not compile until it has a reason.
 */
const CHANGE_REASONS: Readonly<Record<SegmentKind, Reason>> = {
  system: 'system_changed',
  tool: 'tools_changed',
  message: 'history_changed',
};

interface CompletedPrompt extends PromptSnapshot {
  /**
   * Null when the reply carried no usage; the next prompt then has no expected token count.
   */
  readonly promptTokens: number | null;
  readonly finishedAt: number;
  readonly gatewayRequestId: string | null;
}

/** One conversation line of one agent in one chat. */
interface Lineage {
  /**
   * The prompt that finished last, whatever its model, while `byModel` keeps the last one for a
   * model.
   */
  latest: CompletedPrompt | undefined;
  readonly byModel: RecentMap<CompletedPrompt>;
  /**
   * Requests begun but not yet ended. One that is never ended keeps this above zero, and later
   * requests of the lineage then carry `previous_unfinished`.
   */
  active: number;
}

interface Expectation {
  readonly parentRequestId: string | null;
  readonly expectedTokens: number | null;
  /**
   * Either `none`, `model`, or a kind and index such as `tool:1`; null without a baseline.
   */
  readonly breakAt: string | null;
  readonly idleSeconds: number | null;
  readonly reasons: readonly Reason[];
}

export interface PromptCacheTracking {
  /** What the gateway is told to expect. */
  readonly headers: Readonly<Record<string, string>>;
  /** Makes this prompt the baseline of the next one. */
  finish(
    usage: PromptCacheUsage | undefined,
    gatewayRequestId: string | null,
  ): (Expectation & PromptCacheUsage & { readonly verdict: string }) | undefined;
  /** Leaves the baseline as it was. Does nothing after `finish`. */
  abandon(): void;
}

/** Tells whether a prompt missed the provider's cache because it expired, changed for a reason, or changed needlessly. */
export class PromptCacheTracker {
  readonly #lineages = new RecentMap<Lineage>(MAX_LINEAGES);
  readonly #now: Clock;

  constructor(now: Clock) {
    this.#now = now;
  }

  /** `lineageId` and `events` are the plugin's headers. */
  begin(body: ModelRequestBody, lineageId = '', events = ''): PromptCacheTracking | undefined {
    const prompt = LINEAGE.test(lineageId) ? promptSnapshot(body) : undefined;
    if (!prompt) return undefined;
    const lineage = this.#lineages.get(lineageId) ?? {
      latest: undefined,
      byModel: new RecentMap<CompletedPrompt>(MAX_MODELS_PER_LINEAGE),
      active: 0,
    };
    this.#lineages.touch(lineageId, lineage);
    // Has to run before the count goes up, or the request would take itself for an unfinished
    // earlier one.
    const expectation = expect(lineage, prompt, events.split(','), this.#now());
    lineage.active += 1;
    let running = true;
    // The flag lets the count go down once only, however often `abandon` and `finish` are called.
    const abandon = () => {
      if (running) lineage.active -= 1;
      running = false;
    };
    return {
      headers: gatewayHeaders(lineageId, expectation),
      abandon,
      finish: (usage, gatewayRequestId) => {
        if (!running) return undefined;
        abandon();
        const promptTokens = usage?.promptTokens ?? null;
        // The baseline moves on even when usage is missing. The caller then gets no verdict, and
        // the next prompt reports `previous_without_usage`.
        lineage.latest = { ...prompt, promptTokens, finishedAt: this.#now(), gatewayRequestId };
        lineage.byModel.touch(prompt.model, lineage.latest);
        return usage && { ...expectation, ...usage, verdict: verdict(expectation, usage) };
      },
    };
  }
}

function expect(
  lineage: Lineage,
  prompt: PromptSnapshot,
  events: readonly string[],
  now: number,
): Expectation {
  const { latest, byModel, active } = lineage;
  const found = new Set<Reason>(PROMPT_CACHE_PLUGIN_EVENTS.filter((event) => events.includes(event)));
  // A function, because `found` still grows below.
  const reasons = () => PROMPT_CACHE_REASONS.filter((reason) => found.has(reason));
  if (active > 0) found.add('previous_unfinished');
  if (!latest) {
    found.add('first_request');
    return {
      parentRequestId: null,
      expectedTokens: null,
      breakAt: null,
      idleSeconds: null,
      reasons: reasons(),
    };
  }
  if (latest.model !== prompt.model) found.add('model_changed');
  // After models a, b and a again, the third prompt is compared with the first, though
  // `model_changed` is still reported because the latest was b. A model not seen before falls back
  // to the latest prompt.
  const previous = byModel.get(prompt.model) ?? latest;
  const { breakAt, share, reason } = compare(previous, prompt);
  // Counted from the end of the prompt compared with, which may be older than the latest. A clock
  // that was set back gives 0, not a negative number.
  const idleSeconds = Math.max(0, Math.floor((now - previous.finishedAt) / 1000));
  if (reason) found.add(reason);
  if (previous.options !== prompt.options) found.add('options_changed');
  if (idleSeconds >= PROMPT_CACHE_IDLE_SECONDS) found.add('idle');
  if (previous.promptTokens === null) found.add('previous_without_usage');
  // Expected tokens scale with the unchanged share: 1000 earlier tokens with 60 % of the length
  // before the change give 600.
  return {
    parentRequestId: previous.gatewayRequestId,
    expectedTokens: previous.promptTokens === null ? null : Math.floor(previous.promptTokens * share),
    breakAt,
    idleSeconds,
    reasons: reasons(),
  };
}

/** Where the prompt first changed, and the share of the previous one that lies before. */
function compare(
  previous: PromptSnapshot,
  prompt: PromptSnapshot,
): { breakAt: string; share: number; reason?: Reason } {
  // A share of 0 makes the expected count 0, which no cached count can fall short of, so a model
  // switch is judged as a break and not as a miss. No reason is given because the caller has added
  // it.
  if (previous.model !== prompt.model) return { breakAt: 'model', share: 0 };
  const change = firstChange(previous, prompt);
  if (!change) return { breakAt: 'none', share: 1 };
  // A change implies at least one segment in `previous`, so the division below is not by zero.
  const { kind, index } = change.changed;
  return {
    breakAt: `${kind}:${index}`,
    share: change.matchedLength / previous.length,
    reason: CHANGE_REASONS[kind],
  };
}

function gatewayHeaders(lineage: string, expectation: Expectation): Record<string, string> {
  // An empty reason list becomes null, and null fields send no header. A zero is still sent.
  const values = { ...expectation, lineage, reasons: expectation.reasons.join(',') || null };
  return Object.fromEntries(
    Object.entries(PROMPT_CACHE_GATEWAY_HEADERS).flatMap(([field, header]) => {
      const value = values[field as keyof typeof PROMPT_CACHE_GATEWAY_HEADERS];
      return value === null ? [] : [[header, String(value)]];
    }),
  );
}

function verdict({ expectedTokens, breakAt, reasons }: Expectation, usage: PromptCacheUsage): string {
  if (expectedTokens === null) return 'no_baseline';
  // No more than the current prompt can be cached, so the smaller count sets the bar. With 1000
  // tokens expected but a prompt of only 500, 400 cached tokens are enough.
  if (usage.cachedTokens < Math.floor(Math.min(expectedTokens, usage.promptTokens) * SHORTFALL_RATIO)) {
    return reasons.includes('idle') || reasons.includes('previous_unfinished') ? 'expired' : 'provider_miss';
  }
  if (breakAt === 'none') return 'hit';
  // One good reason is enough, even beside an unexplained one: a changed system message together
  // with a known plugin event is an expected break.
  return reasons.some((reason) => EXPLAINED.includes(reason)) ? 'expected_break' : 'harness_break';
}
