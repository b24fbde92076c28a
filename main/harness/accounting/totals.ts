// What one message adds to a chat's context use and cost, and how the totals take it in.
import {
  AccountingEntrySchema,
  contextUsagePercent,
  type AccountingEntry,
  type HarnessContextUsage,
} from '../../contracts/harness/usage.ts';
import type { HarnessTokenUsage } from '../../contracts/harness/messages.ts';
import type { ModelUsageFact, TransportMessage, UsageCost } from '../engine-transport.ts';

/**
 * Stands for messages that used no model, so that they pass through the same sums.
 */
const NO_TOKENS: HarnessTokenUsage = { input: 0, output: 0, reasoning: 0, cacheRead: 0, cacheWrite: 0 };

/**
 * Also serves as the prior contribution of a message not seen before: its zeros subtract nothing.
 * Null means not known or not applicable, which the totals keep apart from zero.
 */
export function emptyEntry(sessionId: string): AccountingEntry {
  return {
    usage: {
      schemaVersion: 1,
      sessionId: sessionId as HarnessContextUsage['sessionId'],
      modelProviderId: null,
      modelId: null,
      contextOccupancyTokens: null,
      contextLimitTokens: null,
      contextUsagePercent: null,
      uncachedInputTokens: 0,
      cacheReadTokens: 0,
      outputTokens: 0,
      cacheWriteTokens: 0,
      sessionCostUsd: null,
      messageCount: 0,
      lastActivityAt: null,
    },
    unknownCosts: 0,
    activeMessages: 0,
    knownCostUsd: 0,
    latestId: null,
    latestCreatedAtMs: null,
  };
}

export function contribution(message: TransportMessage, models: readonly ModelUsageFact[]): AccountingEntry {
  const empty = emptyEntry(message.sessionId);
  // A message still being written has no completion time and counts from its creation.
  const lastActivityAt = new Date(message.completedAtMs ?? message.createdAtMs).toISOString();
  const counted = { ...empty.usage, messageCount: 1, lastActivityAt };
  const tokens = (message.role === 'assistant' && message.tokens) || NO_TOKENS;
  // With 100 input, 50 read from cache, 10 written to it, 30 output and 10 reasoning, the
  // occupancy is 200.
  const occupancy = inputContext(tokens) + tokens.output + tokens.reasoning;
  // Such a message raises the message count and activity time only. Its null latestId keeps it
  // from replacing the latest model and occupancy.
  if (occupancy === 0) return AccountingEntrySchema.parse({ ...empty, usage: counted });
  const { providerId, modelId } = message;
  const facts = models.filter((fact) => fact.providerId === providerId && fact.modelId === modelId);
  // Two matching facts are as good as none: the limit stays null and the cost unknown, instead of
  // one being picked at random.
  const model = facts.length === 1 ? facts[0] : undefined;
  const limit = model?.contextLimitTokens ?? null;
  const cost = messageCost(tokens, model?.costs ?? []);
  return AccountingEntrySchema.parse({
    usage: {
      ...counted,
      modelProviderId: providerId,
      modelId,
      contextOccupancyTokens: occupancy,
      contextLimitTokens: limit,
      contextUsagePercent: contextUsagePercent(occupancy, limit),
      uncachedInputTokens: tokens.input,
      cacheReadTokens: tokens.cacheRead,
      outputTokens: tokens.output + tokens.reasoning,
      cacheWriteTokens: tokens.cacheWrite,
      sessionCostUsd: cost,
    },
    unknownCosts: cost === null ? 1 : 0,
    activeMessages: 1,
    knownCostUsd: cost ?? 0,
    latestId: message.id,
    latestCreatedAtMs: message.createdAtMs,
  });
}

