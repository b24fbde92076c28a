/*
 * Turns catalogue data into one canonical JSON text, or throws. Both entry points parse with the
 * same schema and end in `serialize`, which checks the totals, fixes the provider fields and sorts
 * the keys. The cache compares a saved file with its own normalized form, so serializing a parsed
 * result must give back exactly the same text.
 */
import { z } from 'zod';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import { OPENCODE_NATIVE_PROVIDER_PACKAGES } from '../configuration/providers.ts';

/**
 * Counted in UTF-8 bytes. The cache applies it to the download and to the saved file, and
 * `serialize` to the result, so a merge can exceed it even when both sides fit.
 */
export const MODEL_CATALOG_MAX_BYTES = 33_554_432;
const MAX_PROVIDERS = 1024;
const MAX_MODELS_OF_PROVIDER = 10_000;
const MAX_MODELS = 100_000;

const identifier = z
  .string()
  .min(1)
  .max(256)
  .refine((id) => !['__proto__', 'prototype', 'constructor'].includes(id));
const name = z.string().min(1).max(512);
/**
 * A missing flag is written out as false, so a text that omits it is not canonical.
 */
const flag = z.boolean().default(false);
const count = z.int().min(0).max(100_000_000);
const price = z.number().min(0).max(1_000_000_000);
const budget = z.int().min(-1).max(100_000_000).optional();
const modalities = z.array(z.enum(['text', 'image', 'audio', 'video', 'pdf'])).max(5);
const reasoningField = z.enum(['reasoning', 'reasoning_content', 'reasoning_text', 'reasoning_details']);
const prices = z.object({
  input: price,
  output: price,
  cache_read: price.optional(),
  cache_write: price.optional(),
});

/** zod would skip a "__proto__" key without a word. */
function keyed<Value extends z.ZodType>(key: z.ZodString, value: Value) {
  // JSON.parse makes "__proto__" an own key, which `hasOwn` finds; the `in` operator would also
  // match the inherited one on ordinary objects.
  return z
    .unknown()
    .refine((given) => isPlainRecord(given) && !Object.hasOwn(given, '__proto__'))
    .pipe(z.record(key, value));
}

/**
 * Unknown fields are dropped. Adding a field with a default, or reordering fields, changes the
 * canonical text: files saved before then fail to load, and the models kept only in them are lost
 * with the next download.
 */
const modelSchema = z.object({
  id: identifier.optional(),
  name,
  family: z.string().max(256).optional(),
  release_date: z.string().max(64).default(''),
  attachment: flag,
  reasoning: flag,
  temperature: flag,
  tool_call: flag,
  interleaved: z.union([z.boolean(), reasoningField, z.object({ field: reasoningField })]).optional(),
  reasoning_options: z
    .array(
      z.discriminatedUnion('type', [
        z.object({ type: z.literal('effort'), values: z.array(z.string().max(64).nullable()).max(32) }),
        z.object({ type: z.literal('toggle') }),
        z.object({ type: z.literal('budget_tokens'), min: budget, max: budget }),
      ]),
    )
    .max(16)
    .optional(),
  cost: prices
    .extend({
      context_over_200k: prices.optional(),
      tiers: z
        .array(prices.extend({ tier: z.object({ type: z.literal('context'), size: count }) }))
        .max(100)
        .optional(),
    })
    .optional(),
  limit: z.object({ context: count, output: count, input: count.optional() }),
  modalities: z.object({ input: modalities, output: modalities }).optional(),
  status: z.enum(['alpha', 'beta', 'deprecated']).optional(),
});

/**
 * The pattern makes provider ids stricter than model ids: word characters, dots and hyphens, at
 * most 128.
 */
const catalogSchema = keyed(
  identifier.regex(/^[\w.-]{1,128}$/),
  z.object({ name, npm: z.string().max(256).optional(), models: keyed(identifier, modelSchema) }),
);
type Catalog = z.output<typeof catalogSchema>;

/** The one text that this content has, so that its digest can serve as its revision. */
export function normalizeModelCatalog(value: unknown): string {
  return serialize(catalogSchema.parse(value));
}

/** What the service no longer lists stays known. */
export function mergeModelCatalog(previousText: string | null, value: unknown): string {
  const downloaded = catalogSchema.parse(value);
  // Serialized before merging, so that a download that is empty or too large throws on its own
  // account, even when there is an earlier copy.
  const text = serialize(downloaded);
  if (previousText === null) return text;
  const merged = new Map(Object.entries(catalogSchema.parse(JSON.parse(previousText))));
  for (const [id, provider] of Object.entries(downloaded)) {
    // The downloaded provider's name and package win, and a model on both sides is taken whole
    // from the download. Saved {first} and downloaded {second} give both; for a new provider the
    // first spread adds nothing.
    merged.set(id, { ...provider, models: { ...merged.get(id)?.models, ...provider.models } });
  }
  return serialize(Object.fromEntries(merged));
}

function serialize(catalog: Catalog): string {
  const sizes = Object.values(catalog).map(({ models }) => Object.keys(models).length);
  const total = sizes.reduce((sum, size) => sum + size, 0);
  const isBounded = sizes.length <= MAX_PROVIDERS && sizes.every((size) => size <= MAX_MODELS_OF_PROVIDER);
  // The total needs its own limit, since 1,024 providers with 10,000 models each would pass the
  // other two. Providers without a single model among them are refused.
  if (!isBounded || total === 0 || total > MAX_MODELS) throw new Error('invalid-catalog');

  const packages = Object.values(OPENCODE_NATIVE_PROVIDER_PACKAGES);
  // The file comes from outside: it may name no address, no variable and no package of its own.
  const text = sortedObject(catalog, (id, provider) => {
    // A package name is kept only if it equals a known one. A missing or unknown name, such as
    // "evil" in the test, becomes the custom package.
    const npm = packages.find((known) => known === provider.npm) ?? OPENCODE_NATIVE_PROVIDER_PACKAGES.custom;
    const head = JSON.stringify({ id, name: provider.name, env: [], api: '', npm });
    // Puts the id first and falls back to the key: "first" without an id is written as
    // {"id":"first","name":"A model",...}.
    const models = sortedObject(provider.models, (key, { id: own = key, ...model }) =>
      JSON.stringify({ id: own, ...model }),
    );
    // Cuts off the closing brace of the head to append the models as finished text, which keeps
    // their sorted order.
    return `${head.slice(0, -1)},"models":${models}}`;
  });
  if (Buffer.byteLength(text) > MODEL_CATALOG_MAX_BYTES) throw new Error('invalid-catalog');
  return text;
}

/** Written by hand, because an object would put number-like keys first. */
function sortedObject<Value>(
  record: Record<string, Value>,
  write: (key: string, value: Value) => string,
): string {
  // In code unit order "10" comes before "9", while a plain object would list 9 first.
  const entries = Object.entries(record).toSorted(([left], [right]) => compareCodeUnits(left, right));
  return `{${entries.map(([key, value]) => `${JSON.stringify(key)}:${write(key, value)}`).join(',')}}`;
}
