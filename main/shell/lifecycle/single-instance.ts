import type { InstancePort } from '../../../platform/ports.ts';

/** A start that shows no window, as at login. */
export const BACKGROUND_ARGUMENT = '--background';

export interface SingleInstance {
  readonly acquired: boolean;
  /** Whoever starts Ostrel from now on gets it again once this process has ended. */
  readonly beginEnding: () => void;
  readonly dispose: () => void;
}

/** The first process keeps the place; a later one hands its command line over and has to quit. */
export function registerSingleInstance(
  instance: InstancePort,
  onSecondStart: (commandLine: readonly string[]) => void,
): SingleInstance {
  if (!instance.take().acquired) {
    return { acquired: false, beginEnding: () => undefined, dispose: () => undefined };
  }
  const stopListening = instance.onSecondStart(onSecondStart);
  return {
    acquired: true,
    beginEnding: () => instance.beginEnding(),
    dispose: () => {
      stopListening();
      instance.release();
    },
  };
}

export function isBackgroundCommandLine(commandLine: readonly string[]): boolean {
  return commandLine.includes(BACKGROUND_ARGUMENT);
}
