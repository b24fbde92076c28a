import type { ProductResult } from '../product/result.ts';
import { validatedResult } from './envelopes.ts';
import type { ProductOperationMethods } from './operations/application.ts';
import { productOperations } from './operations/index.ts';
import type { ProductOperation } from './operations/operation.ts';
import type { DesktopProductRequest, ProductOperationRequest } from './requests.ts';

/** What may serve the product window; an operation without its method gets its fixed answer. */
export type ProductOperationServer = Partial<ProductOperationMethods> & {
  /** Runs an operation as the command of this identity, so that a repeated one is carried out once. */
  readonly withCommandId?: <Answer>(commandId: string, operation: () => Promise<Answer>) => Promise<Answer>;
};

export function dispatchDesktopProductRequest(
  application: ProductOperationServer,
  request: DesktopProductRequest,
  signal: AbortSignal,
): Promise<unknown> {
  const dispatch = () => dispatchProductOperation(application, request, signal);
  return request.commandId === undefined || !application.withCommandId
    ? dispatch()
    : application.withCommandId(request.commandId, dispatch);
}

/** Calls the operation's method and holds its answer to the contract; whatever either throws is passed on. */
export async function dispatchProductOperation(
  application: ProductOperationServer,
  request: ProductOperationRequest,
  signal: AbortSignal,
): Promise<unknown> {
  const row = productOperations[request.operation] as unknown as ProductOperation;
  const answer = await ask(application, row, request.payload, signal);
  return row.bare
    ? row.value(answer)
    : validatedResult(answer as ProductResult<unknown>, row.value, row.serialize, row.longest);
}

async function ask(
  application: ProductOperationServer,
  { method, args, unserved, unservedWhenNull }: ProductOperation,
  payload: unknown,
  signal: AbortSignal,
): Promise<unknown> {
  const methods = application as Readonly<
    Record<string, ((...args: readonly unknown[]) => unknown) | undefined>
  >;
  if (method === null || !methods[method]) return unserved();
  const answer = await methods[method](...args(payload, signal));
  return unservedWhenNull && (answer === null || answer === undefined) ? unserved() : answer;
}
