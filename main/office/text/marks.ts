import { canBeShown } from './output.ts';

export type Flag = 'bold' | 'italic' | 'underline' | 'strike';

/** An unset flag is left to the layers below; in the end it is off. */
export type Format = Readonly<Partial<Record<Flag, boolean>>>;

export const PLAIN: Format = {};

export interface Span {
  readonly text: string;
  /** Null for text that is Markdown already. */
  readonly format: Format | null;
}

/** In the order in which marks open. */
const MARKERS = [
  { flag: 'underline', opening: '<u>', closing: '</u>' },
  { flag: 'strike', opening: '~~', closing: '~~' },
  { flag: 'bold', opening: '**', closing: '**' },
  { flag: 'italic', opening: '*', closing: '*' },
] as const;

/** Leaves out the flags that are not set, so that layers merge by spreading. */
export function layerOf(flags: Readonly<Record<Flag, boolean | undefined>>): Format {
  return Object.fromEntries(Object.entries(flags).filter(([, value]) => value !== undefined));
}

function escapeMarks(text: string): string {
  return text.replace(/\*|<\/?u>/gi, String.raw`\$&`).replaceAll('~~', String.raw`\~\~`);
}

/** Marks hug visible text. What the baseline has anyway, such as a heading's bold, is not marked. */
export function markdown(spans: Iterable<Span>, baseline: Format = PLAIN): string {
  const open: (typeof MARKERS)[number][] = [];
  const closeFrom = (index: number) =>
    open.splice(index).reduceRight((text, { closing }) => text + closing, '');
  let result = '';
  let space = '';
  for (const { text, format } of spans) {
    if (format === null) {
      result += closeFrom(0) + space + text;
      space = '';
      continue;
    }
    const core = text.trim();
    if (core === '') {
      space += text;
      continue;
    }
    const shown = MARKERS.filter(({ flag }) => format[flag] && !baseline[flag]);
    const ended = open.findIndex((marker) => !shown.includes(marker));
    const start = text.length - text.trimStart().length;
    result += (ended < 0 ? '' : closeFrom(ended)) + space + text.slice(0, start);
    for (const marker of shown.filter((one) => !open.includes(one))) {
      open.push(marker);
      result += marker.opening;
    }
    result += canBeShown(result.length + core.length) ? escapeMarks(core) : core;
    space = text.slice(start + core.length);
  }
  return result + closeFrom(0) + space;
}
