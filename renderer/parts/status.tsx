/*
 * Draws the small signs for task status, priority and general state. A status is either one of two
 * special drawings, the agent mark and the progress circle, or an icon and tone from `ICONS`.
 * Tones double as the names of CSS variables, which is how both `Toned` and `Pill` get from a tone
 * to a colour.
 */
import {
  ChevronsUp,
  CircleAlert,
  CircleCheck,
  CircleDashed,
  CircleSlash,
  Clock,
  Hand,
  OctagonPause,
  type LucideIcon,
} from 'lucide-react';
import type { CSSProperties, ReactNode } from 'react';
import type { TaskPriority } from '../../main/contracts/work-items/records.ts';
import { AgentMark } from './marks.tsx';
import css from './marks.module.css';

export type StatusGroup =
  | 'needs_someone'
  | 'agent_working'
  | 'in_progress'
  | 'not_started'
  | 'waiting'
  | 'blocked'
  | 'failed'
  | 'done';

/**
 * Each name is inserted into `var(--…)`, so renaming or adding a tone needs a matching variable in
 * the theme, and a `-tint` one if a `Pill` uses it.
 */
export type Tone = 'info' | 'success' | 'warning' | 'critical' | 'accent' | 'quiet';

/** A cancelled task is listed with the done ones, but must not look done. */
export type ShownStatus = StatusGroup | 'cancelled';

/**
 * The two excluded statuses are drawn by components of their own in `StatusIcon`; any other new
 * status must be given an entry here to compile.
 */
const ICONS: Readonly<Record<Exclude<ShownStatus, 'agent_working' | 'in_progress'>, [LucideIcon, Tone]>> = {
  needs_someone: [Hand, 'warning'],
  not_started: [CircleDashed, 'quiet'],
  waiting: [Clock, 'quiet'],
  blocked: [OctagonPause, 'quiet'],
  failed: [CircleAlert, 'critical'],
  done: [CircleCheck, 'success'],
  cancelled: [CircleSlash, 'quiet'],
};

interface StatusIconProps {
  readonly status: ShownStatus;
  readonly label: string;
  readonly size?: number;
}

/**
 * The wrapper carries the label for assistive technology and the tooltip, which is why the
 * drawings inside can stay hidden from it.
 */
export function StatusIcon({ status, label, size = 16 }: StatusIconProps) {
  return (
    <span
      role="img"
      aria-label={label}
      title={label}
      className={css.status}
      style={{ display: 'inline-flex' }}
    >
      {status === 'agent_working' ? (
        <AgentMark size={size} />
      ) : status === 'in_progress' ? (
        <CircleProgress size={size} />
      ) : (
        <Toned entry={ICONS[status]} size={size} />
      )}
    </span>
  );
}

function Toned({ entry: [Icon, tone], size }: { readonly entry: [LucideIcon, Tone]; readonly size: number }) {
  return <Icon size={size} strokeWidth={1.75} color={`var(--${tone})`} aria-hidden="true" />;
}

/**
 * An outlined circle with its right half filled. Stages pass their own colour; a status in
 * progress keeps the default.
 */
export function CircleProgress({
  size,
  color = 'var(--info)',
}: {
  readonly size: number;
  readonly color?: string;
}) {
  return (
    <svg viewBox="0 0 24 24" width={size} height={size} aria-hidden="true">
      <circle cx="12" cy="12" r="10" fill="none" stroke={color} strokeWidth={1.75} />
      <path d="M12 6a6 6 0 0 1 0 12Z" fill={color} />
    </svg>
  );
}

/** Three bars of which one, two or three are full; critical stands out by its form. Beside its name it needs no label. */
export function PriorityIcon({
  priority,
  label,
}: {
  readonly priority: TaskPriority;
  readonly label?: string;
}) {
  // Number of opaque bars. With medium it is 2, so the bars at index 0 and 1 are opaque and the
  // third is drawn at 0.25. The 0 for critical only completes the table, as that priority shows
  // chevrons instead of bars.
  const full = { very_low: 0, low: 1, medium: 2, high: 3, critical: 0 }[priority];
  return (
    <span
      {...(label === undefined
        ? { 'aria-hidden': true }
        : { role: 'img', 'aria-label': label, title: label })}
      className={css.status}
      style={{ display: 'inline-flex' }}
    >
      {priority === 'critical' ? (
        <ChevronsUp size={14} strokeWidth={2} color="var(--critical)" aria-hidden="true" />
      ) : (
        <svg viewBox="0 0 14 14" width={14} height={14} aria-hidden="true" fill="currentColor">
          {[5, 8, 11].map((height, index) => (
            <rect
              key={height}
              x={1 + index * 4.5}
              y={12.5 - height}
              width={3}
              height={height}
              rx={1}
              opacity={index < full ? 1 : 0.25}
            />
          ))}
        </svg>
      )}
    </span>
  );
}

interface PillProps {
  readonly tone?: Tone;
  readonly icon?: LucideIcon;
  readonly children: ReactNode;
}

/** A state, never an action. The icon keeps its colour from being the only sign. */
export function Pill({ tone = 'quiet', icon: Icon, children }: PillProps) {
  // Quiet sets no inline style, which leaves the colours to the stylesheet; 'warning' gives
  // `--warning-tint` behind `--warning`.
  const style: CSSProperties =
    tone === 'quiet' ? {} : { background: `var(--${tone}-tint)`, color: `var(--${tone})` };
  return (
    <span className={css.pill} style={style}>
      {Icon && <Icon size={12} strokeWidth={2} aria-hidden="true" />}
      {children}
    </span>
  );
}
