// The tree of tool names.
import { compareCodeUnits } from '../../../contracts/values/text.ts';
import { once } from '../../../support/once.ts';
import { ToolRuntimeError } from '../values/failures.ts';
import { rank, type SearchEntry, toolExpression, toSearchEntry } from './search.ts';
import { Namespace, Tool, type ToolGroup } from './tools.ts';

/**
 * A node can be a tool, a namespace and a parent at the same time; none of these excludes the
 * others.
 */
interface TrieNode {
  readonly children: Map<string, TrieNode>;
  tool?: Tool;
  namespace?: Namespace;
}

/**
 * Dots in a name open further levels, so `mail.sendMessage` and a `mail` group with `message` meet
 * in one `mail` node. A tool inserted later at the same path replaces the earlier one.
 */
function insert(root: TrieNode, group: ToolGroup): TrieNode {
  for (const [name, entry] of Object.entries(group)) {
    let node = root;
    for (const segment of name.split('.')) {
      if (segment === '') throw new TypeError(`Tool name '${name}' contains an empty segment.`);
      const child = node.children.get(segment) ?? { children: new Map() };
      node.children.set(segment, child);
      node = child;
    }
    if (entry instanceof Tool) node.tool = entry;
    else if (entry instanceof Namespace) insert(node, (node.namespace = entry).tools);
    else insert(node, entry);
  }
  return root;
}

function flatten(node: TrieNode, path: readonly string[], outer: readonly Namespace[]): SearchEntry[] {
  // The node's own namespace is added before its entry is made, so it applies to a tool on that
  // node as well as to those below. Outer namespaces come first.
  const namespaces = node.namespace ? [...outer, node.namespace] : outer;
  const below = [...node.children].flatMap(([segment, child]) =>
    flatten(child, [...path, segment], namespaces),
  );
  return node.tool ? [toSearchEntry(path.join('.'), node.tool, namespaces), ...below] : below;
}

export class Catalogue {
  /** In the order of the paths. A program that never searches does not pay for it. */
  readonly searchIndex = once(() =>
    flatten(this.#root, [], []).sort((left, right) => compareCodeUnits(left.path, right.path)),
  );
  /**
   * The initializer of `searchIndex` stands above this field, but its closure reads the root only
   * on the first search, after the constructor has set it.
   */
  readonly #root: TrieNode;

  constructor(group: ToolGroup) {
    this.#root = insert({ children: new Map() }, group);
  }

  has(segments: readonly string[]): boolean {
    return this.#lookup(segments) !== undefined;
  }

  keys(segments: readonly string[]): string[] {
    const node = this.#lookup(segments);
    if (!node) throw new ToolRuntimeError('UnknownTool', `Unknown tool namespace '${segments.join('.')}'.`);
    // A `Map` keeps insertion order, so names come back in the order in which they were first
    // added.
    return [...node.children.keys()];
  }

  resolve(segments: readonly string[]): Tool {
    const name = segments.join('.');
    const node = this.#lookup(segments);
    if (node?.tool) return node.tool;
    // The path exists but only groups other tools, so no similar name is suggested.
    if (node) throw new ToolRuntimeError('UnknownTool', `Tool '${name}' is not callable.`);
    const nearest = this.#nearest(segments);
    const hint = nearest ? ` Did you mean ${toolExpression(nearest.path)}?` : '';
    throw new ToolRuntimeError('UnknownTool', `Unknown tool '${name}'.${hint}`, [
      'Use search to find available tools.',
    ]);
  }

  /**
   * Ranks within the first segment if that exists: `mail.send` is compared as `send` with paths
   * that start with `mail.`. A single segment or an unknown first one is ranked against the whole
   * index.
   */
  #nearest(segments: readonly string[]): SearchEntry | undefined {
    const [namespace = '', ...rest] = segments;
    if (rest.length === 0 || !this.has([namespace])) return rank(this.searchIndex(), segments.join('.'))[0];
    const within = this.searchIndex().filter(({ path }) => path.startsWith(`${namespace}.`));
    return rank(within, rest.join(' '))[0];
  }

  #lookup(segments: readonly string[]): TrieNode | undefined {
    // An empty path gives the root, and one unknown segment makes the rest undefined. Looking
    // names up in a `Map` keeps a name such as `constructor` from finding an inherited property.
    return segments.reduce<TrieNode | undefined>((node, segment) => node?.children.get(segment), this.#root);
  }
}
