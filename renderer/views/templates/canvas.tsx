/*
 * Draws the tasks of a template on a canvas that can be zoomed and walked through with the
 * keyboard. The flow is laid out once into places, and the lines, the points between tasks and the
 * cards are all drawn from these. The canvas itself keeps the zoom and the card that last had
 * focus, while the open task belongs to the caller and comes in through openId. Lines, points and
 * cards are memoised, so a change of zoom or focus does not draw all of them again.
 */
import { ArrowRight, Flag, Maximize, Minus, Plus, Undo2, UserRound } from 'lucide-react';
import { memo, useMemo, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton } from '../../parts/button.tsx';
import { classes } from '../../parts/classes.ts';
import { AgentMark } from '../../parts/marks.tsx';
import css from '../workflows/canvas.module.css';
import { edgePath, layoutFlow, neighbourOf, type FlowLayout, type Place } from '../workflows/layout.ts';
import type { Step } from './content.ts';
import type { Drawn, DrawnFlow } from './flow.ts';
import own from './canvas.module.css';

const ZOOMS = [0.5, 0.67, 0.8, 1, 1.25, 1.5];
/**
 * Height kept free above the tasks for the heads of the lanes, in pixels before zooming.
 */
const HEAD = 42;

interface TemplateCanvasProps {
  readonly label: string;
  readonly flow: DrawnFlow;
  readonly steps: ReadonlyMap<string, Step>;
  /**
   * By the id of the lane. Null draws the tasks without lanes and without the space above them.
   */
  readonly heads: ReadonlyMap<string, ReactNode> | null;
  readonly openId: string | null;
  /**
   * Handed to every card as it is; a new function on each render would make all cards draw again.
   */
  readonly onOpen: (stepId: string) => void;
  /** Beside the controls of the size. */
  readonly tools: ReactNode;
}

