/*
 * Keeps one device record for each workflow that a member has written a note on. Loading and
 * saving both run inside the context's run and first get the scope and records from recordsOf, so
 * a request naming a member who does not act now fails before a note is read or changed. Both then
 * build the address through the same helper, so they meet at the same record. A blank text is not
 * stored: saving one deletes the record.
 */
import type { ProductResult } from '../../contracts/product/result.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isPlainRecord } from '../../contracts/values/records.ts';
import {
  blankItemNote,
  parseItemNoteText,
  type ItemNotes,
} from '../../contracts/product-api/member/item-notes.ts';
import type { MemberOnboardingScope } from '../../contracts/product-api/member/scope.ts';
import type { DeviceStateCodec } from '../../local-data/device-state.ts';
import type { CloudProductContext } from '../context/context.ts';
import { organizationRecord, readableRecord } from '../../local-data/device-records.ts';
import { recordsOf } from './member-records.ts';

interface ItemNote {
  readonly text: string;
}

const noteCodec: DeviceStateCodec<ItemNote> = {
  schemaVersion: 1,
  encode: ({ text }) => ({ text }),
  decode(value, version) {
    if (version !== 1 || !isPlainRecord(value)) throw new TypeError('Unsupported item note');
    // The text is parsed on reading too, so the form of a stored note is checked before it is
    // used.
    return { text: parseItemNoteText(value['text']) };
  },
};

/** What a member writes down for themselves beside a workflow. It stays on this device. */
export class ItemNotesService {
  readonly #context: CloudProductContext;

  constructor(context: CloudProductContext) {
    this.#context = context;
  }

  /** Workflows without a note are left out. */
  load(member: MemberOnboardingScope, workflowIds: readonly string[]): Promise<ProductResult<ItemNotes>> {
    return this.#context.run(async () => {
      const { scope, records } = await recordsOf(this.#context, member);
      // A repeated id is read once: for the ids a, b, a with a note on a alone, the result has the
      // single entry a.
      const notes = [...new Set(workflowIds)].flatMap((id) => {
        const text = readableRecord(records, addressOf(scope, id))?.value.text ?? '';
        return blankItemNote(text) ? [] : [[id, text]];
      });
      return Object.fromEntries(notes);
    });
  }

  save(member: MemberOnboardingScope, workflowId: string, text: string): Promise<ProductResult<null>> {
    return this.#context.run(async () => {
      const { scope, records } = await recordsOf(this.#context, member);
      const address = addressOf(scope, workflowId);
      if (blankItemNote(text)) records.delete(address.scope, address.namespace, address.key);
      else records.set({ ...address, value: { text }, updatedAt: this.#context.now() });
      return null;
    });
  }
}

function addressOf(scope: LocalDataScope, workflowId: string) {
  return organizationRecord(scope, 'workflow-item-notes', workflowId, noteCodec);
}
