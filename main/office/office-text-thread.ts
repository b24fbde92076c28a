// Runs as a worker thread.
import { parentPort, workerData } from 'node:worker_threads';
import { extractOfficeText } from './office-text.ts';

parentPort?.postMessage(extractOfficeText(workerData.bytes, workerData.kind));
