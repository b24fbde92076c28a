// The public list of models from which the engine learns variants and prices.
export * from './public-models/cache.ts';
export { MODEL_CATALOG_MAX_BYTES } from './public-models/format.ts';
