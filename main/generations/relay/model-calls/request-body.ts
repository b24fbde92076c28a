import { parseJson } from '../../../contracts/values/json.ts';
import { fieldsOf, type PlainRecord } from '../../../contracts/values/records.ts';

/** The body of a model request, parsed at most once for all the checks that read it. */
export class ModelRequestBody {
  readonly bytes: Buffer;
  #fields: PlainRecord | undefined;

  constructor(bytes: Buffer) {
    this.bytes = bytes;
  }

  /** The body of a request that was changed here, and so needs no parsing. */
  static of(fields: PlainRecord): ModelRequestBody {
    const body = new ModelRequestBody(Buffer.from(JSON.stringify(fields)));
    body.#fields = fields;
    return body;
  }

  /** Empty unless the body is a JSON object. Shared between readers, so none may change it. */
  get fields(): PlainRecord {
    // The decoder drops a byte-order mark, as the gateway does: both must see the same model.
    this.#fields ??= fieldsOf(parseJson(new TextDecoder().decode(this.bytes)));
    return this.#fields;
  }

  get model(): string | null {
    const { model } = this.fields;
    return typeof model === 'string' ? model : null;
  }

  /** The messages of a chat completion. */
  get messages(): readonly unknown[] | undefined {
    const { messages } = this.fields;
    return Array.isArray(messages) ? messages : undefined;
  }

  /** Frees the parsed tree. A later reader parses again. */
  release(): void {
    this.#fields = undefined;
  }
}