/** The totals with a message's `prior` contribution replaced by its `next` one. */
export function replaceContribution(
  total: AccountingEntry,
  prior: AccountingEntry,
  next: AccountingEntry,
): AccountingEntry {
  // The totals alone cannot tell which message would be the latest then.
  if (total.latestId !== null && total.latestId === prior.latestId && next.latestId === null) {
    // Happens when the latest message is replaced by one without tokens. The error undoes the
    // accounting transaction, and the queue then clears the chat's totals for a fresh build.
    throw new Error('Accounting latest usage was removed');
  }
  // A message that grows from 120 to 150 output tokens turns a total of 500 into 530, so seeing it
  // again does not count it twice.
  const sum = (read: (entry: AccountingEntry) => number) => read(total) - read(prior) + read(next);
  // Model, occupancy and limit describe a single message and come from the newest one; they are
  // never summed.
  const latest = isNewer(next, total) ? next : total;
  // One message of unknown cost makes the session cost null, even beside a known 0.40. The known
  // sum is kept and shows again once the count is back at zero.
  const unknownCosts = sum((entry) => entry.unknownCosts);
  const activeMessages = sum((entry) => entry.activeMessages);
  // Subtracting fractions can end just below zero, as 0.3 - 0.1 - 0.2 does.
  const knownCostUsd = Math.max(
    0,
    sum((entry) => entry.knownCostUsd),
  );
  // ISO times of this form sort as text in time order, and the empty string sorts before them all,
  // so a null loses. An older message cannot move the time back.
  const [before, after] = [total.usage.lastActivityAt, next.usage.lastActivityAt];
  return {
    ...latest,
    unknownCosts,
    activeMessages,
    knownCostUsd,
    usage: {
      ...latest.usage,
      messageCount: sum(({ usage }) => usage.messageCount),
      uncachedInputTokens: sum(({ usage }) => usage.uncachedInputTokens),
      cacheReadTokens: sum(({ usage }) => usage.cacheReadTokens),
      outputTokens: sum(({ usage }) => usage.outputTokens),
      cacheWriteTokens: sum(({ usage }) => usage.cacheWriteTokens),
      sessionCostUsd: unknownCosts > 0 || activeMessages === 0 ? null : knownCostUsd,
      lastActivityAt: (before ?? '') > (after ?? '') ? before : after,
    },
  };
}

/**
 * At equal creation times the greater id wins. Equal ids count as newer too, so an update of the
 * latest message replaces its own earlier figures.
 */
function isNewer(next: AccountingEntry, total: AccountingEntry): boolean {
  if (next.latestId === null || total.latestId === null) return next.latestId !== null;
  const lead = (next.latestCreatedAtMs ?? 0) - (total.latestCreatedAtMs ?? 0);
  return lead > 0 || (lead === 0 && next.latestId >= total.latestId);
}

/**
 * Cached tokens are counted apart from `input`, yet they fill the context just the same.
 */
function inputContext({ input, cacheRead, cacheWrite }: HarnessTokenUsage): number {
  return input + cacheRead + cacheWrite;
}

/** Null for a model without prices: it counts as unknown, not as free. */
function messageCost(tokens: HarnessTokenUsage, costs: readonly UsageCost[]): number | null {
  // A price without a threshold gets -1, below any possible context, so it applies even to an
  // empty one.
  const threshold = (cost: UsageCost) => cost.contextThresholdTokens ?? -1;
  // Exactly one base price is required. It passes the filter below for every context, so a price
  // is found there.
  if (costs.filter((cost) => threshold(cost) < 0).length !== 1) return null;
  // The highest threshold strictly below the context wins. With a tier at 200,000, a context of
  // exactly 200,000 still pays the base price and 200,001 pays the tier's.
  const [price] = costs
    .filter((cost) => threshold(cost) < inputContext(tokens))
    .toSorted((left, right) => threshold(right) - threshold(left));
  const { inputPerMillion, outputPerMillion, cacheReadPerMillion, cacheWritePerMillion } = price!;
  // A single positive rate is enough for the price to count as known.
  if (Math.max(inputPerMillion, outputPerMillion, cacheReadPerMillion, cacheWritePerMillion) <= 0)
    return null;
  // With 10,000 input tokens at 3 and 2,000 output tokens at 15, this is 30,000 + 30,000, which
  // the division turns into 0.06 dollars.
  const total =
    tokens.input * inputPerMillion +
    tokens.cacheRead * cacheReadPerMillion +
    (tokens.output + tokens.reasoning) * outputPerMillion +
    tokens.cacheWrite * cacheWritePerMillion;
  return total / 1_000_000;
}
