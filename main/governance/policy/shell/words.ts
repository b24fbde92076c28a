import { IS_WINDOWS } from '../critical-paths.ts';

/** Longest first, wherever one begins with another. */
const OPERATOR = /&>>|&>|>>|>\||<<-|<<<|<<|<&|>&|<>|<|>|&&|\|\||;;|[;|&\n()]/y;
/** PowerShell skips all white space. To other shells only this is a blank, and the rest is text like any other. */
const POSIX_BLANK = /[ \t\n]/;
const ESCAPABLE_IN_DOUBLE_QUOTES = '$`\\"\n';

export const ASSIGNMENT = /^[A-Za-z_]\w*=/;

export interface ScannedWord {
  /** Without its quotes, and with escapes applied. */
  readonly value: string;
  readonly raw: string;
  readonly quoted: boolean;
  /** The shell would substitute something in it. */
  readonly dynamic: boolean;
  /** The word as a glob, when it has a wildcard or brace outside quotes; quoted characters are escaped. */
  readonly pattern: string | undefined;
  /** False when a quote is still open at the end of the text. */
  readonly closed: boolean;
  readonly end: number;
}

/** The blanks or the comment that begin there; empty when a word or an operator does. */
export function skippedAt(text: string, index: number, windows = IS_WINDOWS): string {
  const skipped = windows ? /[^\S\n]+|#[^\n]*/y : /[ \t]+|#[^\n]*/y;
  skipped.lastIndex = index;
  return skipped.exec(text)?.[0] ?? '';
}

export function operatorAt(text: string, index: number): string | undefined {
  OPERATOR.lastIndex = index;
  return OPERATOR.exec(text)?.[0];
}

/** On Windows a backslash separates folders and escapes nothing. */
export function wordAt(text: string, start: number, windows = IS_WINDOWS): ScannedWord {
  const blank = windows ? /\s/ : POSIX_BLANK;
  let value = '';
  let pattern = '';
  let quote = '';
  let [quoted, dynamic, hasWildcard] = [false, false, false];
  const addLiteral = (character: string) => {
    value += character;
    pattern += windows && character === '\\' ? '/' : character.replace(/[*?[\]{},\\]/, '\\$&');
  };

  let end = start;
  for (; end < text.length; end += 1) {
    const character = text.charAt(end);
    const next = text.charAt(end + 1);
    const escapes = quote === '' || (quote === '"' && ESCAPABLE_IN_DOUBLE_QUOTES.includes(next));
    if (character === '\\' && !windows && next !== '' && escapes) {
      if (next !== '\n') addLiteral(next);
      end += 1;
    } else if (character === quote) {
      quote = '';
    } else if (quote === '' && (character === '"' || character === "'")) {
      quote = character;
      quoted = true;
    } else if (quote === '' && (blank.test(character) || operatorAt(text, end))) {
      break;
    } else {
      dynamic ||= quote !== "'" && (character === '$' || character === '`');
      if (quote !== '' || character === '\\') {
        addLiteral(character);
      } else {
        value += character;
        pattern += character;
        hasWildcard ||= '*?[{'.includes(character);
      }
    }
  }
  const raw = text.slice(start, end);
  return {
    value,
    raw,
    quoted,
    dynamic,
    pattern: hasWildcard ? pattern : undefined,
    closed: quote === '',
    end,
  };
}

/** "C:\Tools\Python3.exe" is "python3". */
export function programName(word: string): string {
  return (word.split(/[\\/]/).at(-1) ?? '').toLowerCase().replace(/\.exe$/, '');
}
