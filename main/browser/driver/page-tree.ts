import { deadlineSignal } from '../../support/deadline.ts';
import { raceSignal } from '../../support/wait.ts';
import type { PageFrame, PageNode } from './page-node.ts';
import type { Point } from './presenter.ts';
import { WHOLE_FIELDS, type AccessibilityNode } from './snapshot.ts';
import type { PageCommands, PageRun } from './tab.ts';

/** A frame that hangs must not keep the agent from the rest of the page. */
const FRAME_MS = 5_000;

/** Where commands about the frame's nodes go. */
export async function commandsFor(run: PageRun, { process }: PageFrame): Promise<PageCommands> {
  return process === null ? run : run.frame(process);
}

const mainFrame = ({ mainFrameId }: PageRun): PageFrame => ({ id: mainFrameId, owner: null, process: null });

/** The frame that an element of another one shows; null for any other element. */
async function shownFrame(
  run: PageRun,
  frame: PageFrame,
  element: { readonly backendNodeId: number } | { readonly objectId: string },
): Promise<PageFrame | null> {
  const { send } = await commandsFor(run, frame);
  const { frameId: id, backendNodeId, contentDocument } = (await send('DOM.describeNode', element)).node;
  if (id === undefined) return null;
  return { id, owner: { frame, backendNodeId }, process: contentDocument ? frame.process : id };
}

/** Everything on the page in reading order, each frame's content in its place. */
export function readPage(run: PageRun): Promise<AccessibilityNode[]> {
  return readFrame(run, mainFrame(run));
}

/** The frame that a pressed key goes to. */
export async function focusedFrame(run: PageRun): Promise<PageFrame> {
  let frame = mainFrame(run);
  for (;;) {
    const { send } = await commandsFor(run, frame);
    const { executionContextId: contextId } = await send('Page.createIsolatedWorld', { frameId: frame.id });
    const { result } = await send('Runtime.evaluate', { expression: 'document.activeElement', contextId });
    const { objectId } = result;
    const child = objectId === undefined ? null : await shownFrame(run, frame, { objectId });
    if (child === null) return frame;
    frame = child;
  }
}

async function readFrame(run: PageRun, frame: PageFrame): Promise<AccessibilityNode[]> {
  const nodes = inOrder(await readTree(run, frame));
  const parts = nodes.map(async ({ backendDOMNodeId: backendNodeId, ...node }) => {
    if (backendNodeId === undefined) return [node];
    const place = { frame, backendNodeId };
    const placed = { ...node, place };
    if (!/^iframe/i.test(String(node.role?.value))) return [placed];
    return [placed, ...(await readChild(run, place))];
  });
  return (await Promise.all(parts)).flat();
}

async function readTree(run: PageRun, frame: PageFrame) {
  const { send } = await commandsFor(run, frame);
  return (await send('Accessibility.getFullAXTree', { frameId: frame.id })).nodes;
}

async function readChild(run: PageRun, owner: PageNode): Promise<AccessibilityNode[]> {
  const { frame, backendNodeId } = owner;
  const read = async () => {
    const child = await shownFrame(run, frame, { backendNodeId });
    return child ? readFrame(run, child) : [];
  };
  try {
    return await raceSignal(read(), deadlineSignal(FRAME_MS, [run.signal]));
  } catch {
    run.signal.throwIfAborted();
    return [];
  }
}

/** The address against which the frame's links count. */
export async function addressOf(run: PageRun, frame: PageFrame): Promise<string> {
  if (frame.owner === null) return run.tab.view.address;
  const { send } = await commandsFor(run, frame);
  const { frameTree } = await send('Page.getFrameTree');
  const all = (tree: typeof frameTree): (typeof frameTree.frame)[] => [
    tree.frame,
    ...(tree.childFrames ?? []).flatMap(all),
  ];
  return all(frameTree).find(({ id }) => id === frame.id)?.url ?? '';
}

/** Where the frame's document begins, in the page's own pixels. */
export async function originOf(run: PageRun, { owner }: PageFrame): Promise<Point> {
  if (owner === null) return { x: 0, y: 0 };
  const { send } = await commandsFor(run, owner.frame);
  const { model } = await send('DOM.getBoxModel', { backendNodeId: owner.backendNodeId });
  const [x = 0, y = 0] = model.content;
  // The browser measures from where the process's own part of the page begins.
  let outermost = owner.frame;
  while (outermost.owner?.frame.process === outermost.process) outermost = outermost.owner.frame;
  const origin = await originOf(run, outermost);
  return { x: origin.x + x, y: origin.y + y };
}

type TreeNode = Awaited<ReturnType<typeof readTree>>[number];

/** The browser lists a tree level by level. */
function inOrder(nodes: readonly TreeNode[]): TreeNode[] {
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const ordered: TreeNode[] = [];
  const ahead = nodes.filter(({ parentId }) => parentId === undefined || !byId.has(parentId)).toReversed();
  for (let node = ahead.pop(); node; node = ahead.pop()) {
    ordered.push(node);
    if (WHOLE_FIELDS.has(node.role?.value)) continue;
    for (const id of node.childIds?.toReversed() ?? []) {
      const child = byId.get(id);
      if (child) ahead.push(child);
    }
  }
  return ordered;
}
