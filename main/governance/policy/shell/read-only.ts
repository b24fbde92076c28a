const MAY_DO_MORE = /[<>`$\\\n\r(){}]/;
const QUOTED = /"[^"]*"|'[^']*'/g;
const READING_PROGRAM = /^\s*(?:\/bin\/|\/usr\/bin\/)?(?:ls|cat|head|tail|pwd)(?:\s|$)/;

/** True only for commands that plainly do nothing but read. */
export function isReadOnlyShellCommand(command: string): boolean {
  if (MAY_DO_MORE.test(command)) return false;
  // What is left of a quote after this was never closed, and a lone "&" starts a second command.
  const segments = command.replaceAll(QUOTED, '_').split(/&&|\|\||[;|]/);
  return segments.every((segment) => !/["'&]/.test(segment) && READING_PROGRAM.test(segment));
}
