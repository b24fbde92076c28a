/*
 * Carries out one run's tool calls. A path is split into segments and resolved in the catalogue,
 * the input is decoded, the call is counted, and the tool runs under the observers before its
 * output is decoded and copied. A tool's own failure surfaces as ToolError, while bad input, bad
 * output and a spent limit surface as ToolRuntimeError. The list of admitted calls is the state
 * that calls share, and the limit is checked against its length.
 */
import { messageOf } from '../../../contracts/values/errors.ts';
import type { Converted } from '../values/boundary.ts';
import { ToolError, ToolRuntimeError } from '../values/failures.ts';
import type { Catalogue } from './catalogue.ts';
import { afterwards, type Observers } from './hooks.ts';
import { type Schema, Validator } from './schema.ts';
import { makeSearchTool } from './search.ts';
import type { Tool } from './tools.ts';

const SEARCH = 'search';

/**
 * A part may hold dots itself, so ['mail.send'] and ['mail', 'send'] both give ['mail', 'send'].
 */
const canonicalSegments = (path: readonly string[]) => path.flatMap((part) => part.split('.'));
const decode = (schema: Schema, value: unknown) =>
  schema instanceof Validator ? schema.decode(value) : value;

function describeFailure(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const text = error.message || error.name;
  return error.cause === undefined ? text : `${text}: ${messageOf(error.cause)}`;
}

/** The copy through its JSON text leaves nothing of the host in it. */
function decodeOutput(name: string, { options: { output } }: Tool, value: unknown): Converted {
  try {
    // Without an output schema the text stays undefined and the value is dropped undecoded. A
    // value that JSON cannot write, such as a cycle, throws here and becomes InvalidToolOutput.
    const text = output && JSON.stringify(decode(output, value));
    return text === undefined ? undefined : JSON.parse(text);
  } catch (error) {
    throw new ToolRuntimeError(
      'InvalidToolOutput',
      `Invalid output from tool '${name}': ${messageOf(error)}`,
    );
  }
}

/** The way of one run to its tools. A call is admitted and counted before anything of it is awaited. */
export class ToolProxy {
  readonly calls: { readonly name: string }[] = [];
  readonly #catalogue: Catalogue;
  readonly #searchTool: Tool;
  readonly #maxToolCalls: number;
  readonly #observers: Observers;

  constructor(catalogue: Catalogue, observers: Observers, maxToolCalls = Infinity) {
    this.#catalogue = catalogue;
    this.#searchTool = makeSearchTool(catalogue.searchIndex);
    this.#maxToolCalls = maxToolCalls;
    this.#observers = observers;
  }

  keys(path: readonly string[]): string[] {
    return this.#catalogue.keys(canonicalSegments(path));
  }

  search(args: readonly Converted[]): Converted {
    // The cast holds because the built-in tool's execute returns no promise.
    return this.#run(SEARCH, this.#searchTool, args) as Converted;
  }

  execute(path: readonly string[], args: readonly Converted[]): Converted | Promise<Converted> {
    const segments = canonicalSegments(path);
    const name = segments.join('.');
    // A catalogue tool called search takes precedence over the built-in one.
    if (name === SEARCH && !this.#catalogue.has(segments)) return this.search(args);
    return this.#run(name, this.#catalogue.resolve(segments), args);
  }

  #run(name: string, tool: Tool, args: readonly Converted[]): Converted | Promise<Converted> {
    // Decoding comes before the count, so a call with invalid input uses up none of the limit.
    const input = this.#decodeInput(name, tool, args);
    if (this.calls.length >= this.#maxToolCalls) {
      const message = `Execution exceeded its tool-call limit of ${this.#maxToolCalls}.`;
      throw new ToolRuntimeError('ToolCallLimitExceeded', message);
    }
    // With a limit of 2, a third call finds two entries and throws, even if the first two are
    // still pending.
    this.calls.push({ name });
    const run = () =>
      afterwards(
        () => tool.options.execute(input),
        (value) => decodeOutput(name, tool, value),
        (error) => {
          // Thrown inside run, so the observers report this ToolError and not the error that the
          // tool raised.
          throw new ToolError(describeFailure(error));
        },
      );
    return this.#observers.tool({ name, input }, run) as ReturnType<typeof run>;
  }

  #decodeInput(name: string, tool: Tool, args: readonly Converted[]): unknown {
    if (args.length > 1)
      throw new ToolRuntimeError('InvalidToolInput', `Tool '${name}' expects at most one input object.`);
    try {
      // No argument counts as an empty object, but an explicit undefined goes to the decoder as it
      // is.
      return decode(tool.options.input, args.length === 0 ? {} : args[0]);
    } catch (error) {
      const hints =
        tool === this.#searchTool
          ? []
          : ['The signature may have changed. Use search to get the current signature.'];
      throw new ToolRuntimeError(
        'InvalidToolInput',
        `Invalid input for tool '${name}': ${messageOf(error)}`,
        hints,
      );
    }
  }
}
