import process from 'node:process';

export function windowsSystemRoot(): string {
  return process.env['SystemRoot'] ?? 'C:\\Windows';
}

/** For a child that needs nothing of ours. On Windows, Node.js and Python do not start without this variable. */
export function bareEnvironment(): NodeJS.ProcessEnv {
  const { SystemRoot } = process.env;
  return SystemRoot === undefined ? {} : { SystemRoot };
}
