import { nextMessage, runThread, threadBeside } from '../../support/threads.ts';
import type { transformDocument } from './transform.ts';

/** Below it, starting a thread would take longer than the parser, except on badly nested elements. */
const MIN_BYTES = 512 * 1024;
const PATIENCE_MS = 200;

type Document = Parameters<typeof transformDocument>;
type References = readonly Parameters<Document[2]>[];

/** The same in a thread for a document that would hold up everything else for seconds. */
export async function transformAside(...document: Document): Promise<string> {
  const [bytes, mediaType, map, allowDownloadLinks] = document;
  const entry = threadBeside(import.meta.url, 'transform-thread');
  if (entry === null || bytes.length < MIN_BYTES) {
    const { transformDocument: transform } = await import('./transform.ts');
    if (entry === null) return transform(...document);
    const text = await transform(bytes, mediaType, map, allowDownloadLinks, PATIENCE_MS).catch(() => null);
    if (text !== null) return text;
  }
  const text = await runThread(entry, { bytes, mediaType, allowDownloadLinks }, async (thread) => {
    const references = (await nextMessage(thread)) as References;
    thread.postMessage(references.map((reference) => map(...reference)));
    return nextMessage(thread);
  });
  return text as string;
}
