/*
 * Draws the stages of a workflow as a row of buttons, with the ways between them as lines and
 * labels. routeLines works out the geometry, and the buttons are placed with the same STAGE
 * measures, so both have to use the same order and units. The drawing is hidden from assistive
 * technology; each button names in hidden text the stages it leads to.
 */
import { CircleAlert, Hand } from 'lucide-react';
import type { CSSProperties, KeyboardEvent } from 'react';
import {
  BUILD_COUNT_CAP,
  BUILD_FINAL_COUNT_CAP,
  type BuildStage,
  type BuildWorkflow,
} from '../../../main/contracts/boards/build-overview.ts';
import { useTexts } from '../../i18n/context.tsx';
import { StageIcon } from '../../parts/stage.tsx';
import css from './map.module.css';
import { STAGE, routeLines } from './routes.ts';

interface StageRowProps {
  readonly workflow: BuildWorkflow;
  readonly mine: boolean;
  /**
   * Undefined when no stage is open; then no button is marked as current.
   */
  readonly openStageId: string | undefined;
  readonly onOpen: (stageId: string) => void;
}

/** The stages of a workflow side by side; lines show which ways the work takes. */
export function StageRow({ workflow, mine, openStageId, onOpen }: StageRowProps) {
  const { stages, routes } = workflow;
  // The position of an id in this list is its column, so it must follow the order in which the
  // buttons are rendered. With a width of 136 and a gap of 72 the third stage starts at 2 * 208 =
  // 416, and three stages are 3 * 208 - 72 = 552 wide.
  const { lines, width, height } = routeLines(
    stages.map(({ id }) => id),
    routes,
  );
  return (
    <div className={css.row}>
      <div
        className={css.drawing}
        style={{ '--width': `${width}px`, '--height': `${height}px` } as CSSProperties}
      >
        <svg width={width} height={height} aria-hidden="true">
          {lines.map(({ key, path, head }) => (
            <g key={key}>
              <path d={path} />
              <path d={head} />
            </g>
          ))}
        </svg>
        {lines.map(
          ({ key, label, x, y, room }) =>
            label !== null && (
              <span key={key} className={css.way} title={label} style={{ left: x, top: y, maxWidth: room }}>
                {label}
              </span>
            ),
        )}
        <ul onKeyDown={walk}>
          {stages.map((stage, index) => (
            <li key={stage.id} style={{ left: index * (STAGE.width + STAGE.gap) }}>
              <StageButton
                stage={stage}
                counts={mine ? (stage.mine ?? NOTHING) : stage}
                leadsTo={routes
                  .filter(({ from }) => from === stage.id)
                  .flatMap(({ to }) => stages.find(({ id }) => id === to)?.name ?? [])}
                open={stage.id === openStageId}
                onOpen={() => onOpen(stage.id)}
              />
            </li>
          ))}
        </ul>
      </div>
    </div>
  );
}

/**
 * A stage and its mine part both fit this shape, so the button need not know whose items it
 * counts.
 */
type Counts = Pick<BuildStage, 'count' | 'needsSomeone' | 'failed'>;
/**
 * Stands in for a stage without counts of the member's own, which then shows 0.
 */
const NOTHING: Counts = { count: 0, needsSomeone: 0, failed: 0 };

interface StageButtonProps {
  readonly stage: BuildStage;
  readonly counts: Counts;
  /**
   * Names and not ids, in the order of the routes. A way to a stage that is not in the workflow is
   * left out, because flatMap drops its empty array.
   */
  readonly leadsTo: readonly string[];
  readonly open: boolean;
  readonly onOpen: () => void;
}

function StageButton({ stage, counts, leadsTo, open, onOpen }: StageButtonProps) {
  const { t, numbers } = useTexts();
  // A count that has reached its cap is only a lower bound and gets a plus: 10 in a final stage
  // reads 10+, while 10 in another stage is exact. The two badges appear only above 0 and carry no
  // plus.
  const { count, needsSomeone, failed } = counts;
  // The runtime counts no further.
  const isCapped = count >= (stage.final ? BUILD_FINAL_COUNT_CAP : BUILD_COUNT_CAP);
  return (
    <button
      type="button"
      data-row
      data-stage={stage.id}
      className={css.stage}
      aria-current={open || undefined}
      title={stage.name}
      onClick={onOpen}
    >
      <span className={css.name}>
        <StageIcon look={stage} />
        <span>{stage.name}</span>
      </span>
      <span className={css.counts}>
        <span>
          {numbers.format(count)}
          {isCapped && '+'}
          <span className="visually-hidden"> {t('projects.map.items', { count })}</span>
        </span>
        {needsSomeone > 0 && (
          <span className={css.needs}>
            <Hand size={12} strokeWidth={2} role="img" aria-label={t('tasks.groups.needs_someone')} />
            {numbers.format(needsSomeone)}
          </span>
        )}
        {failed > 0 && (
          <span className={css.failed}>
            <CircleAlert size={12} strokeWidth={2} role="img" aria-label={t('tasks.groups.failed')} />
            {numbers.format(failed)}
          </span>
        )}
      </span>
      {leadsTo.length > 0 && (
        <span className="visually-hidden">{t('projects.map.leadsTo', { stages: leadsTo.join(', ') })}</span>
      )}
    </button>
  );
}

/** Left and right go from stage to stage. */
function walk(event: KeyboardEvent<HTMLElement>): void {
  // Any other key gives undefined and keeps its usual effect, so Tab and Enter work as on other
  // buttons.
  const step = { ArrowRight: 1, ArrowLeft: -1 }[event.key];
  if (step === undefined) return;
  const stages = Array.from(event.currentTarget.querySelectorAll<HTMLElement>('[data-row]'));
  // Keeps the arrow from scrolling the row sideways, at both ends as well.
  event.preventDefault();
  // There is no wrapping: right of the last stage and left of the first the index finds nothing,
  // and focus stays where it is.
  stages[stages.indexOf(event.target as HTMLElement) + step]?.focus();
}