/** The tasks of a template as they follow each other. Arrow keys go from one to the next. */
export function TemplateCanvas({ label, flow, steps, heads, openId, onOpen, tools }: TemplateCanvasProps) {
  const { t, locale } = useTexts();
  // The places stay the same objects until the flow changes, which is what lets the memoised parts
  // skip a render.
  const layout = useMemo(() => layoutFlow(flow), [flow]);
  const [zoom, setZoom] = useState(1);
  const [chosen, setChosen] = useState<string | null>(null);
  const area = useRef<HTMLDivElement>(null);
  const tasks = useMemo(() => flow.nodes.filter(({ kind }) => kind === 'task'), [flow]);
  // Exactly one card should be in the tab order. The card that last had focus counts only while
  // its step exists; after a removal the open task takes over, or else the first one, so that Tab
  // still finds a way in.
  const active = steps.has(chosen ?? '') ? chosen : (openId ?? tasks[0]?.id);
  const top = heads ? HEAD : 0;
  const { width } = layout;
  const height = layout.height + top;

  const step = (by: number) => {
    // After fit the zoom may lie between two sizes: from 0.9 the next are 1 and 0.8. The margin of
    // 0.01 keeps a size that is practically the current one from being picked. Past the last size
    // nothing is found and the zoom stays.
    const next = by > 0 ? ZOOMS.find((one) => one > zoom + 0.01) : ZOOMS.findLast((one) => one < zoom - 0.01);
    if (next !== undefined) setZoom(next);
  };
  const fit = () => {
    if (!area.current) return;
    const { clientWidth, clientHeight } = area.current;
    // Never enlarges, and stops at 0.25, which is below the smallest size of the buttons. An area
    // of 600 by 400 and a drawing of 1200 by 500 give 0.5, the smaller of 0.5 and 0.8.
    setZoom(Math.max(0.25, Math.min(1, clientWidth / width, clientHeight / height)));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const from = (event.target as HTMLElement).closest<HTMLElement>('[data-node]')?.dataset['node'];
    // Only cards carry data-node, so keys pressed in the head of a lane are left alone, as are
    // combinations with Ctrl, Meta or Alt.
    if (from === undefined || event.ctrlKey || event.metaKey || event.altKey) return;
    const next = neighbourOf(layout.places, tasks, from, event.key);
    if (next === null) return;
    // Stopped only once there is a task to go to; any other key keeps its usual effect.
    event.preventDefault();
    // Focusing the card calls its onFocus, which makes it the chosen one, so the tab order follows
    // the arrow keys. The id is escaped because it becomes part of a selector.
    area.current?.querySelector<HTMLElement>(`[data-node="${CSS.escape(next)}"]`)?.focus();
  };
  // A scale transform does not change the space an element takes up, so the box around the drawing
  // gets the zoomed size: 1000 wide at 0.5 takes 500, and the scrolling fits. The least height is
  // divided by the zoom for the same reason, so that the drawing still fills the area when small.
  return (
    <div className={css.canvas}>
      <div ref={area} className={css.area} role="group" aria-label={label} onKeyDown={onKeyDown}>
        <div className={heads ? undefined : css.alone} style={{ width: width * zoom, height: height * zoom }}>
          <div
            className={css.drawing}
            style={{ width, height, minHeight: `calc(100cqh / ${zoom})`, transform: `scale(${zoom})` }}
          >
            {heads &&
              layout.lanes.map((lane) => (
                <div key={lane.id} className={css.lane} style={{ left: lane.x, width: lane.width }}>
                  <div className={css.head}>{heads.get(lane.id)}</div>
                </div>
              ))}
            <div className={css.steps} style={{ top }}>
              <Lines flow={flow} layout={layout} />
              {flow.nodes.map((node) => {
                const place = layout.places.get(node.id);
                // A point without a place in the layout is left out, and so is a task whose step
                // is not in the map.
                if (!place) return null;
                const task = node.kind === 'task' ? steps.get(node.id) : undefined;
                if (node.kind !== 'task') return <Point key={node.id} node={node} place={place} />;
                return (
                  task && (
                    <StepCard
                      key={node.id}
                      step={task}
                      place={place}
                      open={node.id === openId}
                      tabIndex={node.id === active ? 0 : -1}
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
      <div className={own.tools}>
        <div className={own.group} role="group" aria-label={t('workflows.zoom')}>
          <IconButton small label={t('workflows.smaller')} onClick={() => step(-1)}>
            <Minus size={14} strokeWidth={1.75} aria-hidden="true" />
          </IconButton>
          <Button small look="quiet" aria-label={t('workflows.usualSize')} onClick={() => setZoom(1)}>
            {new Intl.NumberFormat(locale, { style: 'percent' }).format(zoom)}
          </Button>
          <IconButton small label={t('workflows.larger')} onClick={() => step(1)}>
            <Plus size={14} strokeWidth={1.75} aria-hidden="true" />
          </IconButton>
          <IconButton small label={t('workflows.fit')} onClick={fit}>
            <Maximize size={14} strokeWidth={1.75} aria-hidden="true" />
          </IconButton>
        </div>
        {tools}
      </div>
    </div>
  );
}

interface LinesProps {
  readonly flow: DrawnFlow;
  readonly layout: FlowLayout;
}

/**
 * Depends on the flow and its layout alone. The lines go into one drawing hidden from screen
 * readers; the names of the ways are ordinary text above it.
 */
const Lines = memo(function Lines({ flow, layout: { width, height, places } }: LinesProps) {
  return (
    <>
      <svg width={width} height={height} aria-hidden="true">
        {flow.edges.map(({ id, from, to }) => {
          const [start, end] = [places.get(from), places.get(to)];
          // A line is drawn only when both its ends have a place.
          return start && end && <path key={id} d={edgePath(start, end)} />;
        })}
      </svg>
      {flow.edges.map(({ id, to, label }) => {
        // The name stands at the end of the line, over the middle of what it leads to. For a place
        // at x 100, y 120 and 200 wide, that is left 200 and top 100.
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
  const style = { left: place.x, top: place.y, width: place.width, height: place.height };
  if (node.kind === 'entry') return <span className={css.entry} style={style} />;
  // Anything that is neither an entry nor a move is shown as an end.
  if (node.kind !== 'move') {
    return (
      <span className={css.pill} style={style}>
        <Flag size={12} strokeWidth={2} aria-hidden="true" />
        <span>{t('workflowFlow.end')}</span>
      </span>
    );
  }
  // A move with a limit shows the undo icon in front and the number of times behind; without one,
  // an arrow stands behind the name.
  const { stageName, limit } = node;
  return (
    <span className={css.pill} style={style} title={t('workflowFlow.moveTo', { state: stageName })}>
      {limit !== null && <Undo2 size={12} strokeWidth={2} aria-hidden="true" />}
      <span>{stageName}</span>
      {limit === null ? (
        <ArrowRight size={12} strokeWidth={2} aria-hidden="true" />
      ) : (
        <span className={own.limit}>{t('templates.times', { limit })}</span>
      )}
    </span>
  );
});

interface StepCardProps {
  readonly step: Step;
  /**
   * Compared by identity, so a new layout draws the card again even where it stays in the same
   * spot.
   */
  readonly place: Place;
  readonly open: boolean;
  readonly tabIndex: number;
  readonly onFocus: (id: string) => void;
  readonly onOpen: (id: string) => void;
}

/** Drawn anew only when its own task changes: a template may have hundreds. */
const StepCard = memo(function StepCard({ step, place, open, tabIndex, onFocus, onOpen }: StepCardProps) {
  const { t } = useTexts();
  const { id, title, execution } = step;
  // A title of nothing but spaces counts as missing and gets the text for untitled tasks, also as
  // the tooltip.
  const name = title.trim() || t('workflowFlow.untitledTask');
  return (
    <button
      type="button"
      data-node={id}
      tabIndex={tabIndex}
      aria-current={open || undefined}
      className={classes(css.task, open && css.open, title.trim() === '' && own.untitled)}
      style={{ left: place.x, top: place.y, width: place.width, height: place.height }}
      title={name}
      onFocus={() => onFocus(id)}
      onClick={() => onOpen(id)}
    >
      <span className={css.name}>{name}</span>
      <span className={css.state}>
        {execution === 'user' ? (
          <UserRound size={14} strokeWidth={1.75} aria-hidden="true" />
        ) : (
          <AgentMark size={14} />
        )}
        <span>{t(`templates.executions.${execution}`)}</span>
      </span>
    </button>
  );
});
