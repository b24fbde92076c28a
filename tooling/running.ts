import path from 'node:path';
import process from 'node:process';
import { findPlaces } from '../platform/host/places.ts';
import { ROOT } from './tool.ts';

/** Set for runs that must not meet the developer's own one: tests, trials, several at once. */
export const TEST_DATA_FOLDER = process.env['OSTREL_DEVELOPMENT_TEST_USER_DATA_PATH'];

/** Where the instance that `npm start` runs keeps its data and answers commands. */
export function dataFolder(): string {
  return (
    TEST_DATA_FOLDER ?? path.join(findPlaces(ROOT, false, process.env).applicationData, 'Ostrel Runtime')
  );
}
