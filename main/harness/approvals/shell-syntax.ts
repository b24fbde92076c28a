// Enough of a shell's syntax to describe a command line. Whether it may run is decided elsewhere.

/** Every character, with whether a backslash or a quote takes its meaning away. */
function* scan(
  text: string,
): Generator<{ character: string; quote: string; role: 'escape' | 'escaped' | 'quote' | 'plain' }> {
  let quote = '';
  let escaped = false;
  for (const character of text) {
    if (escaped) {
      escaped = false;
      yield { character, quote, role: 'escaped' };
    } else if (character === '\\' && quote !== "'") {
      escaped = true;
      yield { character, quote, role: 'escape' };
    } else if (character === quote || (quote === '' && (character === '"' || character === "'"))) {
      quote = quote === '' ? character : '';
      yield { character, quote, role: 'quote' };
    } else yield { character, quote, role: 'plain' };
  }
}

/** The text with every quoted or escaped character replaced by "_", unit for unit. */
function masked(text: string, keeps: (quote: string) => boolean): string {
  let result = '';
  for (const { character, quote, role } of scan(text)) {
    result += role === 'plain' && keeps(quote) ? character : '_'.repeat(character.length);
  }
  return result;
}

export function splitShellSegments(line: string): string[] {
  let start = 0;
  const commands: string[] = [];
  for (const { 0: separator, index } of masked(line, (quote) => quote === '').matchAll(/[;\n|]|&&/g)) {
    commands.push(line.slice(start, index));
    start = index + separator.length;
  }
  return [...commands, line.slice(start)].map((command) => command.trim()).filter(Boolean);
}

/** True when the shell would do more than run the program: redirect, substitute, group or go to the background. */
export function hasShellEffects(command: string): boolean {
  return (
    /[&<>()]/.test(masked(command, (quote) => quote === '')) ||
    /`|\$\(/.test(masked(command, (quote) => quote !== "'"))
  );
}

/** Undefined when a quote is left open. */
export function tokenizeShell(command: string): string[] | undefined {
  const tokens = [''];
  let last;
  for (last of scan(command)) {
    const { character, quote, role } = last;
    if (role === 'plain' && quote === '' && /\s/.test(character)) tokens.push('');
    else if (role === 'plain' || role === 'escaped') tokens[tokens.length - 1] += character;
  }
  if (last?.role === 'escape') tokens[tokens.length - 1] += '\\';
  return last?.quote ? undefined : tokens.filter(Boolean);
}
