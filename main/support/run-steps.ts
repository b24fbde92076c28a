/** Runs every step in order, also after one has failed, and then throws the failures together. */
export async function runEveryStep(message: string, steps: Iterable<() => unknown>): Promise<void> {
  const failures: unknown[] = [];
  for (const step of steps) {
    try {
      await step();
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw new AggregateError(failures, message);
}

/** Says which step begins, so that the one that never ends can be named. */
export function nameSteps(
  enterStep: (name: string) => void,
  steps: Readonly<Record<string, () => unknown>>,
): (() => unknown)[] {
  return Object.entries(steps).map(([name, step]) => () => {
    enterStep(name);
    return step();
  });
}
