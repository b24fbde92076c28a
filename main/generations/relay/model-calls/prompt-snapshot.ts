/*
 * Reduces a chat prompt to hashed segments, so that two prompts can be compared without keeping
 * their text. `promptSnapshot` lays out the opening system messages, the tools and the other
 * messages in that order, and `firstChange` walks two such lists side by side to the first
 * difference. The lengths added up on the way tell how much of the earlier prompt is still a
 * common prefix.
 */
import { hash } from 'node:crypto';
import { fieldsOf, itemsOf } from '../../../contracts/values/records.ts';
import type { ModelRequestBody } from './request-body.ts';

const MAX_SEGMENTS = 100_000;
const RENDERING_OPTIONS = [
  'chat_template_kwargs',
  'enable_thinking',
  'reasoning',
  'reasoning_effort',
  'thinking',
];

/** In the order in which providers render a prompt. */
const SEGMENT_KINDS = ['system', 'tool', 'message'] as const;
export type SegmentKind = (typeof SEGMENT_KINDS)[number];

interface Segment {
  readonly kind: SegmentKind;
  /**
   * The place in the request's own array, so after one system message the first other one is
   * `message:1`.
   */
  readonly index: number;
  readonly hash: string;
  /**
   * Characters of the JSON text, not tokens; it serves for proportions.
   */
  readonly length: number;
}

/** Digests and lengths of a prompt, never its text. */
export interface PromptSnapshot {
  readonly model: string;
  readonly options: string;
  readonly segments: readonly Segment[];
  readonly length: number;
}

export function promptSnapshot({ model, messages, fields }: ModelRequestBody): PromptSnapshot | undefined {
  const tools = itemsOf(fields['tools']);
  if (model === null || !messages || messages.length + tools.length > MAX_SEGMENTS) return undefined;
  // Only the leading run counts as system. A system message further down is an ordinary message
  // segment.
  const firstOther = messages.findIndex((message) => {
    const { role } = fieldsOf(message);
    return role !== 'system' && role !== 'developer';
  });
  const opening = firstOther === -1 ? messages.length : firstOther;
  const segments = [
    ...messages.slice(0, opening).map((message, index) => segment('system', index, message)),
    ...tools.map((tool, index) => segment('tool', index, tool)),
    ...messages.slice(opening).map((message, index) => segment('message', opening + index, message)),
  ];
  // The option keys are read in a fixed order, so their order in the request does not alter the
  // digest. JSON.stringify leaves out undefined values, so absent options add nothing.
  return {
    model,
    options: digest(JSON.stringify(Object.fromEntries(RENDERING_OPTIONS.map((key) => [key, fields[key]])))),
    segments,
    length: segments.reduce((sum, { length }) => sum + length, 0),
  };
}

/** The first segment that differs, and the length of all before it. None when `current` only extends `previous`. */
export function firstChange(
  previous: PromptSnapshot,
  current: PromptSnapshot,
): { readonly changed: Segment; readonly matchedLength: number } | undefined {
  let matchedLength = 0;
  for (const [position, before] of previous.segments.entries()) {
    // Undefined when the current prompt is shorter; the missing earlier segment is then reported
    // as the change.
    const now = current.segments[position];
    if (now?.kind !== before.kind || now.hash !== before.hash) {
      // A second system message pushes the first tool back one place. Its kind ranks before
      // `tool`, so the change is reported as `system:1` and not blamed on `tool:0`.
      const inserted = now && SEGMENT_KINDS.indexOf(now.kind) < SEGMENT_KINDS.indexOf(before.kind);
      return { changed: inserted ? now : before, matchedLength };
    }
    matchedLength += before.length;
  }
  return undefined;
}

function segment(kind: SegmentKind, index: number, value: unknown): Segment {
  const text = JSON.stringify(value);
  return { kind, index, hash: digest(text), length: text.length };
}

function digest(text: string): string {
  return hash('sha256', text, 'base64url');
}
