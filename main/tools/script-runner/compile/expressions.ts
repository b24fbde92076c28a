/*
 * Turns an expression node into a closure that computes its value from an `Env`.
 * `compileExpression` picks the case by node type and recurses through `c.expression`, so the tree
 * is walked ahead of time and only closures run later. Operands are joined through `pair`,
 * `ordered` and `after`, which hold an earlier value when a later operand suspends. `await` and
 * `yield` become steps through `c.suspend`, and the closure left behind reads their result. Syntax
 * without a case compiles to a closure that throws when reached.
 */
import type {
  AnyNode,
  Function as FunctionNode,
  Literal,
  ObjectExpression,
  Property,
  SpreadElement,
  TemplateLiteral,
  UnaryExpression,
  YieldExpression,
} from 'acorn';
import { constructRegExp } from '../builtins/regexp.ts';
import { delegateYield, suspendGenerator } from '../tasks/async-iteration.ts';
import { enumerableSource, toPrimitiveString } from '../values/conversions.ts';
import { typeError, unsupportedSyntax } from '../values/failures.ts';
import { boundedString } from '../values/limits.ts';
import { isNullish, IteratorSymbol, type Key, Obj, type Shape, type Value } from '../values/object.ts';
import { typeofValue } from '../values/references.ts';
import { compileAssignment, compileLogical, compileUpdate } from './assignments.ts';
import {
  compileChain,
  compileDelete,
  compileList,
  compileNew,
  compileTaggedTemplate,
  listOf,
} from './calls.ts';
import { type Compiler, type Eval, raising } from './compiler.ts';
import { compileFunction, isAnonymousFunction } from './functions.ts';
import { binary, numericOperand } from './operators.ts';
import { compilePropertyKey, copyProperties, staticKey } from './patterns.ts';
import { isBound, readVariable } from './variables.ts';

function compileLiteral({ ctx }: Compiler, node: Literal): Eval {
  const { regex } = node;
  // Built on each evaluation and not once while compiling, because the language gives each
  // evaluation of a regex literal an object of its own.
  if (regex)
    return () =>
      ctx.callNative(() => constructRegExp(ctx, [regex.pattern, regex.flags]), undefined, [], node);
  // Has to come before the value is taken, or a host BigInt would pass as a program value.
  if (node.bigint !== undefined) return raising(() => typeError('BigInt literals are not supported.', node));
  const value = node.value as Value;
  return () => value;
}

function compileTemplate(c: Compiler, { quasis, expressions }: TemplateLiteral): Eval {
  const texts = quasis.map(({ value }) => value.cooked ?? '');
  // The conversion to a string is part of the operand: in `${a}${await b}` the text of `a` is made
  // and held before the wait, not after it.
  const parts = c.ordered<string>(
    expressions.map((node) => () => {
      const value = c.expression(node);
      return (env) => toPrimitiveString(c.ctx, value(env), node);
    }),
  );
  return (env) => {
    let text = texts[0]!;
    // There is one more text than there are parts: `a${1}b` has the texts 'a' and 'b', so the loop
    // starts from 'a' and its single turn appends '1' and 'b'.
    for (let index = 0; index < parts.length; index += 1) {
      text = boundedString(text + parts[index]!(env) + texts[index + 1]!);
    }
    return text;
  };
}

/**
 * Any key that is neither a string nor `IteratorSymbol` gets the async name, so a further symbol
 * key would need a case here.
 */
function functionName(key: Key): string {
  if (typeof key === 'string') return key;
  return key === IteratorSymbol ? '[Symbol.iterator]' : '[Symbol.asyncIterator]';
}

function compileProperty(c: Compiler, node: Property | SpreadElement, object: Eval<Obj>): Eval<unknown> {
  if (node.type === 'SpreadElement') {
    const source = c.expression(node.argument);
    return (env) => {
      const value = source(env);
      // Spreading null or undefined adds nothing and is no error.
      if (!isNullish(value))
        copyProperties(object(env), enumerableSource(c.ctx, 'Object spread', value, node));
    };
  }
  if (node.kind !== 'init')
    return raising(() => typeError('Only init object properties are supported.', node));
  const key = compilePropertyKey(c, node);
  if (isAnonymousFunction(node.value)) {
    const { slot, read } = c.temporary<Key>();
    const method = compileFunction(c, node.value as FunctionNode, (env) => functionName(read(env)));
    // The key must be stored before `method` runs, because the name closure above reads it from
    // the slot. Arguments are evaluated from left to right, which gives that order.
    return (env) => object(env).define((env[slot] = key(env)), method(env));
  }
  // In `{ [k()]: await v }` the key is held, so `k()` runs before the wait.
  const [heldKey, value] = c.pair(key, () => c.expression(node.value));
  return (env) => object(env).define(heldKey(env), value(env));
}

