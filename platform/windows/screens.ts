import type { ProtocolSession } from '../chromium/protocol.ts';
import type { Bounds, ScreensPort } from '../ports.ts';

/** Room for any window: only a window can tell what screens there are, so before the first one every place counts. */
const ANYWHERE: Bounds = { x: -131_072, y: -131_072, width: 262_144, height: 262_144 };
const REACHABLE = { width: 120, height: 80 };

export class Screens implements ScreensPort {
  #areas: readonly Bounds[] = [];

  workAreas(): readonly Bounds[] {
    return this.#areas.length > 0 ? this.#areas : [ANYWHERE];
  }

  async refresh(page: ProtocolSession): Promise<void> {
    const { screenInfos } = await page.send('Emulation.getScreenInfos');
    this.#areas = screenInfos
      .toSorted((left, right) => Number(right.isPrimary) - Number(left.isPrimary))
      .map(({ availLeft, availTop, availWidth, availHeight }) => ({
        x: availLeft,
        y: availTop,
        width: availWidth,
        height: availHeight,
      }));
  }

  /** True when a window there can be taken hold of by its title bar. */
  reach(bounds: Bounds): boolean {
    return this.workAreas().some((area) => isReachable(bounds, area));
  }

  /** The nearest place at which all of a window is on the first screen. */
  moveInside({ x, y, width, height }: Bounds): { x: number; y: number } {
    const [area = ANYWHERE] = this.#areas;
    return {
      x: Math.max(area.x, Math.min(x, area.x + area.width - width)),
      y: Math.max(area.y, Math.min(y, area.y + area.height - height)),
    };
  }

  /** The requested position when the window can be reached there, else the middle of the first screen. */
  place(size: { width: number; height: number }, wished: { x: number; y: number } | null): Bounds {
    if (wished !== null && this.reach({ ...size, ...wished })) return { ...size, ...wished };
    const [first = { x: 0, y: 0, ...size }] = this.#areas;
    const width = Math.min(size.width, first.width);
    const height = Math.min(size.height, first.height);
    return {
      x: first.x + Math.floor((first.width - width) / 2),
      y: first.y + Math.floor((first.height - height) / 2),
      width,
      height,
    };
  }
}

function isReachable(bounds: Bounds, area: Bounds): boolean {
  const overlap =
    Math.min(bounds.x + bounds.width, area.x + area.width) - Math.max(bounds.x, area.x) >= REACHABLE.width;
  return overlap && bounds.y >= area.y && bounds.y + REACHABLE.height <= area.y + area.height;
}
