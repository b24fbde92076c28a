/** A drawing of steps in lanes, side by side; inside its lane the work runs downwards. */
export interface Flow {
  readonly lanes: readonly { readonly id: string }[];
  readonly nodes: readonly FlowNode[];
  /**
   * Edges may join two lanes, but only those inside one lane have a say in where its nodes stand.
   */
  readonly edges: readonly FlowEdge[];
}

export interface FlowNode {
  readonly id: string;
  /**
   * A node whose lane is not among the lanes gets no place, unless the nodes have positions: then
   * lanes are not looked at.
   */
  readonly laneId: string;
  readonly width: number;
  readonly height: number;
  /** Where somebody has put it. Either all nodes have one or none. */
  readonly position?: Position;
}

export interface FlowEdge {
  readonly id: string;
  readonly from: string;
  readonly to: string;
  readonly label?: string | null;
}

export interface Position {
  readonly x: number;
  readonly y: number;
}

export interface Place extends Position {
  readonly width: number;
  readonly height: number;
}

export interface FlowLayout {
  readonly width: number;
  readonly height: number;
  /**
   * Empty when the nodes have positions of their own.
   */
  readonly lanes: readonly { readonly id: string; readonly x: number; readonly width: number }[];
  readonly places: ReadonlyMap<string, Place>;
}

const LANE = 236;
const MARGIN = 24;
const GAP = 20;
const ROW_GAP = 40;
/** Between a card and a line that passes it. */
const CLEARANCE = 8;
/** A way out has its name beside the line. */
export const NAMED_ROW_GAP = 60;

export function layoutFlow({ lanes, nodes, edges }: Flow): FlowLayout {
  // The first node speaks for all, which is why positions must be given to all nodes or to none.
  if (nodes[0]?.position) return arrangedLayout(nodes);
  const places = new Map<string, Place>();
  const drawn: { id: string; x: number; width: number }[] = [];
  let right = 0;
  let height = 0;
  for (const { id } of lanes) {
    const inLane = nodes.filter(({ laneId }) => laneId === id);
    const lane = layoutLane(inLane, edges);
    const width = Math.max(LANE, lane.width + 2 * MARGIN);
    // Centres the content in its lane. A content 188 wide needs 188 + 48 = 236, so it starts 24
    // from the lane's left edge; a narrower one gets more room on both sides.
    const left = right + (width - lane.width) / 2;
    for (const [nodeId, place] of lane.places) places.set(nodeId, { ...place, x: place.x + left });
    drawn.push({ id, x: right, width });
    right += width;
    height = Math.max(height, lane.height);
  }
  // The height of a lane already has the margin above its first row, so what is added here is all
  // below the last.
  return { width: right, height: height + 2 * MARGIN, lanes: drawn, places };
}

/** Room to drag a task further out. */
const SPARE = 96;

function arrangedLayout(nodes: readonly FlowNode[]): FlowLayout {
  // The 0 among the values means that only negative positions move the drawing. With a task at x =
  // -30 everything goes 30 to the right; if the leftmost is at 50, it stays at 50.
  const least = (axis: keyof Position) => Math.min(0, ...nodes.map(({ position }) => position?.[axis] ?? 0));
  const [left, top] = [least('x'), least('y')];
  const places = new Map(
    nodes.map(({ id, width, height, position = { x: 0, y: 0 } }) => [
      id,
      { x: position.x - left, y: position.y - top, width, height },
    ]),
  );
  // There is at least one node here, because the caller has seen the first one's position. Without
  // any, the sizes below would be -Infinity.
  const all = [...places.values()];
  return {
    width: Math.max(...all.map(({ x, width }) => x + width)) + MARGIN,
    height: Math.max(...all.map(({ y, height }) => y + height)) + SPARE,
    lanes: [],
    places,
  };
}

interface Lane {
  readonly places: ReadonlyMap<string, Place>;
  readonly width: number;
  readonly height: number;
}

/**
 * Places the rows from top to bottom. A node's parents are always in higher rows, so their centres
 * and places are known by the time it asks for them. Until the end x may be negative.
 */
