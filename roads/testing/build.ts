import { buildForRoads } from '../../tooling/build.ts';

/** Runs before the workers start, which would otherwise all make the same build. A failure shows in their tests. */
export default async function buildOnce(): Promise<void> {
  await buildForRoads().catch(() => undefined);
}
