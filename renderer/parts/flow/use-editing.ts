/*
 * Turns drags and keys on the canvas into calls to the given `FlowEditing`, and shows what a drag
 * would do before it is done. `useDrag` tells what is held and where; `previewOf` draws that while
 * it lasts, and `drop` makes the edit at its end, finding the target with the same helpers. The
 * flow and the layout are only read here, and the one state kept besides the drag is the id of the
 * chosen line.
 */
import { useState, type KeyboardEvent, type PointerEvent, type RefObject } from 'react';
import { focusSoon } from '../focus.ts';
import type { DrawnFlow } from './drawing.ts';
import { GRID, lineAt, lineEndAt, portOffset, snap, type FlowEditing, type LineEnd } from './editing.ts';
import { DIRECTIONS, neighbourOf, type FlowLayout, type Position } from './layout.ts';
import { useDrag, type Drag } from './use-drag.ts';

interface EditingOptions {
  readonly editing: FlowEditing | undefined;
  readonly flow: DrawnFlow;
  readonly layout: FlowLayout;
  readonly inLanes: boolean;
  readonly zoom: number;
  readonly area: RefObject<HTMLElement | null>;
  readonly origin: RefObject<HTMLElement | null>;
}

/** What a drag would do if it ended now. */
interface Preview {
  readonly places?: FlowLayout['places'];
  /** The task that follows the pointer while its lines stay. */
  readonly carried?: { readonly id: string; readonly by: Position };
  readonly lineId?: string | undefined;
  readonly newLine?: string;
  /**
   * Null while a new line is held where it cannot end.
   */
  readonly end?: LineEnd | null;
}

/**
 * A multiple of the grid, so snapping does not swallow part of a step.
 */
const KEY_STEP = 3 * GRID;

/** Turns the mouse and the keys on a canvas into edits. */
export function useEditing({ editing, flow, layout, inLanes, zoom, area, origin }: EditingOptions) {
  const { drag, begin } = useDrag({ area, origin, zoom });
  const [chosenLineId, chooseLine] = useState<string | null>(null);
  // Looked up again at each render, so a line that has gone from the flow is no longer chosen.
  const chosenLine = flow.edges.find(({ id }) => id === chosenLineId);
  const focusTask = (id: string) =>
    focusSoon(() => area.current?.querySelector<HTMLElement>(`[data-node="${CSS.escape(id)}"]`));

  const endOf = ({ id, point }: Drag): LineEnd | null => {
    const end = lineEndAt(layout, point);
    return end && editing?.canConnect(id, end) ? end : null;
  };

  /** A drawing that nobody has arranged stands in the middle. Its tasks keep those places, so that nothing jumps. */
  const move = (id: string, by: Position) => {
    if (!area.current || !origin.current) return;
    const gap = origin.current.getBoundingClientRect().left - area.current.getBoundingClientRect().left;
    // How far the drawing is from the left edge of the area's content. Scrolling moves the origin
    // to the left, so that is added back, and the zoom is taken out: 240 on the screen at zoom 2
    // is 120 in the drawing.
    const indent = (gap + area.current.scrollLeft) / zoom;
    // All places are handed over and not just the moved one, since either all nodes have a
    // position or none.
    const positions = [...layout.places].map(([one, { x, y }]): [string, Position] => {
      const shift = one === id ? by : { x: 0, y: 0 };
      return [one, { x: snap(x + indent + shift.x), y: snap(y + shift.y) }];
    });
    editing?.place(new Map(positions));
  };

  const drop = (dropped: Drag) => {
    const { id, way, point } = dropped;
    // The first way out is 0, so only null stands for the task itself.
    if (way !== null) {
      const end = endOf(dropped);
      if (end) editing?.connect(id, way, end);
    } else if (inLanes) {
      const line = lineAt(flow, layout, id, point);
      if (line) editing?.insert(id, line);
    } else move(id, distanceOf(dropped));
    focusTask(id);
  };

  const previewOf = (held: Drag): Preview => {
    const { id, way, point } = held;
    const place = layout.places.get(id);
    const node = flow.nodes.find((one) => one.id === id);
    // Only tasks can be dragged, and only they have ways to count.
    if (!place || node?.kind !== 'task') return {};
    if (way !== null) {
      const x = place.x + place.width * portOffset(way, node.ways.length);
      return { newLine: `M${x} ${place.y + place.height}L${point.x} ${point.y}`, end: endOf(held) };
    }
    const by = distanceOf(held);
    if (inLanes) return { carried: { id, by }, lineId: lineAt(flow, layout, id, point)?.id };
    // A copy, because the layout's own places must stay as they are until the drop.
    return { places: new Map(layout.places).set(id, { ...place, x: place.x + by.x, y: place.y + by.y }) };
  };

  const remove = (id: string) => {
    const stops = flow.nodes.filter(({ kind }) => kind === 'task');
    // Asked before the removal, while the task still has a place to look from.
    const near = Object.keys(DIRECTIONS).map((key) => neighbourOf(layout.places, stops, id, key));
    // The directions are listed left, right, up, down, so the focus goes to the task below if
    // there is one, then above, then right, then left.
    const next = near.findLast((one) => one !== null);
    editing?.remove(id);
    if (next) focusTask(next);
    else area.current?.focus();
  };

  /** Returns whether the key was one of the editor's. */
  const onKeyDown = (event: KeyboardEvent, id: string | undefined): boolean => {
    if (!editing) return false;
    const { key, shiftKey } = event;
    // Arrows without Shift are not the editor's and are left to the caller.
    const direction = shiftKey ? DIRECTIONS[key] : undefined;
    const isDelete = key === 'Delete' || key === 'Backspace';
    if ((event.ctrlKey || event.metaKey) && key === 'z') editing.undo();
    else if (isDelete && id === undefined && chosenLine) editing.disconnect(chosenLine);
    // A key that is held must not take one task after the other.
    else if (isDelete && id !== undefined && !event.repeat) remove(id);
    else if (direction && id !== undefined) {
      if (inLanes) editing.shift(id, key);
      else move(id, { x: direction[0] * KEY_STEP, y: direction[1] * KEY_STEP });
      focusTask(id);
    } else return false;
    return true;
  };

  const onPointerDown = (event: PointerEvent) => {
    if (!editing) return;
    // Pressing anywhere but on a line drops the choice.
    chooseLine((event.target as HTMLElement).dataset['line'] ?? null);
    // The drag keeps this render's `drop` until it ends, and with it the flow and the layout of
    // the moment it began.
    begin(event, drop);
  };

  const preview: Preview = drag ? previewOf(drag) : { lineId: chosenLine?.id };
  return { preview, isDragging: drag !== null, onPointerDown, onKeyDown };
}

function distanceOf({ start, point }: Drag): Position {
  return { x: point.x - start.x, y: point.y - start.y };
}
