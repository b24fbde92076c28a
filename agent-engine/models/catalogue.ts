// The public model catalogue: what the configuration does not say about a model, such as prices and variants.
import { readFile } from 'node:fs/promises';
import { z } from 'zod';
import type { EngineModel } from '../../main/contracts/engine/parts.ts';
import { logFailure } from '../log.ts';

/**
 * The order matters: toModel filters this list, so a model's variants come out from weakest to
 * strongest whatever order the catalogue uses. An effort that is not named here never becomes a
 * variant.
 */
export const REASONING_EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const;
/**
 * Offered for a model whose reasoning is set by a token budget, since such an option need not name
 * any efforts.
 */
const BUDGET_EFFORTS = ['low', 'medium', 'high'];
/**
 * The `context_over_200k` price carries no size of its own, so toCost gives it this one.
 */
const LONG_CONTEXT_TOKENS = 200_000;

/**
 * A missing cache price counts as 0, so cached tokens of such a model add nothing to the cost.
 */
const prices = z.object({
  input: z.number(),
  output: z.number(),
  cache_read: z.number().default(0),
  cache_write: z.number().default(0),
});

/**
 * Defaults fill what an entry may omit, but a missing `name` or `limit` fails the parse. The whole
 * file is parsed at once, so one such entry leaves the catalogue empty.
 */
const ListedModelSchema = z.object({
  name: z.string(),
  tool_call: z.boolean().default(false),
  reasoning_options: z
    .array(z.object({ type: z.string(), values: z.array(z.string().nullable()).default([]) }))
    .default([]),
  cost: prices
    .extend({
      context_over_200k: prices.optional(),
      tiers: z.array(prices.extend({ tier: z.object({ size: z.number() }) })).optional(),
    })
    .optional(),
  limit: z.object({ context: z.number(), input: z.number().optional(), output: z.number() }),
  modalities: z.object({ input: z.array(z.string()), output: z.array(z.string()) }).optional(),
  status: z.string().default('active'),
});
type ListedModel = z.infer<typeof ListedModelSchema>;

const CatalogueSchema = z.record(z.string(), z.object({ models: z.record(z.string(), ListedModelSchema) }));

/** Provider id to model id to model. */
export type ModelCatalogue = ReadonlyMap<string, Readonly<Record<string, EngineModel>>>;

/** Chats work without it, so a file that cannot be read counts as empty. */
export async function readModelCatalogue(file: string | undefined): Promise<ModelCatalogue> {
  // No file configured is a normal case, so nothing is logged, unlike a file that fails to read or
  // parse.
  if (!file) return new Map();
  try {
    const providers = Object.entries(CatalogueSchema.parse(JSON.parse(await readFile(file, 'utf8'))));
    return new Map(
      providers.map(([providerID, { models }]) => [
        providerID,
        Object.fromEntries(Object.entries(models).map(([id, model]) => [id, toModel(providerID, id, model)])),
      ]),
    );
  } catch (error) {
    logFailure('model catalogue', error);
    return new Map();
  }
}

/**
 * Also the base that toModel fills in. The zeros mean "unknown", not "none": usableContext takes a
 * context of 0 as unlimited, and outputAllowance takes an output of 0 as its own cap.
 */
export function unlistedModel(providerID: string, id: string): EngineModel {
  return {
    id,
    providerID,
    name: id,
    status: 'active',
    api: { id, url: '', npm: '' },
    headers: {},
    options: {},
    variants: {},
    cost: { input: 0, output: 0, cache: { read: 0, write: 0 } },
    limit: { context: 0, output: 0 },
    modalities: { input: ['text'], output: ['text'] },
    toolCall: true,
  };
}

function toModel(providerID: string, id: string, listed: ListedModel): EngineModel {
  const blank = unlistedModel(providerID, id);
  const offered = listed.reasoning_options.flatMap(({ type, values }) =>
    type === 'budget_tokens' ? BUDGET_EFFORTS : values,
  );
  // Filtering the known efforts, not the offered ones, drops nulls, unknown names and duplicates
  // in one go: offered ['high', null, 'low', 'high'] gives low, high.
  const efforts = REASONING_EFFORTS.filter((effort) => offered.includes(effort));
  return {
    ...blank,
    name: listed.name,
    status: listed.status,
    variants: Object.fromEntries(efforts.map((effort) => [effort, { effort }])),
    cost: listed.cost ? toCost(listed.cost) : blank.cost,
    limit: listed.limit,
    modalities: listed.modalities ?? blank.modalities,
    toolCall: listed.tool_call,
  };
}

function toCost(cost: NonNullable<ListedModel['cost']>): EngineModel['cost'] {
  const of = ({ input, output, cache_read, cache_write }: z.infer<typeof prices>) => ({
    input,
    output,
    cache: { read: cache_read, write: cache_write },
  });
  // Shaped like a one-entry `tiers` list so that both forms share the mapping below. Explicit
  // `tiers` win over it, and with neither the result has `tiers` undefined.
  const long = cost.context_over_200k && [{ ...cost.context_over_200k, tier: { size: LONG_CONTEXT_TOKENS } }];
  return {
    ...of(cost),
    tiers: (cost.tiers ?? long)?.map((tier) => ({ ...of(tier), contextSize: tier.tier.size })),
  };
}
