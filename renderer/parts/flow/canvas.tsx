/*
 * Draws a flow as cards, points and lines on an area that scrolls and scales, in lanes or without
 * them. `layoutFlow` gives each drawing its places, and while something is edited the preview of
 * `useEditing` can put others in their stead and add a carried card or a new line. Keys go to the
 * editor first, and those it does not take move the focus between the tasks. Cards, lines and
 * points are memoized, so a change of the preview or the focus redraws only those whose props have
 * changed.
 */
import { ArrowRight, Flag, Undo2 } from 'lucide-react';
import { memo, useEffect, useId, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import type { Translate } from '../../i18n/texts.ts';
import { classes } from '../classes.ts';
import css from './canvas.module.css';
import type { Drawn, DrawnFlow } from './drawing.ts';
import { portOffset, type FlowEditing } from './editing.ts';
import {
  edgePath,
  layoutFlow,
  NAMED_ROW_GAP,
  neighbourOf,
  type FlowLayout,
  type Place,
  type Position,
} from './layout.ts';
import { useEditing } from './use-editing.ts';
import { Zoom } from './zoom.tsx';

/**
 * Height of the lanes' heads in px; the steps begin below them.
 */
const HEAD = 42;
/** The lanes reach down to it. */
const SCROLL_BAR = 10;
/** What the buttons at the lower edge cover; the last tasks scroll up from behind them. */
const TOOLS = 58;

/** What a task of the drawing says about itself. */
export interface TaskFace {
  readonly name: string;
  /** The name as it is drawn, where that is more than text. */
  readonly marked?: ReactNode;
  /** The second line. */
  readonly state: ReactNode;
  readonly look?: 'done' | 'untitled' | undefined;
}

interface FlowCanvasProps<Task> {
  readonly label: string;
  readonly flow: DrawnFlow;
  /** By the nodes that stand for them. */
  readonly tasks: ReadonlyMap<string, Task>;
  /** One and the same function for each picture, like `onOpen`: a card is drawn anew only when its own task changes. */
  readonly face: (task: Task, t: Translate) => TaskFace;
  /** The heads of the lanes; a drawing with one lane has none. */
  readonly heads: ReadonlyMap<string, ReactNode> | null;
  /**
   * Its card is marked as the current one and scrolled into view; null when none is open.
   */
  readonly openId: string | null;
  readonly onOpen: (nodeId: string) => void;
  /** Beside the controls of the size. */
  readonly tools?: ReactNode;
  readonly editing?: FlowEditing | undefined;
}

/** Tasks as they follow each other. Arrow keys go from one to the next. */
export function FlowCanvas<Task>(props: FlowCanvasProps<Task>) {
  const { label, flow, tasks, face, heads, openId, onOpen, tools, editing } = props;
  // Goes by the identity of `flow`: the same object keeps its layout through zooming and focusing,
  // while a new one with equal content is laid out again.
  const layout = useMemo(() => layoutFlow(flow), [flow]);
  const [zoom, setZoom] = useState(1);
  const [chosen, setChosen] = useState<string | null>(null);
  const area = useRef<HTMLDivElement>(null);
  const stops = useMemo(() => flow.nodes.filter(({ kind }) => kind === 'task'), [flow]);
  // The one card that Tab reaches: the one focused last, else the open one, else the first. An id
  // that is no longer among the tasks is passed over, as otherwise no card might have the tab
  // index 0.
  const active = [chosen, openId].find((id) => stops.some((stop) => stop.id === id)) ?? stops[0]?.id;
  const top = heads ? HEAD : 0;
  const { width } = layout;
  const height = layout.height + top;
  const origin = useRef<HTMLDivElement>(null);
  const helpId = useId();
  const editor = useEditing({ editing, flow, layout, inLanes: heads !== null, zoom, area, origin });
  // Without places in the preview the layout's own are drawn. The arrow keys go by `layout.places`
  // in either case.
  const { places = layout.places, carried, lineId, newLine, end } = editor.preview;
  // `end` can name a node or a lane, and whichever it names is highlighted as the target.
  const endNode = end && 'nodeId' in end ? end.nodeId : null;
  const endLane = end && 'laneId' in end ? end.laneId : null;
  // The nodes that some line leads to. A task that is not among them is shown as unreached, but
  // only while a drawing with lanes is edited.
  const reached = useMemo(() => new Set(flow.edges.map(({ to }) => to)), [flow]);
  // The first node answers for the whole flow: if it has a position, the drawing is not centred.
  const isCentred = !heads && !flow.nodes[0]?.position;
  // The id is escaped, as it may hold characters that would end the quoted part of the selector.
  const taskElement = (id: string) =>
    area.current?.querySelector<HTMLElement>(`[data-node="${CSS.escape(id)}"]`);
  // The panel that opens beside the canvas may take the task's place.
  useEffect(() => {
    // The card is found by `aria-current`, which the rendering before this effect has set. With
    // nothing open there is nothing to scroll to.
    area.current?.querySelector('[aria-current]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [openId]);

  const fit = () => {
    if (!area.current) return;
    const { clientWidth, clientHeight } = area.current;
    // Never enlarges, and stops at a quarter. In an area of 800 by 658, a drawing of 1600 by 900
    // gets 0.5 from its width and (658 - 58) / 900 = 0.67 from its height, so 0.5 is taken. The
    // room for the tools is subtracted first because they do not scale.
    setZoom(Math.max(0.25, Math.min(1, clientWidth / width, (clientHeight - TOOLS) / height)));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // Undefined when the focus is on the area itself. The editor may still take such a key, but
    // there is no task to go on from.
    const from = (event.target as HTMLElement).closest<HTMLElement>('[data-node]')?.dataset['node'];
    // What the editor takes must end here, or one key would both edit and move the focus.
    if (editor.onKeyDown(event, from)) {
      event.preventDefault();
      return;
    }
    // With a modifier the key is left to the browser, such as Alt with ArrowLeft for going back.
    if (from === undefined || event.ctrlKey || event.metaKey || event.altKey) return;
    const next = neighbourOf(layout.places, stops, from, event.key);
    // Without a neighbour the key keeps its usual effect, such as scrolling.
    if (next === null) return;
    event.preventDefault();
    // The card reports the focus through `onFocus`, and so becomes the one that Tab reaches.
    taskElement(next)?.focus();
  };
  // Divided by the zoom because the drawing is scaled afterwards: at 0.5 it has to be twice as
  // high as the visible area to fill it. `TOOLS / zoom` below follows the same rule, 116 px that
  // shrink to 58. The box around the drawing gets the scaled size, since a transform leaves the
  // layout size as it was.
  const minHeight = `calc((100cqh - ${SCROLL_BAR}px) / ${zoom})`;
  return (
    <div className={css.canvas}>
      <div
        ref={area}
        className={classes(css.area, editing && css.editing, editor.isDragging && css.dragging)}
        role="group"
        aria-label={label}
        {...(editing && { tabIndex: -1, 'aria-describedby': helpId })}
        onKeyDown={onKeyDown}
        onPointerDown={editor.onPointerDown}
      >
        <div
          className={isCentred ? css.alone : undefined}
          style={{ width: width * zoom, height: height * zoom + TOOLS }}
        >
          <div
            className={css.drawing}
            style={{ width, height: height + TOOLS / zoom, minHeight, transform: `scale(${zoom})` }}
          >
            {heads &&
              layout.lanes.map((lane) => (
                <div
                  key={lane.id}
                  className={classes(css.lane, lane.id === endLane && css.target)}
                  style={{ left: lane.x, width: lane.width }}
                >
                  <div className={css.head}>{heads.get(lane.id)}</div>
                </div>
              ))}
            <div ref={origin} className={css.steps} style={{ top }}>
              <Lines
                flow={flow}
                places={places}
                markedId={lineId}
                directed={!heads}
                selectable={editing !== undefined && !heads}
              />
              {flow.nodes.map((node) => {
                const { id } = node;
                const place = places.get(id);
                // A node without a place is left out, as are the lines that touch it.
                if (!place) return null;
                if (node.kind !== 'task')
                  return <Point key={id} node={node} place={place} isTarget={id === endNode} />;
                // A node whose task is not in the map gets no card, though its lines are still
                // drawn.
                const task = tasks.get(id);
                return (
                  task && (
                    <TaskCard
                      key={id}
                      id={id}
                      task={task}
                      face={face}
                      place={place}
                      open={id === openId}
                      ways={editing ? node.ways : null}
                      isTarget={id === endNode}
                      isUnreached={editing !== undefined && heads !== null && !reached.has(id)}
                      carriedBy={carried?.id === id ? carried.by : null}
                      tabIndex={id === active ? 0 : -1}
                      onFocus={setChosen}
                      onOpen={onOpen}
                    />
                  )
                );
              })}
              {newLine && (
                <svg aria-hidden="true">
                  <path d={newLine} className={css.newLine} />
                </svg>
              )}
            </div>
          </div>
        </div>
      </div>
      <div className={css.tools}>
        <Zoom zoom={zoom} onZoom={setZoom} onFit={fit} />
        {tools}
      </div>
      {editing && (
        <p id={helpId} hidden>
          {editing.help}
        </p>
      )}
    </div>
  );
}

/**
 * In px of the unscaled drawing; the transform around it scales everything at once.
 */
const styleOf = ({ x: left, y: top, width, height }: Place) => ({ left, top, width, height });

interface TaskCardProps<Task> {
  readonly id: string;
  readonly task: Task;
  readonly face: FlowCanvasProps<Task>['face'];
  readonly place: Place;
  readonly open: boolean;
  /** Each gets a handle from which a line is drawn. */
  readonly ways: readonly string[] | null;
  readonly isTarget: boolean;
  readonly isUnreached: boolean;
  /**
   * How far the card is from its place while it is carried, in px. It is applied as a `translate`
   * on top of the place, which stays unchanged.
   */
  readonly carriedBy: Position | null;
  readonly tabIndex: number;
  readonly onFocus: (id: string) => void;
  readonly onOpen: (id: string) => void;
}

/**
 * A task as one button, found again by its `data-node`. The handles inside it are for the pointer
 * alone and hidden from screen readers; `data-port` counts them from 0 in the order of `ways`.
 */
function PlainTaskCard<Task>(props: TaskCardProps<Task>) {
  const { id, task, face, place, open, ways, isTarget, isUnreached, carriedBy, tabIndex, onFocus, onOpen } =
    props;
  const { t } = useTexts();
  // The plain name also serves as the tooltip, which cannot show the `marked` one where that is
  // more than text.
  const { name, marked = name, state, look } = face(task, t);
  return (
    <button
      type="button"
      data-node={id}
      tabIndex={tabIndex}
      aria-current={open || undefined}
      className={classes(
        css.task,
        open && css.open,
        look && css[look],
        isUnreached && css.unreached,
        isTarget && css.target,
        carriedBy && css.carried,
      )}
      style={{ ...styleOf(place), translate: carriedBy ? `${carriedBy.x}px ${carriedBy.y}px` : undefined }}
      title={name}
      onFocus={() => onFocus(id)}
      onClick={() => onOpen(id)}
    >
      <span className={css.name}>{marked}</span>
      <span className={css.state}>{isUnreached ? t('templates.unreached') : state}</span>
      {ways?.map((way, index) => (
        <span
          key={index}
          aria-hidden="true"
          data-port={index}
          title={way || t('templates.dragToConnect')}
          className={css.port}
          style={{ left: `${100 * portOffset(index, ways.length)}%` }}
        />
      ))}
    </button>
  );
}
/**
 * `memo` loses the type parameter of a generic component; the assertion brings it back, so `task`
 * and `face` are still checked against each other.
 */
const TaskCard = memo(PlainTaskCard) as typeof PlainTaskCard;

interface LinesProps {
  readonly flow: DrawnFlow;
  readonly places: FlowLayout['places'];
  readonly markedId: string | undefined;
  /** With arrowheads, since the work need not run downwards. */
  readonly directed: boolean;
  /**
   * Lays a second path over each line that carries its id in `data-line`.
   */
  readonly selectable: boolean;
}

const Lines = memo(function Lines({ flow: { edges }, places, markedId, directed, selectable }: LinesProps) {
  // `url(#…)` is looked up in the whole document, so two drawings in one page need different ids
  // for their markers.
  const arrowId = useId();
  return (
    <>
      <svg aria-hidden="true">
        <marker id={arrowId} viewBox="-6 -4 8 8" markerWidth={6} markerHeight={6} orient="auto">
          <path d="M-5 -3.5L0 0L-5 3.5" stroke="context-stroke" />
        </marker>
        {edges.map(({ id, from, to }) => {
          const [start, end] = [places.get(from), places.get(to)];
          if (!start || !end) return null;
          const path = edgePath(start, end);
          return (
            <g key={id} className={id === markedId ? css.marked : undefined}>
              <path d={path} markerEnd={directed ? `url(#${arrowId})` : undefined} />
              {selectable && <path d={path} data-line={id} className={css.reach} />}
            </g>
          );
        })}
      </svg>
      {edges.map(({ id, from, to, label }) => {
        const [start, end] = [places.get(from), places.get(to)];
        // A line without a label, or with an empty one, is drawn without a name.
        if (!start || !end || !label) return null;
        // Above the place where other lines may join a long one.
        const top = Math.min(end.y, start.y + start.height + NAMED_ROW_GAP) - 20;
        // The name stands over the middle of the target, so the names of lines that part from one
        // card lie apart as their targets do. On a short line it is 20 px above the target; on a
        // long one it stays near the start.
        return (
          <span key={id} className={css.way} style={{ left: end.x + end.width / 2, top }}>
            {label}
          </span>
        );
      })}
    </>
  );
});

interface PointProps {
  readonly node: Drawn;
  readonly place: Place;
  readonly isTarget: boolean;
}

/**
 * Draws the nodes that are not tasks. They take no focus, so the arrow keys pass them over.
 */
const Point = memo(function Point({ node, place, isTarget }: PointProps) {
  const pill = classes(css.pill, isTarget && css.target);
  const { t } = useTexts();
  const style = styleOf(place);
  if (node.kind === 'entry') return <span className={css.entry} style={style} />;
  // Whatever is neither an entry nor a move is drawn as the end. The check also narrows the type,
  // so that `stageName` and `limit` can be read below.
  if (node.kind !== 'move') {
    return (
      <span className={pill} style={style}>
        <Flag size={12} strokeWidth={2} aria-hidden="true" />
        <span>{t('workflowFlow.end')}</span>
      </span>
    );
  }
  // With a limit the arrow back stands before the name and the count after it; without one a
  // single arrow follows the name. The limit is compared with null, so 0 would still be shown as a
  // count.
  const { stageName, limit } = node;
  return (
    <span className={pill} style={style} title={t('workflowFlow.moveTo', { state: stageName })}>
      {limit !== null && <Undo2 size={12} strokeWidth={2} aria-hidden="true" />}
      <span>{stageName}</span>
      {limit === null ? (
        <ArrowRight size={12} strokeWidth={2} aria-hidden="true" />
      ) : (
        <span className={css.limit}>{t('workflows.times', { limit })}</span>
      )}
    </span>
  );
});
