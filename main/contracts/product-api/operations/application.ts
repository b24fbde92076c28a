import type { ProductOperations } from './index.ts';

type Rows = ProductOperations[keyof ProductOperations];
type RowOf<Method extends string> = Extract<Rows, { readonly method: Method }>;
type MethodOf<Row extends Rows> = (...args: ReturnType<Row['args']>) => Promise<ReturnType<Row['unserved']>>;
type MethodName<Presence> = Extract<Rows, { readonly presence: Presence }>['method'] & string;

/** What serves the product operations: one method for each row of their table. */
export type ProductOperationMethods = {
  readonly [Method in MethodName<'required'>]: MethodOf<RowOf<Method>>;
} & {
  readonly [Method in MethodName<'optional'>]?: MethodOf<RowOf<Method>>;
};
