/*
 * Draws a workflow as lanes, lines and nodes at the places layoutFlow gives them, and lets the
 * user zoom, walk and open its tasks. Positions stay in unscaled pixels and one CSS transform
 * scales the whole drawing, so a zoom step leaves the layout alone. A task that gets focus reports
 * it to the canvas, which keeps that one task in the tab order; a click hands the task's id to the
 * caller.
 */
import { ArrowRight, Flag, Maximize, Minus, Plus, Undo2 } from 'lucide-react';
import { useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton } from '../../parts/button.tsx';
import { classes } from '../../parts/classes.ts';
import { PersonMark } from '../../parts/marks.tsx';
import { StatusIcon } from '../../parts/status.tsx';
import css from './canvas.module.css';
import type { Drawn, DrawnFlow } from './flow.ts';
import { edgePath, layoutFlow, neighbourOf, type Place } from './layout.ts';
import { stepGroup, type Step } from './steps.ts';

/**
 * Must stay in ascending order: zooming in takes the first larger entry, zooming out the last
 * smaller one.
 */
const ZOOMS = [0.5, 0.67, 0.8, 1, 1.25, 1.5];
/**
 * Unscaled pixels kept free above the steps when lanes have heads. It is added to the drawing's
 * height and is also the top offset of the steps, so both must use the same value.
 */
const HEAD = 42;

interface FlowCanvasProps {
  readonly label: string;
  readonly flow: DrawnFlow;
  /** The heads of the lanes; a drawing with one lane has none. */
  readonly heads?: ReadonlyMap<string, ReactNode>;
  /**
   * Compared with the id of a node's step, not with the id of the node, which can differ.
   */
  readonly openId: string | undefined;
  readonly onOpen: (taskId: string) => void;
}

/** The tasks of a workflow as they follow each other. Arrow keys go from one to the next. */
export function FlowCanvas({ label, flow, heads, openId, onOpen }: FlowCanvasProps) {
  const { t, numbers } = useTexts();
  const layout = useMemo(() => layoutFlow(flow), [flow]);
  const [zoom, setZoom] = useState(1);
  // The node id of the task focused last. It may outlive its node when the flow changes.
  const [chosen, setChosen] = useState<string | null>(null);
  const area = useRef<HTMLDivElement>(null);
  const tasks = flow.nodes.filter(({ kind }) => kind === 'task');
  // Falls back to the first task when nothing was chosen or the chosen one is gone, so the Tab key
  // can still enter the drawing. Undefined when there are no tasks.
  const active = tasks.find(({ id }) => id === chosen) ?? tasks[0];
  const top = heads ? HEAD : 0;
  const width = layout.width;
  const height = layout.height + top;
  const percent = new Intl.NumberFormat(numbers.resolvedOptions().locale, { style: 'percent' });

  // Goes to the next listed level even from a zoom that fit left in between: from 0.74, larger
  // gives 0.8 and smaller gives 0.67. The margin of 0.01 keeps a zoom that all but equals a level
  // from stepping to that same level. Past either end nothing is found and the zoom stays.
  const step = (by: number) => {
    const next = by > 0 ? ZOOMS.find((one) => one > zoom + 0.01) : ZOOMS.findLast((one) => one < zoom - 0.01);
    if (next !== undefined) setZoom(next);
  };
  const fit = () => {
    if (!area.current) return;
    const { clientWidth, clientHeight } = area.current;
    // The tighter side decides: an area of 800 by 600 and a drawing of 1000 by 1200 give 0.8 and
    // 0.5, so 0.5. A small drawing is not enlarged beyond 1, and a huge one stops at 0.25, which
    // is below the smallest listed level.
    setZoom(Math.max(0.25, Math.min(1, clientWidth / width, clientHeight / height)));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const from = (event.target as HTMLElement).closest<HTMLElement>('[data-node]')?.dataset['node'];
    // Keys pressed outside a task are ignored, and combinations with a modifier keep their usual
    // meaning.
    if (from === undefined || event.ctrlKey || event.metaKey || event.altKey) return;
    // Only tasks are accepted as neighbours, because the other kinds of node render no element
    // that could take the focus.
    const next = neighbourOf(layout.places, from, event.key, (id) => tasks.some((task) => task.id === id));
    if (next === null) return;
    // Comes after the search, so a key that leads nowhere can still scroll the area.
    event.preventDefault();
    // Ids are escaped because they stand inside a quoted selector. Focusing fires the task's
    // onFocus, which updates the chosen node, so the tab stop moves along without being set here.
    area.current?.querySelector<HTMLElement>(`[data-node="${CSS.escape(next)}"]`)?.focus();
  };
  return (
    <div className={css.canvas}>
      <div ref={area} className={css.area} role="group" aria-label={label} onKeyDown={onKeyDown}>
        <div className={css.sized} style={{ width: width * zoom, height: height * zoom }}>
          <div className={css.drawing} style={{ width, height, transform: `scale(${zoom})` }}>
            {layout.lanes.map((lane) => (
              <div key={lane.id} className={css.lane} style={{ left: lane.x, width: lane.width }}>
                {heads && <div className={css.head}>{heads.get(lane.id)}</div>}
              </div>
            ))}
            <div className={css.steps} style={{ top }}>
              <svg width={width} height={layout.height} aria-hidden="true">
                {flow.edges.map(({ id, from, to }) => {
                  // An edge is left out when either of its ends has no place.
                  const [start, end] = [layout.places.get(from), layout.places.get(to)];
                  return start && end && <path key={id} d={edgePath(start, end)} />;
                })}
              </svg>
              {flow.edges.map(({ id, to, label: name }) => {
                // The name of an edge sits 20 pixels above the node it leads to, starting from
                // that node's horizontal middle.
                const end = layout.places.get(to);
                return (
                  end &&
                  name && (
                    <span
                      key={id}
                      className={css.way}
                      style={{ left: end.x + end.width / 2, top: end.y - 20 }}
                    >
                      {name}
                    </span>
                  )
                );
              })}
              {flow.nodes.map((node) => {
                const place = layout.places.get(node.id);
                return (
                  place && (
                    <NodeMark
                      key={node.id}
                      node={node}
                      place={place}
                      open={node.kind === 'task' && node.step.id === openId}
                      tabIndex={node.id === active?.id ? 0 : -1}
                      onFocus={() => setChosen(node.id)}
                      onOpen={onOpen}
                    />
                  )
                );
              })}
            </div>
          </div>
        </div>
      </div>
      <div className={css.zoom} role="group" aria-label={t('workflows.zoom')}>
        <IconButton small label={t('workflows.smaller')} onClick={() => step(-1)}>
          <Minus size={14} strokeWidth={1.75} aria-hidden="true" />
        </IconButton>
        <Button small look="quiet" aria-label={t('workflows.usualSize')} onClick={() => setZoom(1)}>
          {percent.format(zoom)}
        </Button>
        <IconButton small label={t('workflows.larger')} onClick={() => step(1)}>
          <Plus size={14} strokeWidth={1.75} aria-hidden="true" />
        </IconButton>
        <IconButton small label={t('workflows.fit')} onClick={fit}>
          <Maximize size={14} strokeWidth={1.75} aria-hidden="true" />
        </IconButton>
      </div>
    </div>
  );
}

