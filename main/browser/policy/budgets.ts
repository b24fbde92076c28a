/**
 * Counts what previews load and throws an error with the code `preview-resource-denied` when a
 * limit is passed. The run budget grows as requests arrive and bytes are known; the document
 * budget is asked for room before a resource is taken. Neither gives anything back.
 */
const MAX_RUN_REQUESTS = 1024;
const MAX_RUN_RESOURCES = 256;
const MAX_RUN_BYTES = 512 * 1024 * 1024;

class PreviewResourcePolicyError extends Error {
  override readonly name = 'PreviewResourcePolicyError';
  readonly code = 'preview-resource-denied';
}

function requirePolicy(holds: boolean, message: string): void {
  if (!holds) throw new PreviewResourcePolicyError(message);
}

/** Bounds all that one showing of a page loads, local and remote together. */
export class PreviewRunBudget {
  readonly #resources = new Set<string>();
  #requests = 0;
  #bytes = 0;

  admit(key: string): void {
    this.#requests += 1;
    // Keys are no longer stored once the request limit is passed, which bounds the set. The 257th
    // distinct key does stay in it, so from then on known keys are refused too.
    if (this.#requests <= MAX_RUN_REQUESTS) this.#resources.add(key);
    const isWithin = this.#requests <= MAX_RUN_REQUESTS && this.#resources.size <= MAX_RUN_RESOURCES;
    requirePolicy(isWithin, 'Preview request budget exceeded');
  }

  observe(bytes: number): void {
    this.#bytes += bytes;
    requirePolicy(this.#bytes <= MAX_RUN_BYTES, 'Preview transfer budget exceeded');
  }
}

export interface PreviewResourceLimits {
  readonly maxResourceBytes: number;
  readonly maxTotalBytes: number;
  readonly maxResourceCount: number;
}

/** Bounds the requests to one document. A resource that is asked for again counts again. */
export class PreviewResourceBudget {
  readonly #limits: PreviewResourceLimits;
  #count = 0;
  #bytes = 0;

  constructor(limits: PreviewResourceLimits) {
    this.#limits = limits;
  }

  reserve(bytes: number): void {
    const { maxResourceBytes, maxResourceCount, maxTotalBytes } = this.#limits;
    // All three checks come before the counters change, so a refused reservation uses nothing up
    // and a smaller one may still fit.
    requirePolicy(bytes <= maxResourceBytes, 'Preview resource exceeds its configured byte limit');
    requirePolicy(this.#count < maxResourceCount, 'Preview resource count exceeds its configured limit');
    requirePolicy(this.#bytes + bytes <= maxTotalBytes, 'Preview document exceeds its configured byte limit');
    this.#count += 1;
    this.#bytes += bytes;
  }
}
