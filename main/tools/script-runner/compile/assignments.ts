/*
 * Compiles assignments, logical operators and updates into closures that run later against an
 * environment. withTarget turns an identifier or a member into a Target with a read and a write,
 * so that plain, compound and logical assignment and ++ and -- share one path for both. The write
 * takes the code for the new value and returns the code that stores it. Destructuring patterns go
 * through compilePattern instead.
 */
import type { AnyNode, AssignmentExpression, BinaryOperator, LogicalOperator, UpdateExpression } from 'acorn';
import { typeError } from '../values/failures.ts';
import { isNullish } from '../values/object.ts';
import { type Compiler, type Eval, raising, suspends } from './compiler.ts';
import { compileMemberTarget, type Target } from './members.ts';
import { binary, numericOperand } from './operators.ts';
import { compilePattern, nameOf } from './patterns.ts';
import { readVariable, writeVariable } from './variables.ts';

export function compileLogical(
  c: Compiler,
  operator: LogicalOperator,
  left: Eval,
  compileRight: () => Eval,
): Eval {
  // Compiled apart first, because whether the right side can suspend decides the shape of the
  // result. If it cannot, JavaScript's own operators do the short-circuiting below.
  const code = c.isolate(compileRight);
  if (suspends(code)) {
    const held = c.hold(left);
    // The right side runs for && when the left is truthy and for || when it is falsy: 0 || x goes
    // on, as false === false.
    const goesOn: Eval<boolean> = (env) =>
      operator === '??' ? isNullish(held(env)) : Boolean(held(env)) === (operator === '&&');
    return c.choose(
      goesOn,
      () => c.inline(code),
      () => held,
    );
  }
  const { run: right } = code;
  if (operator === '&&') return (env) => left(env) && right(env);
  return operator === '||' ? (env) => left(env) || right(env) : (env) => left(env) ?? right(env);
}

function withTarget(c: Compiler, node: AnyNode, role: string, compile: (target: Target) => Eval): Eval {
  if (node.type === 'MemberExpression') return compileMemberTarget(c, node, compile);
  if (node.type !== 'Identifier') {
    return raising(() => typeError(`${role} target must be an Identifier or MemberExpression.`, node));
  }
  return compile({
    read: readVariable(c, node.name, node),
    write: (source) => writeVariable(c, node, source),
  });
}

export function compileAssignment(c: Compiler, node: AssignmentExpression): Eval {
  const { left, right } = node;
  if (left.type === 'ObjectPattern' || left.type === 'ArrayPattern') {
    const source = c.expression(right);
    const { slot, read } = c.temporary();
    // The whole expression yields the right-hand value, not the pattern's parts, so the source is
    // kept in a temporary slot and read back.
    return c.after(
      compilePattern(c, left, (env) => (env[slot] = source(env)), 'assign'),
      () => read,
    );
  }
  // '+=' gives '+', '??=' gives '??' and '=' gives the empty string.
  const operator = node.operator.slice(0, -1);
  return withTarget(c, left, 'Assignment', (target) => {
    const assign = () => target.write(c.expression(right, nameOf(left)));
    if (operator === '') return assign();
    if (operator === '&&' || operator === '||' || operator === '??') {
      // The store is part of the right branch, so a short-circuit skips the write as well as the
      // operand.
      return compileLogical(c, operator, target.read, assign);
    }
    // The target's read stands first in the pair: x += f() adds to the x from before the call.
    const [current, operand] = c.pair(target.read, () => c.expression(right));
    return target.write(binary(c.ctx, operator as BinaryOperator, current, operand, node));
  });
}

export function compileUpdate(c: Compiler, node: UpdateExpression): Eval {
  const { ctx } = c;
  const step = node.operator === '++' ? 1 : -1;
  const refusal = `'${node.operator}' requires a data value.`;
  return withTarget(c, node.argument, 'Update', (target) => {
    const { read } = target;
    if (node.prefix) return target.write((env) => numericOperand(ctx, read(env), refusal, node) + step);
    // No program code runs between the read and the write, so one variable serves every activation.
    let before = 0;
    // For x at 5, x++ stores 6 and returns 5, the number kept before the step was added.
    const write = target.write((env) => (before = numericOperand(ctx, read(env), refusal, node)) + step);
    return (env) => {
      write(env);
      return before;
    };
  });
}