interface NodeMarkProps {
  readonly node: Drawn;
  readonly place: Place;
  readonly open: boolean;
  readonly tabIndex: number;
  readonly onFocus: () => void;
  readonly onOpen: (taskId: string) => void;
}

/**
 * Only a task becomes a button; the other kinds are plain spans and make no use of open, tabIndex
 * and the two callbacks.
 */
function NodeMark({ node, place, open, tabIndex, onFocus, onOpen }: NodeMarkProps) {
  const { t } = useTexts();
  const { x: left, y: top, width, height } = place;
  const style = { left, top, width, height };
  switch (node.kind) {
    case 'entry':
      return <span className={css.entry} style={style} />;
    case 'end':
      return (
        <span className={css.pill} style={style}>
          <Flag size={12} strokeWidth={2} aria-hidden="true" />
          <span>{t('workflowFlow.end')}</span>
        </span>
      );
    case 'move':
      return (
        <span className={css.pill} style={style} title={t('workflowFlow.moveTo', { state: node.stageName })}>
          {node.back && <Undo2 size={12} strokeWidth={2} aria-hidden="true" />}
          <span>{node.stageName}</span>
          {!node.back && <ArrowRight size={12} strokeWidth={2} aria-hidden="true" />}
        </span>
      );
    case 'task':
      return <TaskMark step={node.step} nodeId={node.id} {...{ style, open, tabIndex, onFocus, onOpen }} />;
  }
}

interface TaskMarkProps extends Omit<NodeMarkProps, 'node' | 'place'> {
  readonly step: Step;
  readonly nodeId: string;
  readonly style: Partial<Record<'left' | 'top' | 'width' | 'height', number>>;
}

/**
 * The group's name is given to the icon as its label, so the visible copy beside it is hidden from
 * screen readers to avoid hearing it twice. When the task is not open, aria-current is left out
 * altogether.
 */
function TaskMark({ step, nodeId, style, open, tabIndex, onFocus, onOpen }: TaskMarkProps) {
  const { t } = useTexts();
  const group = stepGroup(step);
  const label = t(`tasks.groups.${group}`);
  return (
    <button
      type="button"
      data-node={nodeId}
      tabIndex={tabIndex}
      aria-current={open || undefined}
      className={classes(css.task, open && css.open, group === 'done' && css.done)}
      style={style}
      title={step.title}
      onFocus={onFocus}
      onClick={() => onOpen(step.id)}
    >
      <span className={css.name}>{step.title}</span>
      <span className={css.state}>
        <StatusIcon status={group} size={14} label={label} />
        <span aria-hidden="true">{label}</span>
        <PersonMark person={step.owner} size={18} />
      </span>
    </button>
  );
}
