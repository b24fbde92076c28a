/*
 * Turns the usage a provider reports into separate token counts, prices them, and tells when a
 * conversation nears the limit of its model. The pricing and the limit check both rely on counts
 * that do not overlap, since they add them up.
 */
import type { LanguageModelV4Usage } from '@ai-sdk/provider';
import type { EngineModel, EngineTokens } from '../../main/contracts/engine/parts.ts';

const MAX_OUTPUT_TOKENS = 32_000;

/** The five counts do not overlap. */
export function countTokens({ inputTokens, outputTokens }: LanguageModelV4Usage): EngineTokens {
  const cache = { read: inputTokens.cacheRead ?? 0, write: inputTokens.cacheWrite ?? 0 };
  const reasoning = outputTokens.reasoning ?? 0;
  // A total of 1,000 with 700 read and 100 written leaves 200. The floor of 0 covers a provider
  // that reports a total below its parts.
  return {
    input: Math.max(0, (inputTokens.total ?? 0) - cache.read - cache.write),
    output: Math.max(0, (outputTokens.total ?? 0) - reasoning),
    reasoning,
    cache,
  };
}

/** In US dollars. */
export function costOf({ cost }: EngineModel, { input, output, reasoning, cache }: EngineTokens): number {
  const context = input + cache.read + cache.write;
  const tiers = (cost.tiers ?? []).toSorted((left, right) => left.contextSize - right.contextSize);
  // The highest tier that the context exceeds prices all the tokens, not just those above it. With
  // a tier at 200,000, a context of exactly 200,000 still pays the base price.
  const price = tiers.findLast(({ contextSize }) => contextSize < context) ?? cost;
  const cached = cache.read * price.cache.read + cache.write * price.cache.write;
  return (input * price.input + (output + reasoning) * price.output + cached) / 1_000_000;
}

export function outputAllowance({ limit }: EngineModel): number {
  return Math.min(limit.output || MAX_OUTPUT_TOKENS, MAX_OUTPUT_TOKENS);
}

/** The tokens of history that still leave room for an answer. */
export function usableContext(model: EngineModel): number {
  const { context, input } = model.limit;
  if (context <= 0) return Infinity;
  // A context of 200,000 with an output limit of 64,000 leaves 168,000. Half is the most an answer
  // may reserve, so a context of 8,000 keeps at least 4,000.
  return input ?? context - Math.min(outputAllowance(model), Math.floor(context / 2));
}

export function isNearlyFull(model: EngineModel, { input, output, cache }: EngineTokens): boolean {
  return input + output + cache.read + cache.write >= usableContext(model);
}