function layoutLane(nodes: readonly FlowNode[], edges: readonly FlowEdge[]): Lane {
  const inside = new Map(nodes.map((node) => [node.id, node]));
  // Has to come before the ranks: nodes in a circle would wait for each other and never get their
  // row.
  const inner = forwardEdges(
    [...inside.keys()],
    edges.filter(({ from, to }) => inside.has(from) && inside.has(to)),
  );
  const ranks = ranksOf([...inside.keys()], inner);
  const parents = Map.groupBy(inner, ({ to }) => to);
  const centers = new Map<string, number>();
  const places = new Map<string, Place>();
  const rankOf = new Map(ranks.flatMap((ids, rank) => ids.map((id) => [id, rank])));
  let y = MARGIN;
  for (const [rank, ids] of ranks.entries()) {
    const row = ids
      .map((id) => {
        const above = (parents.get(id) ?? []).map(({ from }) => from);
        // The mean of the parents' centres; a node without parents wants to be at 0.
        const middle = above.reduce((sum, from) => sum + (centers.get(from) ?? 0), 0) / (above.length || 1);
        const first = Math.min(rank, ...above.map((from) => rankOf.get(from) ?? rank));
        // All that stands in the rows between the highest parent and this node. With parents in
        // rows 0 and 1, a node in row 2 has to avoid row 1; with its only parent in row 1 it has
        // nothing to avoid.
        const passed = ranks.slice(first + 1, rank).flat();
        return {
          node: inside.get(id)!,
          wanted: lineBeside(
            middle,
            passed.flatMap((one) => places.get(one) ?? []),
          ),
        };
      })
      .toSorted((left, right) => left.wanted - right.wanted);
    const isNamed = row.some(({ node }) => parents.get(node.id)?.some(({ label }) => label));
    if (y > MARGIN) y += isNamed ? NAMED_ROW_GAP : ROW_GAP;
    // Side by side first, then the whole row moves below what leads to it.
    let x = 0;
    const lefts = row.map(({ node }) => {
      const left = x;
      x += node.width + GAP;
      return left;
    });
    // The mean of what each node would have to move. Two nodes 100 wide that both want 0 have
    // their centres at 50 and 170, so the row moves by -110 and they end at -60 and 60, evenly
    // around the wanted place.
    const shift =
      row.reduce((sum, { node, wanted }, index) => sum + wanted - (lefts[index]! + node.width / 2), 0) /
      row.length;
    const tallest = Math.max(...row.map(({ node }) => node.height));
    row.forEach(({ node: { id, width, height } }, index) => {
      const left = lefts[index]! + shift;
      centers.set(id, left + width / 2);
      places.set(id, { x: left, y, width, height });
    });
    y += tallest;
  }
  // Moves the content so that it starts at 0. The 0 among the values also gives a lane without
  // nodes the width 0.
  const left = Math.min(0, ...[...places.values()].map((place) => place.x));
  const right = Math.max(0, ...[...places.values()].map((place) => place.x + place.width));
  return {
    places: new Map([...places].map(([id, place]) => [id, { ...place, x: place.x - left }])),
    width: right - left,
    height: y,
  };
}

/** The nearest place for a line down that does not run behind what it passes. */
function lineBeside(wanted: number, passed: readonly Place[]): number {
  const isFree = (at: number) =>
    passed.every(({ x, width }) => at <= x - CLEARANCE || at >= x + width + CLEARANCE);
  // The right side comes first and sorting keeps the order of equals, so a tie goes to the right:
  // for a wanted 0 and a card from -50 to 50, the choice is 58 and not -58.
  const places = passed.flatMap(({ x, width }) => [x + width + CLEARANCE, x - CLEARANCE]);
  return (
    [wanted, ...places]
      .filter(isFree)
      .toSorted((one, other) => Math.abs(one - wanted) - Math.abs(other - wanted))[0] ?? wanted
  );
}

/** Without the edges that lead back to where the work has been, so that there is a way down. */
function forwardEdges(ids: readonly string[], edges: readonly FlowEdge[]): readonly FlowEdge[] {
  const leaving = Map.groupBy(edges, ({ from }) => from);
  // A node is open while it is on the path being walked, and done when all its ways out have been
  // followed.
  const state = new Map<string, 'open' | 'done'>();
  const forward: FlowEdge[] = [];
  for (const start of ids) {
    if (state.has(start)) continue;
    state.set(start, 'open');
    // The path is kept in an array and not in nested calls, so long chains do not use up the
    // stack. `next` is the way out to try when the walk comes back to this node.
    const path = [{ id: start, next: 0 }];
    for (let top = path.at(-1); top; top = path.at(-1)) {
      const edge = leaving.get(top.id)?.[top.next];
      top.next += 1;
      if (!edge) {
        state.set(top.id, 'done');
        path.pop();
        continue;
      }
      // An edge to an open node closes a circle, also when a node leads to itself. One to a node
      // that is done cannot, so it is kept, but the node is not walked again.
      if (state.get(edge.to) === 'open') continue;
      forward.push(edge);
      if (state.has(edge.to)) continue;
      state.set(edge.to, 'open');
      path.push({ id: edge.to, next: 0 });
    }
  }
  return forward;
}

