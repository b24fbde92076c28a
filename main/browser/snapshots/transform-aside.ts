import { once } from 'node:events';
import { existsSync } from 'node:fs';
import path from 'node:path';
import { Worker } from 'node:worker_threads';
import type { transformDocument } from './transform.ts';

/** Below it, starting a thread would take longer than the parser. */
const MIN_BYTES = 512 * 1024;

/** The same in a thread for a large document, which would hold up everything else for a second. */
export async function transformAside(
  ...[bytes, mediaType, map, allowDownloadLinks]: Parameters<typeof transformDocument>
): Promise<string> {
  const entry = new URL(`transform-thread${path.extname(import.meta.url)}`, import.meta.url);
  if (bytes.length < MIN_BYTES || !existsSync(entry)) {
    const { transformDocument: transform } = await import('./transform.ts');
    return transform(bytes, mediaType, map, allowDownloadLinks);
  }
  const thread = new Worker(entry, { workerData: { bytes, mediaType, allowDownloadLinks } });
  try {
    const [references] = await once(thread, 'message');
    thread.postMessage(references.map((reference: Parameters<typeof map>) => map(...reference)));
    const [text] = await once(thread, 'message');
    return text as string;
  } finally {
    await thread.terminate();
  }
}
