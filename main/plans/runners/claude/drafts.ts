/*
 * Turns the stream events of tool calls that are still being written into early updates for a
 * card. A block start stores a draft and yields a running update with empty input. Later JSON
 * fragments are appended to that draft and searched for two string fields, and another update
 * follows only when the input found differs from the one last shown. Drafts are keyed by parent
 * and block index, so a start has to come before its deltas.
 */
import { parseJson } from '../../../contracts/values/json.ts';
import { fieldsOf, type PlainRecord } from '../../../contracts/values/records.ts';
import { scalar } from '../fields.ts';
import type { PlanToolUpdate } from '../runner.ts';
import { engineInput, openCodeToolName, QUESTION_TOOL } from './tool-names.ts';

/** A long file in a streamed call costs nothing beyond this. */
const DRAFT_SCAN_CHARACTERS = 4096;
/**
 * Matches only a closed string literal, so a half-written path yields nothing until its closing
 * quote arrives. The captured group keeps its quotes, which lets `parseJson` undo the escapes.
 */
const DRAFT_FIELDS = ['file_path', 'description'].map(
  (name) => [name, new RegExp(String.raw`"${name}"\s*:\s*("(?:[^"\\]|\\.)*")`)] as const,
);

interface Draft {
  readonly callId: string;
  readonly tool: string;
  json: string;
  shown: string;
}

/** Tool calls that the model is still writing, so that a card names its file as soon as that is known. */
export class ToolDrafts {
  readonly #drafts = new Map<string, Draft>();

  /** Returns the card's new state when the stream event changes it. */
  read(parent: string, event: PlainRecord): PlanToolUpdate | undefined {
    const key = `${parent}:${scalar(event['index'], '0')}`;
    switch (event['type']) {
      case 'message_start':
        // Block indexes start again with each message, so a draft left open would otherwise
        // receive the deltas of a new block.
        for (const open of this.#drafts.keys()) if (open.startsWith(`${parent}:`)) this.#drafts.delete(open);
        return undefined;
      case 'content_block_start':
        return this.#open(key, fieldsOf(event['content_block']));
      case 'content_block_delta':
        return this.#extend(this.#drafts.get(key), fieldsOf(event['delta']));
      case 'content_block_stop':
        this.#drafts.delete(key);
        return undefined;
      default:
        return undefined;
    }
  }

  #open(key: string, { type, id: callId, name }: PlainRecord): PlanToolUpdate | undefined {
    const tool = openCodeToolName(scalar(name, 'tool'));
    // No draft is stored for these calls, so their deltas produce no updates.
    if (type !== 'tool_use' || typeof callId !== 'string' || tool === QUESTION_TOOL || tool === 'task') {
      return undefined;
    }
    this.#drafts.set(key, { callId, tool, json: '', shown: '{}' });
    return { callId, tool, status: 'running', input: {} };
  }

  #extend(draft: Draft | undefined, delta: PlainRecord): PlanToolUpdate | undefined {
    // Once the buffer holds 4096 characters, later deltas are not scanned and the card keeps its
    // last state.
    if (!draft || delta['type'] !== 'input_json_delta' || draft.json.length >= DRAFT_SCAN_CHARACTERS) {
      return undefined;
    }
    draft.json = (draft.json + scalar(delta['partial_json'])).slice(0, DRAFT_SCAN_CHARACTERS);
    const fields = DRAFT_FIELDS.flatMap(([name, pattern]) => {
      const quoted = pattern.exec(draft.json)?.[1];
      const value = quoted && parseJson(quoted);
      return typeof value === 'string' ? [[name, value]] : [];
    });
    const input = engineInput(draft.tool, Object.fromEntries(fields));
    const shown = JSON.stringify(input);
    if (shown === draft.shown) return undefined;
    draft.shown = shown;
    return { callId: draft.callId, tool: draft.tool, status: 'running', input };
  }
}
