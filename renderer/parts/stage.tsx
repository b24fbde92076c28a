/*
 * Turns the icon and colour names stored for workflow stages and entities into drawn icons. Both
 * components look their name up in a constant table, and a stage also gets its colour from
 * `COLORS`. The half-filled progress circle is no Lucide icon, so `StageIcon` passes that one case
 * to `CircleProgress` before it reaches the table.
 */
import {
  Archive,
  BadgeCheck,
  Box,
  Building2,
  CalendarDays,
  CircleAlert,
  CircleCheck,
  CircleDashed,
  Clock,
  FileCheck2,
  FileSpreadsheet,
  FileText,
  Flag,
  Folder,
  Hand,
  Inbox,
  Lightbulb,
  Mail,
  MessageSquare,
  Pause,
  Receipt,
  Rocket,
  ShieldCheck,
  Split,
  SquareText,
  Star,
  TriangleAlert,
  UserRound,
  Users,
  type LucideIcon,
} from 'lucide-react';
import type { StageLook } from '../../main/contracts/boards/board-rules.ts';
import type {
  WorkflowEntityIcon,
  WorkflowStageColor,
  WorkflowStageIcon,
} from '../../main/contracts/boards/elements.ts';
import { CircleProgress } from './status.tsx';

/**
 * The key type covers every stage icon but 'circle-progress', so a name added to the contract
 * fails type checking until it has an icon here.
 */
const STAGE_ICONS: Readonly<Record<Exclude<WorkflowStageIcon, 'circle-progress'>, LucideIcon>> = {
  'circle-dashed': CircleDashed,
  'circle-check': CircleCheck,
  'badge-check': BadgeCheck,
  'circle-alert': CircleAlert,
  'alert-triangle': TriangleAlert,
  clock: Clock,
  split: Split,
  flag: Flag,
  star: Star,
  inbox: Inbox,
  mail: Mail,
  'message-square': MessageSquare,
  'user-round': UserRound,
  users: Users,
  'shield-check': ShieldCheck,
  'file-text': FileText,
  'file-check-2': FileCheck2,
  receipt: Receipt,
  'calendar-days': CalendarDays,
  hand: Hand,
  rocket: Rocket,
  archive: Archive,
  pause: Pause,
};

/**
 * Entities have a set of names of their own; some, such as 'flag', also occur among the stage
 * icons, but each table must be complete for its own type.
 */
const ENTITY_ICONS: Readonly<Record<WorkflowEntityIcon, LucideIcon>> = {
  'square-text': SquareText,
  'user-round': UserRound,
  users: Users,
  'building-2': Building2,
  'file-text': FileText,
  'file-spreadsheet': FileSpreadsheet,
  box: Box,
  folder: Folder,
  'calendar-days': CalendarDays,
  flag: Flag,
  star: Star,
  lightbulb: Lightbulb,
};

/**
 * Values are CSS colours, mostly theme variables; purple has none here and names its light and
 * dark shade itself.
 */
const COLORS: Readonly<Record<WorkflowStageColor, string>> = {
  neutral: 'var(--quiet)',
  blue: 'var(--info)',
  green: 'var(--success)',
  amber: 'var(--warning)',
  red: 'var(--critical)',
  purple: 'light-dark(#6a4bb0, #b9a5ec)',
};

/** Always stands beside the name of its stage. */
export function StageIcon({
  look: { icon, color },
  size = 16,
}: {
  readonly look: StageLook;
  readonly size?: number;
}) {
  // This return also narrows the type of `icon`, without which the lookup in `STAGE_ICONS` would
  // not compile.
  if (icon === 'circle-progress') return <CircleProgress size={size} color={COLORS[color]} />;
  const Icon = STAGE_ICONS[icon];
  return <Icon size={size} strokeWidth={1.75} color={COLORS[color]} aria-hidden="true" />;
}

export function EntityIcon({
  icon,
  size = 16,
}: {
  readonly icon: WorkflowEntityIcon;
  readonly size?: number;
}) {
  const Icon = ENTITY_ICONS[icon];
  return <Icon size={size} strokeWidth={1.75} aria-hidden="true" />;
}
