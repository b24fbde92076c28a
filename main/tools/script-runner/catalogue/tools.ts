import type { Schema } from './schema.ts';

export interface ToolOptions {
  readonly description: string;
  readonly input: Schema;
  /** Without one, the program gets no result. */
  readonly output?: Schema;
  /** May return a promise. */
  readonly execute: (input: unknown) => unknown;
}

export class Tool {
  readonly options: ToolOptions;

  constructor(options: ToolOptions) {
    this.options = options;
  }
}

/** A group whose description counts in the search for each of its tools. */
export class Namespace {
  readonly tools: ToolGroup;
  readonly description: string | undefined;

  constructor(tools: ToolGroup, description?: string) {
    this.tools = tools;
    this.description = description;
  }
}

/** Each dot in a name is one more level. */
export interface ToolGroup {
  readonly [name: string]: Tool | Namespace | ToolGroup;
}
