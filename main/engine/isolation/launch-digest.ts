import { compareKeys } from '../../support/canonical-json.ts';
import { sha256 } from '../../support/digest.ts';
import type { SidecarLaunchSpecification } from './types.ts';

/** Changes with any path, argument or variable of a launch, but not with the order of the variables. */
export function calculateLaunchSha256(launch: SidecarLaunchSpecification): string {
  const variables = Object.entries(launch.environment).toSorted(([left], [right]) =>
    compareKeys(left, right),
  );
  return sha256(
    JSON.stringify([launch.executablePath, launch.workingDirectory, launch.arguments, variables]),
  );
}