function compileObject(c: Compiler, { properties }: ObjectExpression): Eval {
  const { ctx } = c;
  // The shape is known ahead only if all keys are static. One spread, accessor or computed key
  // makes it null, and it stays null for the rest of the properties. With a shape, the value at an
  // index belongs to the key at the same index.
  const shape = properties.reduce<Shape | null>((known, node) => {
    const key = node.type === 'Property' && node.kind === 'init' ? staticKey(node) : undefined;
    return known && key !== undefined ? known.with(key) : null;
  }, ctx.emptyShape);
  if (shape) {
    const prototype = ctx.builtins.Object;
    const values = listOf(
      c.ordered(
        properties.map((node, index) => () => c.expression((node as Property).value, shape.keys[index])),
      ),
    );
    return (env) => new Obj(prototype, shape, values(env));
  }
  // Without a shape the object is made first and filled in source order. It lives in a slot
  // because each property finds it through `read`, even after a wait in between.
  const { slot, read } = c.temporary<Obj>();
  const filled = c.effects([
    () => (env) => (env[slot] = ctx.object()),
    ...properties.map((node) => () => compileProperty(c, node, read)),
  ]);
  return c.after(filled, () => read);
}

function compileUnary(c: Compiler, node: UnaryExpression): Eval {
  const { operator, argument } = node;
  if (operator === 'delete') return compileDelete(c, node);
  // `typeof` of an unknown name gives 'undefined' where reading the variable would fail, so the
  // operand is not compiled at all.
  if (operator === 'typeof' && argument.type === 'Identifier' && !isBound(c, argument.name))
    return () => 'undefined';
  const operand = c.expression(argument);
  const number: Eval<number> = (env) =>
    numericOperand(c.ctx, operand(env), 'Unary operators require data values.', node);
  switch (operator) {
    case 'typeof':
      return (env) => typeofValue(operand(env));
    case '!':
      return (env) => !operand(env);
    case 'void':
      return (env) => void operand(env);
    case '+':
      return number;
    case '-':
      return (env) => -number(env);
    case '~':
      return (env) => ~number(env);
  }
}

function compileYield(c: Compiler, node: YieldExpression): Eval {
  // The flag is taken while compiling. The compiler resets it when it leaves the function, so a
  // closure that asked `c` at run time would see another function's state.
  const { ctx, inAsyncGenerator } = c;
  const operand = node.argument ? c.expression(node.argument) : () => undefined;
  if (node.delegate) return c.suspend((env) => delegateYield(ctx, operand(env), inAsyncGenerator, node));
  // An async generator awaits the operand before handing it out, which makes two steps: the first
  // leaves the awaited value in its slot, the second reads it and suspends the generator.
  const value = inAsyncGenerator ? compileAwait(c, operand) : operand;
  return c.suspend((env) => suspendGenerator(value(env), inAsyncGenerator));
}

/**
 * The bare `yield` passes the operand to whatever drives the task, and what the driver sends back
 * becomes the value of the expression. The operand runs inside the step, so it needs no holding.
 */
function compileAwait(c: Compiler, operand: Eval): Eval {
  return c.suspend<Value>(function* (env) {
    return yield operand(env);
  });
}

export function compileExpression(c: Compiler, node: AnyNode, name = ''): Eval {
  switch (node.type) {
    case 'Literal':
      return compileLiteral(c, node);
    case 'Identifier':
      return readVariable(c, node.name, node);
    case 'ThisExpression':
      return readVariable(c, 'this', node);
    case 'BinaryExpression': {
      const [left, right] = c.pair(c.expression(node.left), () => c.expression(node.right));
      return binary(c.ctx, node.operator, left, right, node);
    }
    case 'LogicalExpression':
      return compileLogical(c, node.operator, c.expression(node.left), () => c.expression(node.right));
    case 'UnaryExpression':
      return compileUnary(c, node);
    case 'AssignmentExpression':
      return compileAssignment(c, node);
    case 'UpdateExpression':
      return compileUpdate(c, node);
    case 'SequenceExpression': {
      const leading = c.effects(node.expressions.slice(0, -1).map((part) => () => c.expression(part)));
      return c.after(leading, () => c.expression(node.expressions.at(-1)!));
    }
    case 'ConditionalExpression':
      // Only the test is compiled at once. The branches are passed as functions so that `choose`
      // can isolate them, and the steps of the branch not taken never run.
      return c.choose(
        c.expression(node.test),
        () => c.expression(node.consequent),
        () => c.expression(node.alternate),
      );
    case 'CallExpression':
    case 'MemberExpression':
      return compileChain(c, node);
    case 'ChainExpression':
      return compileChain(c, node.expression);
    case 'NewExpression':
      return compileNew(c, node);
    case 'ArrowFunctionExpression':
    case 'FunctionExpression':
      return compileFunction(c, node, node.id?.name ?? name);
    case 'ObjectExpression':
      return compileObject(c, node);
    case 'ArrayExpression': {
      const { ctx } = c;
      const items = compileList(c, node.elements, 'Array spread requires a synchronous iterable.');
      return (env) => ctx.array(items(env));
    }
    case 'TemplateLiteral':
      return compileTemplate(c, node);
    case 'TaggedTemplateExpression':
      return compileTaggedTemplate(c, node);
    case 'AwaitExpression':
      return compileAwait(c, c.expression(node.argument));
    case 'YieldExpression':
      return compileYield(c, node);
    default:
      return raising(() => unsupportedSyntax(node));
  }
}
