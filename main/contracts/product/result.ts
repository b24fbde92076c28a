import { PRODUCT_DATA_UNAVAILABLE, REQUEST_CANCELLED } from './messages.ts';

/** Why a product operation failed, as the window tells its member. */
export const PRODUCT_ISSUES = [
  'saved',
  'invalid_argument',
  'failed_precondition',
  'not_found',
  'auth_expired',
  'conflict',
  'forbidden',
  'incompatible',
  'offline',
  'stale',
  'workspace_unavailable',
  'unavailable',
  'unknown',
  'cancelled',
] as const;
export type ProductIssue = (typeof PRODUCT_ISSUES)[number];

export const COMMITTED_RESOURCES = ['task', 'workflow', 'library', 'share', 'project'] as const;

/** Names what a command wrote when its updated item cannot be returned. */
export interface CommitReceipt {
  readonly resource: (typeof COMMITTED_RESOURCES)[number];
  readonly id: string;
  readonly revision?: number;
}

/** What the lists of a value lack. */
export interface MissingEntries {
  /** Names those that cannot be read. */
  readonly unreadable: readonly string[];
  /** How many there are beyond what a list takes. */
  readonly cut: number;
}

/** More are not counted. */
export const MAX_UNREADABLE_ENTRIES = 1000;

interface ProductSuccess<Value> {
  readonly ok: true;
  readonly value: Value;
  readonly missing?: MissingEntries;
}
export interface ProductFailure {
  readonly ok: false;
  readonly issue: ProductIssue;
  readonly message: string;
  /** The same request, sent again unchanged, may succeed. */
  readonly retryable: boolean;
  /** Present exactly when the issue is "saved". */
  readonly commit?: CommitReceipt;
}
export type ProductResult<Value> = ProductSuccess<Value> | ProductFailure;

export function productOk<Value>(value: Value): ProductSuccess<Value> {
  return { ok: true, value };
}

export function productUnavailable(message: string = PRODUCT_DATA_UNAVAILABLE): ProductFailure {
  return { ok: false, issue: 'unavailable', message, retryable: false };
}

export function productCancelled(): ProductFailure {
  return { ok: false, issue: 'cancelled', message: REQUEST_CANCELLED, retryable: false };
}
