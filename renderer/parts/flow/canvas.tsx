import { ArrowRight, Flag, Maximize, Minus, Plus, Undo2 } from 'lucide-react';
import { memo, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import type { Translate } from '../../i18n/texts.ts';
import { Button, IconButton } from '../button.tsx';
import { classes } from '../classes.ts';
import css from './canvas.module.css';
import type { Drawn, DrawnFlow } from './drawing.ts';
import { edgePath, layoutFlow, neighbourOf, type FlowLayout, type Place } from './layout.ts';

const ZOOMS = [0.5, 0.67, 0.8, 1, 1.25, 1.5];
const HEAD = 42;
/** The lanes reach down to it. */
const SCROLL_BAR = 10;

/** What a task of the drawing says about itself. */
export interface TaskFace {
  readonly name: string;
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
  readonly openId: string | null;
  readonly onOpen: (nodeId: string) => void;
  /** Beside the controls of the size. */
  readonly tools?: ReactNode;
}

/** Tasks as they follow each other. Arrow keys go from one to the next. */
export function FlowCanvas<Task>(props: FlowCanvasProps<Task>) {
  const { label, flow, tasks, face, heads, openId, onOpen, tools } = props;
  const layout = useMemo(() => layoutFlow(flow), [flow]);
  const [zoom, setZoom] = useState(1);
  const [chosen, setChosen] = useState<string | null>(null);
  const area = useRef<HTMLDivElement>(null);
  const stops = useMemo(() => flow.nodes.filter(({ kind }) => kind === 'task'), [flow]);
  const active = [chosen, openId].find((id) => stops.some((stop) => stop.id === id)) ?? stops[0]?.id;
  const top = heads ? HEAD : 0;
  const { width } = layout;
  const height = layout.height + top;

  const fit = () => {
    if (!area.current) return;
    const { clientWidth, clientHeight } = area.current;
    setZoom(Math.max(0.25, Math.min(1, clientWidth / width, clientHeight / height)));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const from = (event.target as HTMLElement).closest<HTMLElement>('[data-node]')?.dataset['node'];
    if (from === undefined || event.ctrlKey || event.metaKey || event.altKey) return;
    const next = neighbourOf(layout.places, stops, from, event.key);
    if (next === null) return;
    event.preventDefault();
    area.current?.querySelector<HTMLElement>(`[data-node="${CSS.escape(next)}"]`)?.focus();
  };
  const minHeight = `calc((100cqh - ${SCROLL_BAR}px) / ${zoom})`;
  return (
    <div className={css.canvas}>
      <div ref={area} className={css.area} role="group" aria-label={label} onKeyDown={onKeyDown}>
        <div className={heads ? undefined : css.alone} style={{ width: width * zoom, height: height * zoom }}>
          <div className={css.drawing} style={{ width, height, minHeight, transform: `scale(${zoom})` }}>
            {heads &&
              layout.lanes.map((lane) => (
                <div key={lane.id} className={css.lane} style={{ left: lane.x, width: lane.width }}>
                  <div className={css.head}>{heads.get(lane.id)}</div>
                </div>
              ))}
            <div className={css.steps} style={{ top }}>
              <Lines flow={flow} layout={layout} />
              {flow.nodes.map((node) => {
                const { id, kind } = node;
                const place = layout.places.get(id);
                if (!place) return null;
                if (kind !== 'task') return <Point key={id} node={node} place={place} />;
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
                      tabIndex={id === active ? 0 : -1}
                      onFocus={setChosen}
                      onOpen={onOpen}
                    />
                  )
                );
              })}
            </div>
          </div>
        </div>
      </div>
      <div className={css.tools}>
        <Zoom zoom={zoom} onZoom={setZoom} onFit={fit} />
        {tools}
      </div>
    </div>
  );
}

const styleOf = ({ x: left, y: top, width, height }: Place) => ({ left, top, width, height });

