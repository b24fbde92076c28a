/*
 * Answers a call on a private channel by finding its operation, parsing the request, running it on
 * the application and wrapping the outcome in a result. The owner's generation is checked before
 * and after the run, and whatever is thrown in between is turned into a failure code.
 */
import type { FailureObserver } from '../../contracts/harness/failures.ts';
import type { DesktopPrivateHarnessApplication } from './application.ts';
import { DesktopPrivateHarnessApplicationError, refusal } from './failures.ts';
import {
  PRIVATE_OPERATIONS,
  privateChannel,
  type PrivateFailureCode,
  type PrivateOperation,
  type PrivateResult,
} from './operations.ts';

export type PrivateInvoker = (channel: string, request: unknown) => Promise<PrivateResult>;

interface InvokerOptions {
  readonly application: DesktopPrivateHarnessApplication;
  readonly currentGeneration: () => number;
  /** The generation whose harness calls. Once it is replaced, it gets nothing more of local state. */
  readonly ownerGeneration?: number | undefined;
  /** Hears the causes that a result cannot carry. */
  readonly onFailure?: FailureObserver | undefined;
}

const BY_CHANNEL: ReadonlyMap<string, readonly [name: string, operation: PrivateOperation]> = new Map(
  Object.entries(PRIVATE_OPERATIONS).map((entry) => [privateChannel(entry[0]), entry]),
);

function failure(code: PrivateFailureCode): PrivateResult {
  return { schemaVersion: 1, ok: false, error: { code } };
}

/** The answering end of the private operations. It never rejects. */
export function createMainHarnessApplicationInvoker(options: InvokerOptions): PrivateInvoker {
  const { application, currentGeneration, ownerGeneration, onFailure } = options;
  // An undefined generation passes, so an invoker made without an `ownerGeneration` is not tied to
  // one.
  const assertGeneration = (generation: number | undefined) => {
    if (generation !== undefined && generation !== currentGeneration()) throw refusal('runtime_rotated');
  };
  return async (channel, value) => {
    // An unknown channel yields an empty array, hence two undefined values, and is refused before
    // its request is looked at.
    const [name, operation] = BY_CHANNEL.get(channel) ?? [];
    if (!name || !operation) return failure('not-authorized');
    try {
      assertGeneration(ownerGeneration);
      const request = operation.request.safeParse(value);
      if (!request.success) return failure('invalid-request');
      const answer = await operation.run(application, request.data, assertGeneration);
      // The engine may be replaced while the operation runs. Its answer is then withheld, though
      // what the operation has already changed stays changed.
      assertGeneration(ownerGeneration);
      // Operations without an answer resolve to undefined, which is sent as the null that their
      // answer schema names.
      return { schemaVersion: 1, ok: true, value: answer ?? null };
    } catch (error) {
      const known = error instanceof DesktopPrivateHarnessApplicationError ? error : null;
      // For a known error only its cause is worth reporting, and a refusal has none. Anything else
      // is itself the cause and reads as `internal-error`.
      const cause = known ? known.cause : error;
      if (cause !== undefined) onFailure?.(name, cause);
      return failure((known?.code.replaceAll('_', '-') ?? 'internal-error') as PrivateFailureCode);
    }
  };
}
