import { braceExpand, unescape } from 'minimatch';
import { isCriticalPath } from '../critical-paths.ts';
import { isEnvironmentFile, pathComponents, SENSITIVE_PARTS } from '../sensitive-names.ts';
import type { ShellWord } from './policy-input.ts';

const MAX_BRACE_RESULTS = 256;

const COUNT_OPTIONS: ReadonlySet<string> = new Set(['-n', '-c', '--lines', '--bytes']);
const COUNT = /^[+-]?\d+[kmgb]*$/i;
const PATH_START = /^(?:\/|~[\w.+-]*(?:\/|$)|[A-Za-z]:[\\/]|\.\.?[\\/])/;

/** The words of a command that name files. A command that only reads has no other arguments than those. */
export function shellPathOperands(words: readonly ShellWord[], readOnly: boolean): ShellWord[] {
  return words.flatMap((word, index) => {
    const { program, executable, value } = word;
    const takesCount =
      (program === 'head' || program === 'tail') && COUNT_OPTIONS.has(words[index - 1]?.value ?? '');
    if (readOnly && takesCount && COUNT.test(value)) return [];
    const isFile = (readOnly && !executable && !value.startsWith('-')) || isRedirectedFile(word);
    return (
      expandBraces(withoutOptionName(word))
        .filter((operand) => isFile || looksLikePath(operand))
        // Running a system program is allowed.
        .filter((operand) => !executable || !isCriticalPath(operand.value))
    );
  });
}

function isRedirectedFile({ redirection, value }: ShellWord): boolean {
  if (redirection === undefined || redirection === '<<<') return false;
  return !(redirection.endsWith('&') && /^(?:\d+|-)$/.test(value));
}

function withoutOptionName(word: ShellWord): ShellWord {
  const strip = (text: string) => text.replace(/^-[^=]*=/, '');
  return {
    ...word,
    value: strip(word.value),
    ...(word.pattern !== undefined && { pattern: strip(word.pattern) }),
  };
}

function expandBraces(word: ShellWord): ShellWord[] {
  if (!word.pattern?.includes('{')) return [word];
  const patterns = braceExpand(word.pattern, { braceExpandMax: MAX_BRACE_RESULTS });
  // What lies beyond the limit is still judged by the names that are written in it.
  if (patterns.length >= MAX_BRACE_RESULTS) patterns.push(word.pattern);
  return patterns.map((pattern) => ({ ...word, pattern, value: unescape(pattern, { magicalBraces: true }) }));
}

function looksLikePath({ value, pattern, program }: ShellWord): boolean {
  const components = pathComponents(value);
  const mayMatchHiddenName = pathComponents(pattern ?? '').some((part) => /^\..*[*?[]/.test(part));
  // Echoed or in a here-document, ".env" is a line of text, as for a .gitignore.
  const namesEnvironmentFile =
    !['', 'echo', 'printf'].includes(program) && isEnvironmentFile(components.at(-1) ?? '');
  return (
    PATH_START.test(value) ||
    components.some((part) => SENSITIVE_PARTS.has(part.toLowerCase())) ||
    mayMatchHiddenName ||
    namesEnvironmentFile
  );
}
