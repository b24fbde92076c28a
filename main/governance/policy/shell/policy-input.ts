import { wordSet } from '../../../contracts/values/text.ts';
import { IS_WINDOWS } from '../critical-paths.ts';
import { FIND_ACTION, LAUNCHERS, POSIX_SHELLS, SHELL_CONSUMERS } from './starters.ts';
import { ASSIGNMENT, operatorAt, programName, skippedAt, wordAt, type ScannedWord } from './words.ts';

const MAX_NESTING = 4;

/** What follows one of these programs or keywords is a command of its own. */
const COMMAND_STARTS: ReadonlySet<string> = new Set([
  ...LAUNCHERS,
  ...wordSet('env exec if then elif else while until do ! {'),
]);
const LAUNCHER_SETTING = /^(?:-|\d|\{\}$)/;

const VARIABLE = /\$(?:(\w+)|\{(\w+)\})/g;
const MAX_SUBSTITUTED_LENGTH = 1024;
/** Only PowerShell ends a line with a carriage return too. To other shells it is text, and "EOF\r" ends no document. */
const LINE_END = IS_WINDOWS ? /\r?\n?$/ : /\n$/;
const HERE_DOCUMENT_WORD = /(?:[^\s;|&<>"']|"[^"\n]*"|'[^'\n]*')+/g;

export interface ShellWord {
  readonly value: string;
  readonly executable: boolean;
  /** Of the command that the word belongs to; empty in a here-document. */
  readonly program: string;
  /** The operator whose target the word is. */
  readonly redirection?: string;
  readonly pattern?: string;
}

export interface ShellPolicyInput {
  readonly words: readonly ShellWord[];
  /** The command without the quoted text that is only data to an ordinary program. */
  readonly destructiveText: string;
}

/** Reads a command as a shell would, nested commands and here-documents included, without running anything. */
export function shellPolicyInput(text: string, depth = 0): ShellPolicyInput {
  return new CommandReader(text, depth).read();
}

function isCommandArgument(program: string, previous: string): boolean {
  if (POSIX_SHELLS.includes(program)) return /^-[a-z]*c$/.test(previous);
  if (program === 'cmd') return /^\/[ck]$/i.test(previous);
  if (program === 'powershell' || program === 'pwsh') return /^-c(?:ommand)?$/i.test(previous);
  return program === 'eval';
}

const newCommand = () => ({ expectsProgram: true, launched: false, program: '', previous: '' });

class CommandReader {
  readonly #text: string;
  readonly #depth: number;
  readonly #words: ShellWord[] = [];
  readonly #source: string[] = [];
  /** Quoted text, which counts only when a shell might be handed it. */
  readonly #literals: string[] = [];
  readonly #hereDocuments: { delimiter: string; literal: boolean; tabs: boolean }[] = [];
  /** What the command itself has assigned so far. */
  readonly #variables = new Map<string, string>();
  #index = 0;
  #feedsShell = false;
  #command = newCommand();
  #redirection: string | undefined;

  constructor(text: string, depth: number) {
    this.#text = text;
    this.#depth = depth;
  }

  read(): ShellPolicyInput {
    while (this.#index < this.#text.length) {
      const skipped = skippedAt(this.#text, this.#index);
      this.#index += skipped.length;
      if (skipped !== '' || this.#readOperator()) continue;
      const word = wordAt(this.#text, this.#index);
      this.#index = word.end;
      // A line continuation between two words is no word.
      if (word.value === '' && !word.quoted) continue;
      if (this.#redirection === undefined) this.#readCommandWord(word);
      else this.#readTarget(word, this.#redirection);
      this.#redirection = undefined;
    }
    const counted = this.#feedsShell ? [...this.#source, ...this.#literals] : this.#source;
    return { words: this.#words, destructiveText: counted.join(' ') };
  }

  #take(sticky: RegExp): string {
    sticky.lastIndex = this.#index;
    const taken = sticky.exec(this.#text)?.[0] ?? '';
    this.#index += taken.length;
    return taken;
  }

  #readOperator(): boolean {
    const descriptor = this.#take(/\d+(?=[<>])/y);
    const operator = operatorAt(this.#text, this.#index);
    if (operator === undefined) return false;
    this.#index += operator.length;
    this.#source.push(descriptor + operator);
    this.#redirection = /[<>]/.test(operator) ? operator : undefined;
    if (this.#redirection === undefined) this.#command = newCommand();
    if (operator === '\n') this.#readHereDocuments();
    return true;
  }

  #readHereDocuments(): void {
    for (const { delimiter, literal, tabs } of this.#hereDocuments.splice(0)) {
      let body = '';
      while (this.#index < this.#text.length) {
        const line = this.#take(/[^\n]*\n?/y);
        if ((tabs ? line.replace(/^\t+/, '') : line).replace(LINE_END, '') === delimiter) break;
        body += line;
      }
      for (const [word] of body.matchAll(HERE_DOCUMENT_WORD)) {
        this.#words.push({ value: word.replaceAll(/["']/g, ''), executable: false, program: '' });
      }
      // The shell substitutes commands in an unquoted body, so that one always counts.
      (literal ? this.#literals : this.#source).push(body);
    }
  }

  #readTarget(word: ScannedWord, redirection: string): void {
    if (redirection === '<<' || redirection === '<<-') {
      this.#hereDocuments.push({ delimiter: word.value, literal: word.quoted, tabs: redirection === '<<-' });
      this.#source.push('delimiter');
      return;
    }
    this.#addWord(word, { executable: false, redirection });
    this.#source.push(word.dynamic ? word.raw : 'target');
    if (redirection === '<<<') this.#literals.push(word.raw);
  }

  #readCommandWord(word: ScannedWord): void {
    const command = this.#command;
    const name = programName(word.value);
    if (command.program === 'find' && FIND_ACTION.test(command.previous)) command.expectsProgram = true;
    const isSetting = ASSIGNMENT.test(word.value) || (command.launched && LAUNCHER_SETTING.test(word.value));
    const executable = command.expectsProgram && !isSetting;
    if (SHELL_CONSUMERS.has(name) && (executable || command.launched)) this.#feedsShell = true;

    if (executable) {
      command.program = name;
      command.expectsProgram = COMMAND_STARTS.has(name);
      command.launched ||= command.expectsProgram;
      this.#addWord(word, { executable });
      this.#source.push(word.dynamic ? `${word.raw} ${this.#substituted(word.value)}` : word.value);
    } else {
      this.#addWord(word, { executable });
      this.#readArgument(word);
      const assigned = ASSIGNMENT.exec(word.value)?.[0];
      if (assigned) {
        this.#variables.set(assigned.slice(0, -1), this.#substituted(word.value.slice(assigned.length)));
      }
    }
    command.previous = word.value;
  }

  /** After "X=rm", "$X" is "rm". The cut keeps a chain of doubling assignments small. */
  #substituted(text: string): string {
    return text
      .replaceAll(
        VARIABLE,
        (_, bare?: string, braced?: string) => this.#variables.get(bare ?? braced ?? '') ?? '',
      )
      .slice(0, MAX_SUBSTITUTED_LENGTH);
  }

  #readArgument(word: ScannedWord): void {
    const { program, previous } = this.#command;
    // Git's own options decide whether it destroys anything, so none of them is masked.
    const isLiteral = word.quoted && !word.dynamic && program !== 'git';
    if (isLiteral) this.#literals.push(word.raw);
    if (isCommandArgument(program, previous) && this.#depth < MAX_NESTING) {
      const nested = shellPolicyInput(word.value, this.#depth + 1);
      this.#words.push(...nested.words);
      this.#source.push(nested.destructiveText);
      if (word.dynamic) this.#source.push(word.raw);
    } else {
      const isPlainWord = !word.dynamic && /^[\w.-]+$/.test(word.value);
      this.#source.push(isLiteral ? '"literal"' : isPlainWord ? word.value : word.raw);
    }
  }

  #addWord({ value, pattern }: ScannedWord, role: Pick<ShellWord, 'executable' | 'redirection'>): void {
    this.#words.push({
      value,
      program: this.#command.program,
      ...role,
      ...(pattern !== undefined && { pattern }),
    });
  }
}
