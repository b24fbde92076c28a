// Runs as a worker thread.
import { parentPort, workerData } from 'node:worker_threads';
import { convertCache } from './cache-conversion.ts';
import { isUnusableDatabase } from './errors.ts';

try {
  convertCache(workerData.file);
  parentPort?.postMessage('converted');
} catch (error) {
  // Errors lose their class on the way between threads.
  if (!isUnusableDatabase(error)) throw error;
  parentPort?.postMessage('unusable');
}
