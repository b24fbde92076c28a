import {
  Briefcase,
  Building2,
  CalendarDays,
  ChartNoAxesColumn,
  Coffee,
  Flag,
  Folder,
  Globe,
  GraduationCap,
  Heart,
  Leaf,
  Lightbulb,
  Lock,
  Megaphone,
  Package,
  Palette,
  Rocket,
  Scale,
  ShoppingCart,
  Star,
  Target,
  Truck,
  Users,
  Wrench,
  type LucideIcon,
} from 'lucide-react';

/** What a project can choose from, by the name that it keeps. */
const ICONS = {
  folder: Folder,
  briefcase: Briefcase,
  users: Users,
  'building-2': Building2,
  truck: Truck,
  package: Package,
  'shopping-cart': ShoppingCart,
  coffee: Coffee,
  leaf: Leaf,
  wrench: Wrench,
  rocket: Rocket,
  target: Target,
  flag: Flag,
  star: Star,
  heart: Heart,
  lightbulb: Lightbulb,
  palette: Palette,
  megaphone: Megaphone,
  globe: Globe,
  'calendar-days': CalendarDays,
  'chart-no-axes-column': ChartNoAxesColumn,
  'graduation-cap': GraduationCap,
  scale: Scale,
} satisfies Record<string, LucideIcon>;
export const PROJECT_ICONS = Object.keys(ICONS) as (keyof typeof ICONS)[];

interface ProjectIconProps {
  readonly project: { readonly icon: string; readonly kind: 'private' | 'shared' };
  readonly size?: number;
}

/** Always stands beside the name of its project. */
export function ProjectIcon({ project, size = 16 }: ProjectIconProps) {
  const name = PROJECT_ICONS.find((known) => known === project.icon) ?? 'folder';
  // The member's own project is told from all others.
  const Icon = project.kind === 'private' ? Lock : ICONS[name];
  return <Icon size={size} strokeWidth={1.75} aria-hidden="true" />;
}
