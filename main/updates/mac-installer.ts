import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { z } from 'zod';
import { readPlist, runningCommandsSync } from './leftovers/mac-probes.ts';
import { bundleOf } from './mac-bundle.ts';

const INSTALLER_LOCATIONS = ['Resources/ShipIt', 'Versions/A/Resources/ShipIt'];

interface YieldOptions {
  readonly applicationId: string;
  readonly executablePath: string;
  readonly homePath: string;
  readonly version: string;
}

/** Whether the shell's own installer is replacing this very bundle with another version. Any doubt is a no. */
export function shouldYieldToMacInstaller(
  { applicationId, executablePath, homePath, version }: YieldOptions,
  probe = { readPlist, runningCommands: runningCommandsSync },
): boolean {
  const bundle = bundleOf(executablePath);
  if (bundle === null) return false;
  const installerId = `${applicationId}.ShipIt`;
  const cache = path.join(homePath, 'Library', 'Caches', installerId);
  const stateFile = path.join(cache, 'ShipItState.plist');
  const folder = z.string().transform((url) => path.resolve(fileURLToPath(url)));
  try {
    const { targetBundleURL: target, updateBundleURL: update } = z
      .object({
        bundleIdentifier: z.literal(applicationId),
        launchAfterInstallation: z.literal(true),
        targetBundleURL: folder,
        updateBundleURL: folder,
      })
      .parse(probe.readPlist(stateFile));
    if (target !== bundle || !/^update\.[^/]+\/[^/]+\.app$/.test(path.relative(cache, update))) return false;
    const { CFBundleShortVersionString: next } = z
      .object({ CFBundleIdentifier: z.literal(applicationId), CFBundleShortVersionString: z.string().min(1) })
      .parse(probe.readPlist(path.join(update, 'Contents', 'Info.plist')));
    if (next === version) return false;
    const framework = path.join(bundle, 'Contents', 'Frameworks', 'Squirrel.framework');
    const installers = INSTALLER_LOCATIONS.map(
      (place) => `${path.join(framework, place)} ${installerId} ${stateFile}`,
    );
    return probe.runningCommands().some((line) => installers.includes(line.trim()));
  } catch {
    return false;
  }
}
