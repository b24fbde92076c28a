import process from 'node:process';

/** Ends this program when the launcher that started it is gone, however it went. */
export function endWithLauncher(end: () => void = () => process.exit(1)): void {
  if (!process.connected) return;
  process.once('disconnect', end);
  process.channel?.unref();
}
