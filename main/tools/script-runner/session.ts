// One run as the host sees it: its grants become tools and globals, and the engine's record becomes its result.
import { cutText } from '../../contracts/values/text.ts';
import type {
  CallAnswer,
  CallMessage,
  HostMessage,
  RunMessage,
  RunnerMessage,
  ScriptError,
  ScriptResult,
} from '../../scripts/protocol.ts';
import { Tool } from './catalogue/tools.ts';
import { execute } from './run/executor.ts';
import type { HostFunction } from './run/host-values.ts';
import { MAX_STRING_LENGTH } from './values/limits.ts';

const IMPORTS_MESSAGE =
  "Imports aren't available in Zave Zezu. Tools are already in `tools`, and files and web requests go through listFiles, readFile and fetch.";
const TYPESCRIPT_HINT =
  '. If this is TypeScript syntax (type annotations, interfaces, `as` casts), remove it: Zave Zezu runs plain JavaScript.';

/** A script can make texts of hundreds of megabytes, and the host reads each message in one piece. */
const MAX_CALL_LENGTH = 4 * MAX_STRING_LENGTH;

const encode = (message: RunnerMessage) => JSON.stringify(message);

/** JSON would make both of them empty objects, and a request would go out without its login. */
function withEntries(_key: string, value: unknown): unknown {
  // `JSON.stringify` passes nested values through here as well, so the headers inside the options
  // of a `fetch` call are covered.
  return value instanceof Headers || value instanceof Map ? Object.fromEntries(value) : value;
}

const NOT_RUN: ScriptResult = {
  ok: false,
  error: { kind: 'ExecutionFailure', message: 'The script could not be run.' },
  toolCalls: [],
};

/** Stays on one line: the parser counts these two characters as line breaks. */
function inputDeclaration(input: unknown): string {
  // An absent input becomes `null`, because `JSON.stringify(undefined)` gives no text at all.
  const text = JSON.stringify(input ?? null);
  return `const input = ${text.replaceAll('\u2028', '\\u2028').replaceAll('\u2029', '\\u2029')}; `;
}

/** Takes the prefix out of the positions on line 1. Both kinds end their message; the program's own text stays. */
function withoutPrefix({ kind, message, location }: ScriptError, prefixLength: number): ScriptError {
  // A position inside the prefix itself would turn negative, so it is held at 0.
  const shift = (column: number) => Math.max(0, column - prefixLength);
  // The patterns match only the digits of the column, with the text around them in lookarounds, so
  // the replacement leaves the rest of the message alone.
  const corrected = (position: RegExp) =>
    message.replace(position, (column) => String(shift(Number(column))));
  if (kind === 'ParseError') {
    const isImport = message.includes("'import' and 'export' may appear only");
    return { kind, message: isImport ? IMPORTS_MESSAGE : corrected(/(?<=\(1:)\d+(?=\)$)/) + TYPESCRIPT_HINT };
  }
  // Later lines are not moved by the prefix. An error without a location gets no `location` key.
  if (location?.line !== 1) return { kind, message, ...(location && { location }) };
  return {
    kind,
    message: corrected(/(?<=\(line 1, col )\d+(?=\)$)/),
    location: { line: 1, column: shift(location.column) },
  };
}

export class Session {
  readonly #send: (text: string) => void;
  /**
   * Calls sent to the host and not yet answered, by id. What is left when the script ends goes
   * into the warning about stopped calls.
   */
  readonly #pending = new Map<
    number,
    { readonly name: string; readonly complete: (answer: CallAnswer) => void }
  >();
  #lastId = 0;

  /** `send` gets each message as JSON text. */
  constructor(send: (text: string) => void) {
    this.#send = send;
  }

  receive(message: HostMessage): void {
    if (message.type === 'tool_result') {
      // An answer with an id that is not pending is ignored.
      this.#pending.get(message.id)?.complete(message);
      this.#pending.delete(message.id);
      return;
    }
    // A rejected run is replaced by NOT_RUN, so the host gets a `done` message in that case too.
    void this.#run(message)
      .catch(() => NOT_RUN)
      .then((result) => this.#send(encode({ type: 'done', result })));
  }

  async #run({ code, tools, globals, input, limits }: RunMessage): Promise<ScriptResult> {
    const prefix = inputDeclaration(input);
    const { toolCalls: calls, ...output } = await execute({
      code: prefix + code,
      tools: Object.fromEntries(tools.map((name) => [name, this.#tool(name)])),
      extensions: [
        { name: 'host', globals: Object.fromEntries(globals.map((name) => [name, this.#global(name)])) },
      ],
      limits,
    });
    const toolCalls = calls.map(({ name }) => name);
    if (!output.ok) {
      const error = withoutPrefix(output.error, prefix.length);
      // The message is cut only after its position is corrected. The position is matched at the
      // very end, and cutting first could remove it.
      return {
        ...output,
        error: { ...error, message: cutText(error.message, MAX_STRING_LENGTH) },
        toolCalls,
      };
    }
    const { warnings: diagnostics = [], ...rest } = output;
    // Calls left without an answer are reported only for a script that succeeded. A failed one
    // returns above with its error.
    const warnings = [
      ...diagnostics.map((diagnostic) => withoutPrefix(diagnostic, prefix.length).message),
      ...this.#stoppedCallsWarning(),
    ];
    return { ...rest, ...(warnings.length > 0 && { warnings }), toolCalls };
  }

  #tool(name: string): Tool {
    const execute = (input: unknown) => this.#askHost('tool_call', name, input);
    return new Tool({ description: name, input: { type: 'object' }, output: {}, execute });
  }

  #global(name: string): HostFunction {
    // `fetch` sends its whole argument list, since its options come second. Other globals send
    // their first argument and drop the rest.
    return (...args) => this.#askHost('global_call', name, name === 'fetch' ? args : args[0]);
  }

  async #askHost(type: CallMessage['type'], name: string, input: unknown): Promise<unknown> {
    const id = ++this.#lastId;
    const text = JSON.stringify({ type, id, name, input } satisfies CallMessage, withEntries);
    // Checked before sending, so a refused call uses up an id but never becomes pending and is not
    // counted in the warning.
    if (text.length > MAX_CALL_LENGTH) throw new Error('The input is too large for a call.');
    this.#send(text);
    // The executor runs at once, so the entry is in place before this turn ends and a later answer
    // finds it.
    const answer = await new Promise<CallAnswer>((complete) => this.#pending.set(id, { name, complete }));
    // The host's refusal reaches the script as a rejected call with this message.
    if (!answer.ok) throw new Error(answer.message);
    return answer.value;
  }

  #stoppedCallsWarning(): string[] {
    const { size } = this.#pending;
    if (size === 0) return [];
    // The size counts calls, but each name is listed once: two open calls of `send` and one of
    // `list` give `3 calls were` and `send, list`.
    const names = [...new Set(Array.from(this.#pending.values(), ({ name }) => name))].join(', ');
    return [
      `${size} call${size === 1 ? ' was' : 's were'} still running when the script ended and stopped without a result: ${names}. Await every call; whether it took effect is unknown.`,
    ];
  }
}
