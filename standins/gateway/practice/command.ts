export interface PracticeCall {
  readonly tool: string;
  readonly input: Readonly<Record<string, unknown>>;
}

/** Something that the practice model understands. */
export interface PracticeCommand {
  /** As the member types it, with capitals for what they fill in. */
  readonly usage: string;
  readonly pattern: RegExp;
  /**
   * The calls, made one after another. `words` are the pattern's groups and `results` the outputs of the calls
   * made so far; it is asked again after each, so a later call can build on an earlier one.
   */
  readonly calls: (
    words: readonly string[],
    results: readonly string[],
    system: string,
  ) => readonly PracticeCall[];
  /** What it says at the end, where the last output as it stands would mean little to a member. */
  readonly report?: (words: readonly string[], results: readonly string[]) => string;
}
