import type { DrawnFlow } from './drawing.ts';
import type { FlowEdge, FlowLayout, Place, Position } from './layout.ts';

/** Where a new line ends: on a node, or anywhere else in a lane. */
export type LineEnd = { readonly nodeId: string } | { readonly laneId: string };

/** What makes a canvas an editor. In lanes a task is dropped on a line; without lanes it stays where it is dropped. */
export interface FlowEditing {
  /** Read out with the canvas: the keys that do what the mouse does. */
  readonly help: string;
  canConnect(id: string, end: LineEnd): boolean;
  /** `way` is the index of the task's way out. */
  connect(id: string, way: number, end: LineEnd): void;
  place(positions: ReadonlyMap<string, Position>): void;
  insert(id: string, line: FlowEdge): void;
  /** One place further in the direction of an arrow key. */
  shift(id: string, key: string): void;
  remove(id: string): void;
  disconnect(line: FlowEdge): void;
  undo(): void;
}

export const GRID = 8;
/** Around a node, so that small ones are easy to hit. */
const REACH = 10;

export const snap = (value: number) => Math.max(GRID, Math.round(value / GRID) * GRID);

/** The ways out are spread evenly along a task's lower edge. */
export const portOffset = (way: number, ways: number) => (way + 1) / (ways + 1);

const laneAt = ({ lanes }: FlowLayout, { x }: Position) =>
  lanes.find((lane) => x >= lane.x && x < lane.x + lane.width);

export function lineEndAt(layout: FlowLayout, point: Position): LineEnd | null {
  const covers = ({ x, y, width, height }: Place) =>
    point.x >= x - REACH &&
    point.x <= x + width + REACH &&
    point.y >= y - REACH &&
    point.y <= y + height + REACH;
  for (const [nodeId, place] of layout.places) if (covers(place)) return { nodeId };
  const lane = laneAt(layout, point);
  return lane ? { laneId: lane.id } : null;
}

/** The line of the lane under the pointer on which a task would land; null when that is where it stands already. */
export function lineAt(flow: DrawnFlow, layout: FlowLayout, id: string, point: Position): FlowEdge | null {
  const laneId = laneAt(layout, point)?.id;
  const inLane = new Set(flow.nodes.flatMap((node) => (node.laneId === laneId ? node.id : [])));
  let nearest: FlowEdge | null = null;
  let least = Infinity;
  for (const edge of flow.edges) {
    const [from, to] = [layout.places.get(edge.from), layout.places.get(edge.to)];
    if (!from || !to || !inLane.has(edge.from)) continue;
    const middle = { x: to.x + to.width / 2, y: (from.y + from.height + to.y) / 2 };
    const distance = Math.hypot(middle.x - point.x, middle.y - point.y);
    if (distance < least) [nearest, least] = [edge, distance];
  }
  return nearest?.from === id || nearest?.to === id ? null : nearest;
}
