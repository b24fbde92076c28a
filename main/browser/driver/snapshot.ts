import type { BrowserOperation } from '../../contracts/agents/browser.ts';
import { cutWhole, jsonSize } from '../../contracts/values/text.ts';

type Valued = { readonly value?: unknown };

export interface AccessibilityNode {
  readonly ignored: boolean;
  readonly role?: Valued;
  readonly name?: Valued;
  readonly value?: Valued;
  readonly properties?: readonly { readonly name: string; readonly value: Valued }[];
  readonly backendDOMNodeId?: number;
}

type SnapshotRequest = Omit<Extract<BrowserOperation, { kind: 'snapshot' }>, 'kind' | 'tabId'>;

const INTERACTIVE_ROLES = new Set(
  [
    'button link textbox searchbox combobox listbox option checkbox radio switch slider spinbutton',
    'menuitem menuitemcheckbox menuitemradio tab',
  ].flatMap((roles) => roles.split(' ')),
);
const DEFAULT_LIMIT = 80;
const MAX_PAGE_BYTES = 20_000;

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

/** One page of the elements that an agent may read. It replaces `refs`, and never tells what was typed into a field. */
export function browserSnapshot(
  tree: readonly AccessibilityNode[],
  { query = '', interactiveOnly = false, offset = 0, limit = DEFAULT_LIMIT }: SnapshotRequest,
  prefix: string,
  refs: Map<string, number>,
) {
  const wanted = query.toLowerCase();
  const matching = tree.filter((node) => {
    const role = textOf(node.role);
    if (node.ignored || role === 'InlineTextBox' || isTypedText(node)) return false;
    if (interactiveOnly && !INTERACTIVE_ROLES.has(role)) return false;
    return wanted === '' || textOf(node.name).toLowerCase().includes(wanted);
  });
  refs.clear();
  const nodes: { ref?: string; role: string; name: string; value?: string }[] = [];
  let bytes = 0;
  for (const node of matching.slice(offset, offset + limit)) {
    const ref = `${prefix}:${offset + nodes.length}`;
    const role = textOf(node.role);
    const isPrivate = role === 'textbox' || role === 'searchbox' || propertyOf(node, 'protected') === true;
    const value = isPrivate ? '' : cutWhole(textOf(node.value), 80);
    const entry = {
      ...(node.backendDOMNodeId !== undefined && { ref }),
      role: cutWhole(role, 60),
      name: cutWhole(textOf(node.name), 200),
      ...(value !== '' && { value }),
    };
    bytes += jsonSize(entry);
    if (bytes > MAX_PAGE_BYTES) break;
    nodes.push(entry);
    if (node.backendDOMNodeId !== undefined) refs.set(ref, node.backendDOMNodeId);
  }
  const truncated = offset + nodes.length < matching.length;
  const nextOffset = truncated ? offset + nodes.length : null;
  return { nodes, total: matching.length, offset, nextOffset, truncated };
}
