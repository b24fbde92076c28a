import type { ProductResult } from '../../product/result.ts';
import { identityProductValue, type Reader } from '../primitives/index.ts';
import { unavailable } from './unavailable.ts';

/**
 * One product operation: what the window may send, which method of the product application serves it and with which
 * arguments, and what that method may answer. The request parser, the dispatch, the window's own methods and the type
 * of the application all follow from it.
 */
export interface ProductOperation<
  Payload = unknown,
  Method extends string | null = string | null,
  Args extends readonly unknown[] = readonly unknown[],
  Value = unknown,
  Wire = unknown,
  Answer = unknown,
  Presence extends 'required' | 'optional' = 'required' | 'optional',
> {
  readonly payload: Reader<Payload>;
  /** Null for an operation that asks nothing of the application. */
  readonly method: Method;
  readonly args: (payload: Payload, signal: AbortSignal) => Args;
  /** Checks a value in wire form and builds the form that the application uses. */
  readonly value: Reader<Value>;
  readonly serialize: (value: Value) => Wire;
  /** The method answers the value itself, in place of a product result that holds it. */
  readonly bare: boolean;
  readonly presence: Presence;
  /** The answer when the application lacks the method. */
  readonly unserved: () => Answer;
  /** A method that answers nothing counts as lacking. */
  readonly unservedWhenNull: boolean;
  /** The window gives a command an identity, so that a repeated one is carried out once. */
  readonly isCommand: (payload: Payload) => boolean;
  /** The longest JSON text of its requests and answers, where they may be longer than others. */
  readonly longest: number | undefined;
}

interface Row<Payload, Method extends string | null, Args extends readonly unknown[], Value, Wire> {
  readonly method: Method;
  readonly args?: (payload: Payload, signal: AbortSignal) => Args;
  readonly value: Reader<Value>;
  readonly serialize?: (value: Value) => Wire;
  readonly command?: true | ((payload: Payload) => boolean);
  readonly longest?: number;
}

/** An operation whose method every product application has. */
export function operation<
  Payload,
  Method extends string,
  Value,
  const Args extends readonly unknown[] = readonly [],
  Wire = Value,
>(
  payload: Reader<Payload>,
  row: Row<Payload, Method, Args, Value, Wire>,
): ProductOperation<Payload, Method, Args, Value, Wire, ProductResult<Value>, 'required'> {
  return complete(payload, row, { presence: 'required', bare: false, unserved: () => unavailable });
}

/** An operation whose method an application may lack, with the answer that it then gets. */
export function optionalOperation<
  Payload,
  Method extends string | null,
  Value,
  const Args extends readonly unknown[] = readonly [],
  Wire = Value,
>(
  payload: Reader<Payload>,
  row: Row<Payload, Method, Args, Value, Wire> & {
    readonly unserved: () => ProductResult<NoInfer<Value>>;
    readonly unservedWhenNull?: true;
  },
): ProductOperation<Payload, Method, Args, Value, Wire, ProductResult<Value>, 'optional'> {
  const { unserved, unservedWhenNull = false } = row;
  return complete(payload, row, { presence: 'optional', bare: false, unserved, unservedWhenNull });
}

/** An operation that answers a record of its own in place of a product result. */
export function bareOperation<
  Payload,
  Method extends string,
  Value,
  const Args extends readonly unknown[] = readonly [],
>(
  payload: Reader<Payload>,
  row: Row<Payload, Method, Args, Value, Value> & { readonly unserved: () => NoInfer<Value> },
): ProductOperation<Payload, Method, Args, Value, Value, Value, 'required'> {
  return complete(payload, row, { presence: 'required', bare: true, unserved: row.unserved });
}

function complete<Payload, Method extends string | null, Args extends readonly unknown[], Value, Wire, Kind>(
  payload: Reader<Payload>,
  { method, args, value, serialize, command, longest }: Row<Payload, Method, Args, Value, Wire>,
  kind: Kind,
) {
  return {
    payload,
    method,
    // A row without arguments has the empty list for their type, and one without a serializer the value's own.
    args: args ?? (() => [] as unknown as Args),
    value,
    serialize: serialize ?? (identityProductValue as unknown as (value: Value) => Wire),
    isCommand: typeof command === 'function' ? command : () => command === true,
    longest,
    unservedWhenNull: false,
    ...kind,
  };
}
