import type { BuildRoute } from '../../../main/contracts/boards/build-overview.ts';

/** The measures of one stage on the map. */
export const STAGE = { width: 136, height: 64, gap: 72 } as const;

const LANE = 22;
const CORNER = 8;
const HEAD = 4;

interface RouteLine {
  readonly key: string;
  readonly path: string;
  /** The point of the arrow. */
  readonly head: string;
  readonly label: string | null;
  /** The middle of the label. */
  readonly x: number;
  readonly y: number;
  /** How long the label may be. */
  readonly room: number;
}

interface Drawing {
  readonly lines: readonly RouteLine[];
  readonly width: number;
  readonly height: number;
}

/** Straight to the next stage; every other way goes below the stages, each in a lane that is free there. */
export function routeLines(stageIds: readonly string[], routes: readonly BuildRoute[]): Drawing {
  const step = STAGE.width + STAGE.gap;
  const lanes: (readonly [from: number, to: number])[][] = [];
  const lines = routes.flatMap(({ from, to, label }): readonly RouteLine[] => {
    const [start, end] = [stageIds.indexOf(from), stageIds.indexOf(to)];
    if (start < 0 || end < 0 || start === end) return [];
    const key = `${from}>${to}`;
    if (end === start + 1) {
      const [x1, x2, y] = [start * step + STAGE.width, end * step, STAGE.height / 2];
      const [path, head] = [`M${x1} ${y}H${x2}`, arrow(x2, y, 'right')];
      return [{ key, path, head, label, x: (x1 + x2) / 2, y: y - 9, room: STAGE.gap - 4 }];
    }
    const span = [Math.min(start, end), Math.max(start, end)] as const;
    const isFree = (taken: (typeof lanes)[number]) =>
      taken.every(([left, right]) => right <= span[0] || left >= span[1]);
    let lane = lanes.findIndex(isFree);
    if (lane < 0) lane = lanes.push([]) - 1;
    lanes[lane]!.push(span);
    // Ways that leave a stage and those that come in do not lie on each other.
    const x1 = start * step + STAGE.width * (end > start ? 0.7 : 0.3);
    const x2 = end * step + STAGE.width * (end > start ? 0.3 : 0.7);
    const y = STAGE.height + LANE * (lane + 1);
    const side = Math.sign(x2 - x1) * CORNER;
    const path =
      `M${x1} ${STAGE.height}V${y - CORNER}Q${x1} ${y} ${x1 + side} ${y}` +
      `H${x2 - side}Q${x2} ${y} ${x2} ${y - CORNER}V${STAGE.height}`;
    return [
      {
        key,
        path,
        head: arrow(x2, STAGE.height, 'up'),
        label,
        x: (x1 + x2) / 2,
        y,
        room: Math.abs(x2 - x1) - 32,
      },
    ];
  });
  const width = Math.max(0, stageIds.length * step - STAGE.gap);
  const below = lanes.length === 0 ? 0 : LANE * lanes.length + CORNER;
  return { lines, width, height: STAGE.height + below };
}

function arrow(x: number, y: number, direction: 'right' | 'up'): string {
  return direction === 'right'
    ? `M${x - HEAD} ${y - HEAD}L${x} ${y}L${x - HEAD} ${y + HEAD}`
    : `M${x - HEAD} ${y + HEAD}L${x} ${y}L${x + HEAD} ${y + HEAD}`;
}
