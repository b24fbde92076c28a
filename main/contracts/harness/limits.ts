import { MAX_MEDIA_DATA_URL_LENGTH } from '../media/prompt-files.ts';
import { MAX_MEDIA_BYTES } from '../media/types.ts';

export const MAX_PROMPT_IMAGE_BYTES = MAX_MEDIA_BYTES;
export const MAX_PROMPT_IMAGE_DATA_URL_LENGTH = MAX_MEDIA_DATA_URL_LENGTH;

/** Streamed text is published in pieces of this length, and what is left with each flush. */
export const STREAM_DELTA_CHUNK_SIZE = 4096;
/** The most text of one delta event; longer text takes several, for their sum is the streamed text. */
export const MAX_DELTA_LENGTH = 64_000;
/** Repeated updates of a tool call in one of these states may be merged; a change of state may not. */
export const PROGRESS_STATES: ReadonlySet<string> = new Set(['pending', 'running']);
/** So many tool calls are remembered for that merging. */
export const MAX_TOOL_STATES = 4096;
