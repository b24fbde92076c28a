import type { BrowserOperation } from '../../contracts/agents/browser.ts';
import { cutWhole, jsonSize } from '../../contracts/values/text.ts';
import type { PageNode } from './page-node.ts';

type Valued = { readonly value?: unknown };

export interface AccessibilityNode {
  readonly ignored: boolean;
  readonly role?: Valued;
  readonly name?: Valued;
  readonly value?: Valued;
  readonly properties?: readonly { readonly name: string; readonly value: Valued }[];
  readonly childIds?: readonly string[];
  /** Where an action finds it. */
  readonly place?: PageNode;
}

type SnapshotRequest = Omit<Extract<BrowserOperation, { kind: 'snapshot' }>, 'kind' | 'tabId'>;

/** Fields whose value is set as a whole, though the browser shows them in parts. */
export const WHOLE_FIELDS: ReadonlySet<unknown> = new Set(['Date', 'DateTime', 'InputTime', 'ColorWell']);
const INTERACTIVE_ROLES = new Set([
  ...WHOLE_FIELDS,
  ...[
    'button link textbox searchbox combobox listbox option checkbox radio switch slider spinbutton',
    'menuitem menuitemcheckbox menuitemradio tab',
  ].flatMap((roles) => roles.split(' ')),
]);
const DEFAULT_LIMIT = 80;
const MAX_PAGE_BYTES = 20_000;
const MAX_NAME = 200;
/** Any text of this length fits into a page, however it is encoded. */
const MAX_TEXT = 3_000;

const textOf = (field: Valued | undefined) => {
  const value = field?.value;
  const isPlain = typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean';
  return isPlain ? String(value) : '';
};
const propertyOf = ({ properties }: AccessibilityNode, wanted: string) =>
  properties?.find(({ name }) => name === wanted)?.value.value;

/** The browser repeats what was typed into a field as a text node inside it. */
const isTypedText = (node: AccessibilityNode) =>
  textOf(node.role) === 'StaticText' && propertyOf(node, 'editable') === 'plaintext';

/** A control's name is a label. Any other name that no child repeats is what there is to read, in as many pieces as it takes. */
function piecesOf(node: AccessibilityNode): readonly string[] {
  const name = textOf(node.name);
  const role = textOf(node.role);
  const isText = role === 'StaticText' || (!node.childIds?.length && !INTERACTIVE_ROLES.has(role));
  if (!isText || name.length <= MAX_NAME) return [cutWhole(name, MAX_NAME)];
  const pieces: string[] = [];
  for (let rest = name; rest !== ''; rest = rest.slice(pieces.at(-1)!.length)) {
    pieces.push(cutWhole(rest, MAX_TEXT));
  }
  return pieces;
}

/** One page of the elements that an agent may read. It replaces `refs`, and never tells what was typed into a field. */
export function browserSnapshot(
  tree: readonly AccessibilityNode[],
  { query = '', interactiveOnly = false, offset = 0, limit = DEFAULT_LIMIT }: SnapshotRequest,
  prefix: string,
  refs: Map<string, PageNode>,
) {
  const wanted = query.toLowerCase();
  const matching = tree.flatMap((node) => {
    const role = textOf(node.role);
    if (node.ignored || role === 'InlineTextBox' || isTypedText(node)) return [];
    if (interactiveOnly && !INTERACTIVE_ROLES.has(role)) return [];
    if (!textOf(node.name).toLowerCase().includes(wanted)) return [];
    return piecesOf(node).map((name) => ({ node, role, name }));
  });
  refs.clear();
  const nodes: { ref?: string; role: string; name: string; value?: string }[] = [];
  let bytes = 0;
  for (const { node, role, name } of matching.slice(offset, offset + limit)) {
    const ref = `${prefix}:${offset + nodes.length}`;
    const isPrivate = role === 'textbox' || role === 'searchbox' || propertyOf(node, 'protected') === true;
    const value = isPrivate ? '' : cutWhole(textOf(node.value), 80);
    const entry = {
      ...(node.place && { ref }),
      role: cutWhole(role, 60),
      name,
      ...(value !== '' && { value }),
    };
    bytes += jsonSize(entry);
    if (bytes > MAX_PAGE_BYTES) break;
    nodes.push(entry);
    if (node.place) refs.set(ref, node.place);
  }
  const truncated = offset + nodes.length < matching.length;
  const nextOffset = truncated ? offset + nodes.length : null;
  return { nodes, total: matching.length, offset, nextOffset, truncated };
}
