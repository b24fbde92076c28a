import { nextMessage, runThread, threadBeside } from '../../support/threads.ts';
import type { transformDocument } from './transform.ts';

/** Below it, starting a thread would take longer than the parser. */
const MIN_BYTES = 512 * 1024;

type References = readonly Parameters<Parameters<typeof transformDocument>[2]>[];

/** The same in a thread for a large document, which would hold up everything else for a second. */
export async function transformAside(
  ...[bytes, mediaType, map, allowDownloadLinks]: Parameters<typeof transformDocument>
): Promise<string> {
  const entry = bytes.length < MIN_BYTES ? null : threadBeside(import.meta.url, 'transform-thread');
  if (entry === null) {
    const { transformDocument: transform } = await import('./transform.ts');
    return transform(bytes, mediaType, map, allowDownloadLinks);
  }
  const text = await runThread(entry, { bytes, mediaType, allowDownloadLinks }, async (thread) => {
    const references = (await nextMessage(thread)) as References;
    thread.postMessage(references.map((reference) => map(...reference)));
    return nextMessage(thread);
  });
  return text as string;
}
