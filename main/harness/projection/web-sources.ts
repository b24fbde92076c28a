/*
 * Collects the web pages behind a completed search or fetch. Each address passes through
 * `webSource`, which drops whatever it cannot accept, and the rest are merged by URL and capped.
 * Tools other than `websearch` and `webfetch` yield an empty list.
 */
import {
  HarnessWebSourceSchema,
  MAX_TOOL_SOURCES,
  type HarnessWebSource,
} from '../../contracts/harness/messages.ts';
import { containsCredentialLikeValue } from '../../contracts/safety/credentials.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { listOf, recordOf, textOf } from './fields.ts';

const WEB_SCHEME = /^https?:\/\//i;

/** A public web address without its fragment; undefined for anything else. */
export function webSource(value: unknown, title?: unknown): HarnessWebSource | undefined {
  const text = textOf(value)?.trim() ?? '';
  // URL parsing reads a backslash as a slash and strips tabs and line breaks, so the parsed
  // address could differ from the text. Such input is refused beforehand.
  if (text.length > 4096 || !WEB_SCHEME.test(text) || /[\p{Cc}\\]/u.test(text)) return undefined;
  const url = containsCredentialLikeValue(text) ? null : URL.parse(text);
  if (!url) return undefined;
  // Without fragments, `/page#a` and `/page#b` count as one source.
  url.hash = '';
  return HarnessWebSourceSchema.safeParse({ url: url.href, title: sourceTitle(title) }).data;
}

function sourceTitle(value: unknown): string | null {
  const title = textOf(value)
    ?.replaceAll(/[\p{Cc}\s]+/gu, ' ')
    .trim();
  // A title that is itself a web address adds nothing to the URL and becomes null.
  return title && !WEB_SCHEME.test(title) ? cutWhole(title, 240) : null;
}

function sourceList(value: unknown): (HarnessWebSource | undefined)[] {
  return (listOf(value) ?? []).slice(0, 32).map((entry) => {
    const record = recordOf(entry);
    return record ? webSource(record.url, record.title) : webSource(entry);
  });
}

/** The pages that a completed call fetched or found. */
export function explicitToolWebSources(
  tool: string,
  input: PlainRecord,
  metadata: PlainRecord,
): HarnessWebSource[] {
  const found =
    tool === 'websearch'
      ? [...sourceList(metadata.sources), ...sourceList(metadata.citations)]
      : [tool === 'webfetch' ? webSource(input.url) : undefined];
  const sources = new Map<string, HarnessWebSource>();
  // The first entry for a URL stays, so a title from `sources` wins over one from `citations`.
  for (const source of found) if (source && !sources.has(source.url)) sources.set(source.url, source);
  return [...sources.values()].slice(0, MAX_TOOL_SOURCES);
}