/** Each node one row below the lowest of those that lead to it. */
function ranksOf(ids: readonly string[], edges: readonly FlowEdge[]): readonly (readonly string[])[] {
  const leaving = Map.groupBy(edges, ({ from }) => from);
  // Counts the edges into each node that have not been dealt with yet.
  const open = new Map(ids.map((id) => [id, 0]));
  for (const { to } of edges) open.set(to, (open.get(to) ?? 0) + 1);
  const ranks = new Map(ids.map((id) => [id, 0]));
  const ready = ids.filter((id) => open.get(id) === 0);
  // The list grows while it is being read. A node joins it once its last parent has been handled,
  // so its rank is final by then.
  for (const id of ready) {
    for (const { to } of leaving.get(id) ?? []) {
      ranks.set(to, Math.max(ranks.get(to) ?? 0, (ranks.get(id) ?? 0) + 1));
      open.set(to, (open.get(to) ?? 0) - 1);
      if (open.get(to) === 0) ready.push(to);
    }
  }
  const rows: string[][] = [];
  // Inside a row the nodes keep the order of `ids`. No row is left out, since a node in row 3 has
  // a parent in row 2.
  for (const id of ids) (rows[ranks.get(id) ?? 0] ??= []).push(id);
  return rows;
}

const CORNER = 8;

/** Down, across and down again, with round corners. */
export function edgePath(from: Place, to: Place): string {
  const [x1, y1] = [from.x + from.width / 2, from.y + from.height];
  const [x2, y2] = [to.x + to.width / 2, to.y];
  const across = x2 - x1;
  // With at least 16 between the two, the bend is 8 or more from either end, which leaves room for
  // both corners.
  if (y2 < y1 + 2 * CORNER) return sidewaysPath(from, to);
  if (Math.abs(across) < 1) return `M${x1} ${y1}V${y2}`;
  // The line goes across just below its start and then down at the middle of its target. That is
  // why `lineBeside` only has to keep the target's middle clear of the cards on the way. From y 58
  // to y 98 the bend is at 78.
  const bend = y1 + Math.min(20, (y2 - y1) / 2);
  // Less than 16 across, the two corners share what there is.
  const radius = Math.min(CORNER, Math.abs(across) / 2);
  const side = Math.sign(across) * radius;
  return (
    `M${x1} ${y1}V${bend - radius}Q${x1} ${bend} ${x1 + side} ${bend}` +
    `H${x2 - side}Q${x2} ${bend} ${x2} ${bend + radius}V${y2}`
  );
}

/** To a task that stands beside or above: out of one side, and in at the side that faces it. */
function sidewaysPath(from: Place, to: Place): string {
  const [y1, y2] = [from.y + from.height / 2, to.y + to.height / 2];
  const isLeft = to.x + to.width < from.x;
  const isRight = to.x > from.x + from.width;
  const x1 = isLeft ? from.x : from.x + from.width;
  const x2 = isRight ? to.x : to.x + to.width;
  // If one stands above the other, the line leaves and enters on the right, and bends 20 beyond
  // the one that reaches further.
  const bend = isLeft || isRight ? (x1 + x2) / 2 : Math.max(x1, x2) + GAP;
  return `M${x1} ${y1}H${bend}V${y2}H${x2}`;
}

export const DIRECTIONS: Readonly<Record<string, readonly [x: number, y: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/** What lies next in the direction of an arrow key: up and down in the same lane, across in the nearest row. */
export function neighbourOf(
  places: ReadonlyMap<string, Place>,
  stops: readonly Pick<FlowNode, 'id' | 'laneId'>[],
  id: string,
  key: string,
): string | null {
  const from = places.get(id);
  const lane = stops.find((stop) => stop.id === id)?.laneId;
  // Any other key has no direction, so nothing lies ahead and the answer is null.
  const [dx, dy] = DIRECTIONS[key] ?? [0, 0];
  let nearest: string | null = null;
  let least = Infinity;
  for (const stop of stops) {
    const to = places.get(stop.id);
    if (!from || !to || stop.id === id || (dy !== 0 && stop.laneId !== lane)) continue;
    const x = to.x + to.width / 2 - from.x - from.width / 2;
    const y = to.y + to.height / 2 - from.y - from.height / 2;
    const ahead = x * dx + y * dy;
    // Across, a difference in height counts three times: a stop 100 away in the same row costs
    // 100, while one 40 away and 30 lower costs 40 + 90 = 130 and loses.
    const distance = ahead + (dy === 0 ? 3 * Math.abs(y) : Math.abs(x));
    if (ahead <= 0 || distance >= least) continue;
    nearest = stop.id;
    least = distance;
  }
  return nearest;
}
