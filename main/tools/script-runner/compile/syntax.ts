// Questions to the syntax tree.
import type { AnyNode, Node, Pattern } from 'acorn';

/**
 * Names come in source order with repeats kept, so `{ a, b: [c = 1, , ...d] }` gives a, c and d. A
 * hole in an array pattern arrives as null and lands in the default case, as does a member
 * expression used as a target, since neither binds a name.
 */
export function patternNames(pattern: Pattern | null): string[] {
  switch (pattern?.type) {
    case 'Identifier':
      return [pattern.name];
    case 'AssignmentPattern':
      return patternNames(pattern.left);
    case 'RestElement':
      return patternNames(pattern.argument);
    case 'ArrayPattern':
      return pattern.elements.flatMap(patternNames);
    case 'ObjectPattern':
      return pattern.properties.flatMap((part) => patternNames(part.type === 'Property' ? part.value : part));
    default:
      return [];
  }
}

const isNode = (value: unknown): value is AnyNode => typeof (value as Node | null)?.type === 'string';
/**
 * Flattening by one level opens lists such as the body of a block; the filter then drops null,
 * strings and other plain values.
 */
const childrenOf = (node: Node): AnyNode[] => Object.values(node).flat().filter(isNode);

const isFunctionNode = ({ type }: Node) =>
  type === 'FunctionDeclaration' || type === 'FunctionExpression' || type === 'ArrowFunctionExpression';

export function containsFunction(node: Node): boolean {
  return isFunctionNode(node) || childrenOf(node).some(containsFunction);
}

/** The `var` names that a statement hoists to its function. */
export function varNames(node: AnyNode): string[] {
  if (node.type === 'VariableDeclaration') {
    return node.kind === 'var' ? node.declarations.flatMap(({ id }) => patternNames(id)) : [];
  }
  // A function declaration does not end in 'Statement', so the walk stops there and the inner
  // function keeps its own `var` names.
  const holdsStatements =
    node.type.endsWith('Statement') || node.type === 'SwitchCase' || node.type === 'CatchClause';
  return holdsStatements ? childrenOf(node).flatMap(varNames) : [];
}

/**
 * One part that cannot be printed makes the whole path undefined. `a.b(1).c` becomes `a.b(...).c`
 * and `a['x']` becomes `a.x`, but `a[0]` has no path.
 */
function pathOf(node: AnyNode): string | undefined {
  if (node.type === 'Identifier') return node.name;
  if (node.type === 'CallExpression') {
    const callee = pathOf(node.callee);
    return callee && `${callee}(...)`;
  }
  if (node.type !== 'MemberExpression') return undefined;
  const { property } = node;
  const object = pathOf(node.object);
  if (!node.computed && property.type === 'Identifier') return object && `${object}.${property.name}`;
  return property.type === 'Literal' && typeof property.value === 'string'
    ? object && `${object}.${property.value}`
    : undefined;
}

export const calleeDescription = (callee: AnyNode): string => pathOf(callee) ?? 'The called value';
