/*
 * Checks a member's workflow notes at the boundary: the loaded map, the request to load and the
 * request to save. Ids and texts pass through the same two small checks everywhere, and failures
 * are TypeErrors. Blank text is treated differently by direction: a save may carry it, a loaded
 * map may not.
 */
import { isPlainRecord } from '../../values/records.ts';
import {
  isUuidShaped,
  memberRecord,
  parseMemberOnboardingScope,
  type MemberOnboardingScope,
} from './scope.ts';

export const MAX_ITEM_NOTE_LENGTH = 20_000;
export const MAX_ITEM_NOTE_IDS = 200;

/** A member's own notes, by the workflow that each belongs to. */
export type ItemNotes = Readonly<Record<string, string>>;

export interface ItemNotesLoadRequest {
  readonly scope: MemberOnboardingScope;
  readonly workflowIds: readonly string[];
}
export interface ItemNoteSaveRequest {
  readonly scope: MemberOnboardingScope;
  readonly workflowId: string;
  /** A blank text removes the note. */
  readonly text: string;
}

export function itemId(value: unknown): string {
  if (!isUuidShaped(value)) throw refusal('id');
  return value;
}

/**
 * Length counts UTF-16 units, and the text is returned untrimmed. Blank text passes here because a
 * save uses it to remove a note.
 */
export function parseItemNoteText(value: unknown): string {
  if (typeof value !== 'string' || value.length > MAX_ITEM_NOTE_LENGTH) throw refusal('text');
  return value;
}

export function blankItemNote(text: string): boolean {
  return text.trim() === '';
}

export function parseItemNotes(value: unknown): ItemNotes {
  if (!isPlainRecord(value)) throw refusal('notes');
  const notes = Object.entries(value);
  if (notes.length > MAX_ITEM_NOTE_IDS) throw refusal('notes');
  return Object.fromEntries(
    notes.map(([id, note]) => {
      const text = parseItemNoteText(note);
      // A removed note has no entry, so a blank one in the map refuses the whole map.
      if (blankItemNote(text)) throw refusal('text');
      return [itemId(id), text];
    }),
  );
}

export function parseItemNotesLoadRequest(value: unknown): ItemNotesLoadRequest {
  const { scope, workflowIds } = memberRecord(value, ['scope', 'workflowIds'], refusal('load').message);
  if (!Array.isArray(workflowIds) || workflowIds.length > MAX_ITEM_NOTE_IDS) throw refusal('load');
  // Array.from also visits holes in a sparse array, as undefined, so itemId refuses them; map
  // would skip them. Repeated ids are kept and count toward the limit.
  return { scope: parseMemberOnboardingScope(scope), workflowIds: Array.from(workflowIds, itemId) };
}

export function parseItemNoteSaveRequest(value: unknown): ItemNoteSaveRequest {
  const request = memberRecord(value, ['scope', 'workflowId', 'text'], refusal('save').message);
  return {
    scope: parseMemberOnboardingScope(request.scope),
    workflowId: itemId(request.workflowId),
    text: parseItemNoteText(request.text),
  };
}

function refusal(what: string): TypeError {
  return new TypeError(`Invalid item note ${what}`);
}
