// Questions about what kind a value is, and what it holds.
import type { Node } from 'acorn';
import { invalidData } from './failures.ts';
import { Callable, Opaque } from './kinds.ts';
import { Obj, ToolReference, type Value } from './object.ts';
import { Wrapper } from './wrappers.ts';

export const isOpaque = (value: Value): boolean => value instanceof Opaque || value instanceof ToolReference;

export const isRuntimeReference = (value: Value): boolean => isOpaque(value) || value instanceof Wrapper;

/** Whether the value, or anything in its data, matches. Does not look inside runtime references. */
function find(root: Value, matches: (value: Value) => boolean): boolean {
  if (matches(root)) return true;
  const walk = {};
  let waiting: Obj[] | undefined;
  let object = root instanceof Obj ? root : undefined;
  for (; object !== undefined; object = waiting?.pop()) {
    if (object.lastWalk === walk || (object.shape === null && isRuntimeReference(object))) continue;
    object.lastWalk = walk;
    const children = object.children();
    for (let index = 0; index < children.length; index += 1) {
      const child = children[index];
      if (typeof child !== 'object') continue;
      if (matches(child)) return true;
      if (child instanceof Obj) (waiting ??= []).push(child);
    }
  }
  return false;
}

export const containsRuntimeReference = (value: Value): boolean => find(value, isRuntimeReference);

export const containsOpaqueReference = (value: Value): boolean => find(value, isOpaque);

/** Data never contains itself, so everything that walks it comes to an end. */
export function rejectCircularInsertion(container: Obj, value: Value, label: string, node?: Node): void {
  if (typeof value === 'object' && find(value, (child) => child === container)) {
    throw invalidData(`${label} contains a circular value.`, node);
  }
}

export function describeValue(value: Value): string {
  if (value === null || value === undefined) return String(value);
  if (value instanceof Obj) return value.describe;
  return value instanceof ToolReference ? 'a tool reference' : `a ${typeof value}`;
}

/** A tool counts as a function; the root `tools` does not. */
export const isFunction = (value: Value): boolean =>
  value instanceof Callable || (value instanceof ToolReference && value.path.length > 0);

export const typeofValue = (value: Value): string => (isFunction(value) ? 'function' : typeof value);
