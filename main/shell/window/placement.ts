/*
 * Keeps one window placement in a small JSON file and decides whether a stored one is still fit to
 * open. Saving and loading both go through the same strict parser, so what is written can be read
 * back by the same version, and a value out of range is refused instead of clamped. Loading adds a
 * check against the current screens, because a monitor may have gone since the placement was
 * saved. A damaged file makes the load reject, which callers must tell apart from the null they
 * get for no usable placement.
 */
import path from 'node:path';
import { hasExactKeys, isPlainRecord, isWholeNumberWithin } from '../../contracts/values/records.ts';
import { PrivateRecordFile, type PrivateRecordProblem } from '../../support/private-record.ts';
import type { Bounds } from '../../../platform/ports.ts';

const DESKTOP_WINDOW_STATE_SCHEMA_VERSION = 1;
/**
 * Also the lower limit for a stored width: a saved 919 makes the whole placement invalid.
 */
export const MINIMUM_WINDOW_WIDTH = 920;
export const MINIMUM_WINDOW_HEIGHT = 640;
const MAX_STATE_BYTES = 4096;
const MAXIMUM_WINDOW_DIMENSION = 32_768;
const MAXIMUM_COORDINATE_MAGNITUDE = 131_072;
const MINIMUM_VISIBLE_WIDTH = 120;
const MINIMUM_VISIBLE_HEIGHT = 80;

/** Where the member left the window: its outer bounds when not maximized. */
export interface DesktopWindowPlacement {
  readonly bounds: Bounds;
  readonly maximized: boolean;
}

const PROBLEMS = {
  invalid: 'invalid-state-file',
  'read-failed': 'state-read-failed',
  'write-failed': 'state-write-failed',
  'unsafe-directory': 'unsafe-state-directory',
  'unsafe-file': 'unsafe-state-file',
} as const satisfies Record<PrivateRecordProblem, string>;

class DesktopWindowStateStoreError extends Error {
  override readonly name = 'DesktopWindowStateStoreError';
  readonly code: (typeof PROBLEMS)[PrivateRecordProblem];

  constructor(problem: PrivateRecordProblem, cause?: unknown) {
    super(PROBLEMS[problem], { cause });
    this.code = PROBLEMS[problem];
  }
}

export class FileDesktopWindowStateStore {
  readonly #file: PrivateRecordFile;

  constructor(file: string) {
    // Resolving changes a relative path, a trailing slash or a '..' segment, so only a path that
    // is already in its final form equals its resolved self.
    if (file === '' || path.resolve(file) !== file) {
      throw new TypeError('Desktop window-state path must be absolute and normalized.');
    }
    this.#file = new PrivateRecordFile(file, {
      maxBytes: MAX_STATE_BYTES,
      fail: (problem, cause) => new DesktopWindowStateStoreError(problem, cause),
    });
  }

  /** Null without a saved placement, and for one that would open off every screen. */
  async load(displays: readonly Bounds[]): Promise<DesktopWindowPlacement | null> {
    const placement = await this.#file.readJson(parseDesktopWindowPlacement);
    return placement && placementIsVisible(placement, displays) ? placement : null;
  }

  async save(placement: DesktopWindowPlacement): Promise<void> {
    const schemaVersion = DESKTOP_WINDOW_STATE_SCHEMA_VERSION;
    // Parsing before writing turns a bad placement into a rejection while the file is still
    // untouched.
    const { bounds, maximized } = parseDesktopWindowPlacement({ schemaVersion, ...placement });
    // The four numbers are picked by name, so the key order in the file does not depend on the
    // caller's object.
    const { x, y, width, height } = bounds;
    await this.#file.write(JSON.stringify({ schemaVersion, bounds: { x, y, width, height }, maximized }));
  }
}

function parseDesktopWindowPlacement(value: unknown): DesktopWindowPlacement {
  if (!isPlainRecord(value)) throw new TypeError('Desktop window state must be an object.');
  if (!hasExactKeys(value, ['bounds', 'maximized', 'schemaVersion'])) {
    throw new TypeError('Desktop window state contains unexpected fields.');
  }
  const { maximized, schemaVersion } = value;
  if (schemaVersion !== DESKTOP_WINDOW_STATE_SCHEMA_VERSION || typeof maximized !== 'boolean') {
    throw new TypeError('Desktop window state header is invalid.');
  }
  return Object.freeze({ bounds: parseBounds(value['bounds']), maximized });
}

function parseBounds(value: unknown): Bounds {
  if (!isPlainRecord(value) || !hasExactKeys(value, ['height', 'width', 'x', 'y'])) {
    throw new TypeError('Desktop window bounds are invalid.');
  }
  // Checks one number of the record against inclusive limits; a missing, fractional or too large
  // one throws and no partial bounds are returned.
  const read = (key: string, least: number, most: number) => {
    const number = value[key];
    if (!isWholeNumberWithin(number, least, most)) {
      throw new TypeError('Desktop window-state coordinate is invalid.');
    }
    return number;
  };
  return Object.freeze({
    x: read('x', -MAXIMUM_COORDINATE_MAGNITUDE, MAXIMUM_COORDINATE_MAGNITUDE),
    y: read('y', -MAXIMUM_COORDINATE_MAGNITUDE, MAXIMUM_COORDINATE_MAGNITUDE),
    width: read('width', MINIMUM_WINDOW_WIDTH, MAXIMUM_WINDOW_DIMENSION),
    height: read('height', MINIMUM_WINDOW_HEIGHT, MAXIMUM_WINDOW_DIMENSION),
  });
}

/** Enough of the title bar must lie on one screen to get hold of the window. */
export function placementIsVisible({ bounds }: DesktopWindowPlacement, displays: readonly Bounds[]): boolean {
  return displays.some((area) => {
    // Negative when window and screen are apart: x 100 with width 1000 against a screen from 5000
    // to 6920 gives 1100 - 5000 = -3900. Overlaps are judged per screen and not added up, so 100
    // pixels on each of two screens is not enough.
    const overlap = Math.min(bounds.x + bounds.width, area.x + area.width) - Math.max(bounds.x, area.x);
    return (
      overlap >= MINIMUM_VISIBLE_WIDTH &&
      bounds.y >= area.y &&
      bounds.y + MINIMUM_VISIBLE_HEIGHT <= area.y + area.height
    );
  });
}