interface TaskCardProps<Task> {
  readonly id: string;
  readonly task: Task;
  readonly face: FlowCanvasProps<Task>['face'];
  readonly place: Place;
  readonly open: boolean;
  readonly tabIndex: number;
  readonly onFocus: (id: string) => void;
  readonly onOpen: (id: string) => void;
}

function PlainTaskCard<Task>(props: TaskCardProps<Task>) {
  const { id, task, face, place, open, tabIndex, onFocus, onOpen } = props;
  const { t } = useTexts();
  const { name, state, look } = face(task, t);
  return (
    <button
      type="button"
      data-node={id}
      tabIndex={tabIndex}
      aria-current={open || undefined}
      className={classes(css.task, open && css.open, look && css[look])}
      style={styleOf(place)}
      title={name}
      onFocus={() => onFocus(id)}
      onClick={() => onOpen(id)}
    >
      <span className={css.name}>{name}</span>
      <span className={css.state}>{state}</span>
    </button>
  );
}
const TaskCard = memo(PlainTaskCard) as typeof PlainTaskCard;

interface LinesProps {
  readonly flow: DrawnFlow;
  readonly layout: FlowLayout;
}

const Lines = memo(function Lines({ flow: { edges }, layout: { width, height, places } }: LinesProps) {
  return (
    <>
      <svg width={width} height={height} aria-hidden="true">
        {edges.map(({ id, from, to }) => {
          const [start, end] = [places.get(from), places.get(to)];
          return start && end && <path key={id} d={edgePath(start, end)} />;
        })}
      </svg>
      {edges.map(({ id, to, label }) => {
        const end = places.get(to);
        return (
          end &&
          label && (
            <span key={id} className={css.way} style={{ left: end.x + end.width / 2, top: end.y - 20 }}>
              {label}
            </span>
          )
        );
      })}
    </>
  );
});

const Point = memo(function Point({ node, place }: { readonly node: Drawn; readonly place: Place }) {
  const { t } = useTexts();
  const style = styleOf(place);
  if (node.kind === 'entry') return <span className={css.entry} style={style} />;
  if (node.kind !== 'move') {
    return (
      <span className={css.pill} style={style}>
        <Flag size={12} strokeWidth={2} aria-hidden="true" />
        <span>{t('workflowFlow.end')}</span>
      </span>
    );
  }
  const { stageName, limit } = node;
  return (
    <span className={css.pill} style={style} title={t('workflowFlow.moveTo', { state: stageName })}>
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

interface ZoomProps {
  readonly zoom: number;
  readonly onZoom: (zoom: number) => void;
  readonly onFit: () => void;
}

function Zoom({ zoom, onZoom, onFit }: ZoomProps) {
  const { t, locale } = useTexts();
  const percent = new Intl.NumberFormat(locale, { style: 'percent' }).format(zoom);
  const smaller = ZOOMS.findLast((one) => one < zoom - 0.01);
  const larger = ZOOMS.find((one) => one > zoom + 0.01);
  return (
    <div className={css.zoom} role="group" aria-label={t('workflows.zoom')}>
      <IconButton small label={t('workflows.smaller')} off={!smaller} onClick={() => onZoom(smaller ?? zoom)}>
        <Minus size={14} strokeWidth={1.75} aria-hidden="true" />
      </IconButton>
      <Button
        small
        look="quiet"
        aria-label={`${percent}, ${t('workflows.usualSize')}`}
        onClick={() => onZoom(1)}
      >
        {percent}
      </Button>
      <IconButton small label={t('workflows.larger')} off={!larger} onClick={() => onZoom(larger ?? zoom)}>
        <Plus size={14} strokeWidth={1.75} aria-hidden="true" />
      </IconButton>
      <IconButton small label={t('workflows.fit')} onClick={onFit}>
        <Maximize size={14} strokeWidth={1.75} aria-hidden="true" />
      </IconButton>
    </div>
  );
}
