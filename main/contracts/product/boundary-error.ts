import { PRODUCT_DATA_UNAVAILABLE } from './messages.ts';
import type { ProductIssue } from './result.ts';

/** How a product service refuses: the issue, the sentence that the member reads, and whether trying again may help. */
export class ProductBoundaryError extends Error {
  override readonly name = 'ProductBoundaryError';
  readonly issue: ProductIssue;
  readonly retryable: boolean;

  constructor(issue: ProductIssue, message: string, retryable = false) {
    super(message);
    this.issue = issue;
    this.retryable = retryable;
  }
}

/** For a service that maps one record through a list mapper and answers exactly one view. */
export function firstProductResult<Value>(values: readonly Value[]): Value {
  if (values.length === 0) throw new ProductBoundaryError('unavailable', PRODUCT_DATA_UNAVAILABLE);
  return values[0] as Value;
}

export function checkedIdempotencyKey(create: () => string): string {
  const key = create();
  if (key.length < 8 || key.length > 200) throw new Error('Invalid idempotency key');
  return key;
}
