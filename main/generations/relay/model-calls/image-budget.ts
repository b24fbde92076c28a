/*
 * Replaces inline images in a chat request with short text notes until the rest fit a limit
 * learned for the model. `shrink` takes a refused body, derives a limit from it, remembers that
 * and trims; `prepare` applies the remembered limit to later bodies. Both give undefined when
 * there is nothing to replace, and trimming builds a new body instead of changing the one passed
 * in.
 */
import {
  createMediaBudget,
  droppedMediaNote,
  MEDIA_TOO_LARGE_NOTE,
} from '../../../contracts/media/budget.ts';
import { fieldsOf, itemsOf } from '../../../contracts/values/records.ts';
import { ModelRequestBody } from './request-body.ts';

export interface TrimmedRequest {
  readonly body: ModelRequestBody;
  readonly droppedImages: number;
  readonly mediaLimitBytes: number;
}

interface InlineImage {
  readonly part: unknown;
  readonly size: number;
  readonly replied: boolean;
}

/** Learns from refusals how many bytes of inline images each model takes, and drops the oldest images to fit. */
export class RequestMediaLimits {
  readonly #limits = new Map<string | null, number>();

  prepare(body: ModelRequestBody): TrimmedRequest | undefined {
    // Until a first refusal the map is empty, and `body.model` is not even read.
    const limit = this.#limits.size === 0 ? undefined : this.#limits.get(body.model);
    return limit === undefined ? undefined : trim(body, limit);
  }

  /** After a 413: a request that is a quarter smaller, unless images are too small a part of it. */
  shrink(body: ModelRequestBody): TrimmedRequest | undefined {
    const { model, bytes } = body;
    const imageBytes = images(body).reduce((sum, { size }) => sum + size, 0);
    // The whole quarter has to come out of the images. A 40 MB body with 30 MB of images gets a
    // limit of 20 MB; with 8 MB of images the result is -2 MB, and nothing is tried.
    const limit = imageBytes - Math.ceil(bytes.byteLength / 4);
    if (model === null || limit <= 0) return undefined;
    // The remembered limit can only fall: after 20 MB, a later result of 25 MB leaves it at 20 MB.
    this.#limits.set(model, Math.min(limit, this.#limits.get(model) ?? limit));
    return trim(body, limit);
  }
}

function images({ messages = [] }: ModelRequestBody): InlineImage[] {
  // Without an assistant message this is -1, so no image counts as replied to.
  const lastReply = messages.findLastIndex((message) => fieldsOf(message)['role'] === 'assistant');
  return messages.flatMap((message, index) =>
    itemsOf(fieldsOf(message)['content']).flatMap((part) => {
      const { type, image_url: image } = fieldsOf(part);
      const { url } = fieldsOf(image);
      const inline = type === 'image_url' && typeof url === 'string' && url.startsWith('data:');
      return inline ? [{ part, size: url.length, replied: index < lastReply }] : [];
    }),
  );
}

function trim(body: ModelRequestBody, limit: number): TrimmedRequest | undefined {
  const budget = createMediaBudget<InlineImage>(limit);
  // Keyed by the part object itself, so `images` has to hand out the request's own parts, not
  // copies, for the replacement below to find them.
  const notes = new Map<unknown, string>();
  for (const image of images(body)) {
    if (!budget.add(image, image.size)) notes.set(image.part, MEDIA_TOO_LARGE_NOTE);
  }
  for (const { part, replied } of budget.dropped) notes.set(part, droppedMediaNote('This image', replied));
  if (notes.size === 0) return undefined;
  const messages = body.messages?.map((message) => {
    const fields = fieldsOf(message);
    if (!Array.isArray(fields['content'])) return message;
    const content = itemsOf(fields['content']).map((part) =>
      notes.has(part) ? { type: 'text', text: notes.get(part) } : part,
    );
    return { ...fields, content };
  });
  return {
    body: ModelRequestBody.of({ ...body.fields, messages }),
    droppedImages: notes.size,
    mediaLimitBytes: limit,
  };
}
