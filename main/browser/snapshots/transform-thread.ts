// Runs as a worker thread. What a reference becomes is known only outside, so the document is gone through twice.
import { once } from 'node:events';
import { parentPort, workerData } from 'node:worker_threads';
import { transformDocument } from './transform.ts';

const { bytes, mediaType, allowDownloadLinks } = workerData;
const references: [reference: string, isDownload: boolean][] = [];
const collect = (reference: string, isDownload = false) => {
  references.push([reference, isDownload]);
  return reference;
};
await transformDocument(bytes, mediaType, collect, allowDownloadLinks);
parentPort?.postMessage(references);
const [mapped] = await once(parentPort!, 'message');
const next = mapped.values();
parentPort?.postMessage(
  await transformDocument(bytes, mediaType, () => next.next().value, allowDownloadLinks),
);
