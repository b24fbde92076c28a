// Makes random programs that end, and that stay clear of the departures: only data reaches an operator, and only
// copies are stored in objects.

const LITERALS = [
  '0',
  '1',
  '2',
  '-1',
  '1.5',
  'NaN',
  "''",
  "'a'",
  "'7'",
  'true',
  'false',
  'null',
  'undefined',
];
/**
 * The plus sign stands twice so that it is drawn in 2 of 20 cases and each other operator in 1 of
 * 20. Repeating an entry is how these lists give weight.
 */
const OPERATORS = '+ + - * / % < <= > >= == != === !== & | ^ << >> >>>'.split(' ');
/**
 * The last three write only under a condition, so the right side may not run at all, and a log
 * call in it shows whether it did.
 */
const ASSIGNMENTS = ['=', '=', '+=', '-=', '*=', '||=', '&&=', '??='];
/**
 * The shared `box` starts with `x` alone, so reading `y` or `z` gives undefined until a program
 * writes them.
 */
const KEYS = ['x', 'y', 'z'];
/** Few names, so that they shadow each other and are used before their declarations. */
const NAMES = ['p', 'q', 'r', 's'];

/**
 * Helpers and shared values for the generated statements. `copy` stores a snapshot, so `box.x =
 * copy(cut(box))` cannot make `box` contain itself. `cut` puts 0 in place of a value whose shown
 * text is longer than 200 characters, which keeps repeated assignments from growing without bound.
 * `items` turns whatever it gets into a fresh array, so 5 becomes `[5, 1]`, and a loop over it is
 * not prolonged by changes to the source. `box`, `list` and the helpers are not in `NAMES`, so no
 * generated declaration shadows them.
 */
const HEAD = `
let p = 1, q = 'q', r = [1, 2], s = { x: 1 };
const box = { x: 0 }, list = [3, 1, 2], later = [], tasks = [];
const copy = (value) => structuredClone(value);
const cut = (value) => (show(value).length > 200 ? 0 : value);
const items = (value) => (Array.isArray(value) ? [...value] : [value, 1]);
`;
/**
 * The stored reads run only here, after the blocks and loops that created them have ended, so they
 * show which binding each closure captured. The tasks are awaited before the return so that what
 * they write to the outer names, `box` and `list` is part of the result.
 */
const TAIL = `
for (const read of later) log(attempt(read));
await Promise.all(tasks);
return [p, q, r, s, box, list];
`;

/**
 * What the grammar permits at one point of the program. A place is copied with changes for each
 * nested part and not altered, so what is allowed inside a loop or function does not leak out of
 * it.
 */
interface Place {
  /**
   * The nesting that is left. At 0 or less, an expression becomes a name or a literal and a
   * statement becomes a single log call, which is what ends the recursion.
   */
  readonly depth: number;
  /**
   * Must be false wherever `await` would be a syntax error, such as in a plain callback inside an
   * async function.
   */
  readonly awaits: boolean;
  readonly yields: boolean;
  /**
   * False at the top level, where a `return` would be legal but would skip the tail with its
   * stored reads, its tasks and its result.
   */
  readonly inFunction: boolean;
  /** The jumps that are allowed here. */
  readonly jumps: readonly string[];
}

/**
 * Writes one program as text by recursive descent. Every choice is drawn from one number sequence,
 * so the order of the draws is part of the result: adding a form, changing a weight or drawing a
 * value earlier gives other programs for the same seeds.
 */
class Writer {
  #state: number;
  /**
   * Numbers the identifiers `n0`, `n1` and so on, which are unique within a program. Labels must
   * not repeat when nested, and loop counters must not be names that generated code can assign.
   */
  #serial = 0;

  constructor(seed: number) {
    // Adding 1 keeps seed 0 from starting at state 0: it starts at -1640531535. The factor is odd,
    // so two different 32-bit seeds cannot start from the same state.
    this.#state = Math.imul(seed + 1, 0x9e3779b1);
  }

  /**
   * Gives one to four top-level statements between head and tail. Each has its own `try`, so an
   * exception is logged and the statements after it still run.
   */
  program(): string {
    const place = { depth: 4, awaits: true, yields: false, inFunction: false, jumps: [] };
    const guarded = () => `try { ${this.#statement(place)} } catch (error) { log(error); }`;
    return HEAD + this.#some(3, guarded).join('\n') + guarded() + TAIL;
  }

  /**
   * Draws an integer from 0 up to, but not including, the limit. The limit must be positive, since
   * a remainder by 0 is NaN.
   */
  #below(limit: number): number {
    // `| 0` wraps the sum to 32 bits. The step is odd, so the state passes through all 32-bit
    // values before it repeats.
    this.#state = (this.#state + 0x6d2b79f5) | 0;
    const mixed = Math.imul(this.#state ^ (this.#state >>> 15), this.#state | 1);
    // `>>> 0` makes the number unsigned before the remainder is taken. Without it a negative
    // number would give a negative index: -1 % 7 is -1.
    return ((mixed ^ (mixed >>> 14)) >>> 0) % limit;
  }

  /**
   * The list must not be empty: the index would then be NaN and the result undefined, which the
   * `!` hides from the type checker.
   */
  #pick<Item>(items: readonly Item[]): Item {
    return items[this.#below(items.length)]!;
  }

  /**
   * Makes from none up to `most` parts, both included: a `most` of 3 draws from 0 to 3. The length
   * is drawn before the first part is made.
   */
  #some(most: number, make: () => string): string[] {
    return Array.from({ length: this.#below(most + 1) }, make);
  }

  /**
   * Writes a function expression in parentheses, so that the caller can append its arguments
   * directly. With both flags set it is an async generator.
   */
  #function(outer: Place, awaits: boolean, yields: boolean): string {
    // The jumps start empty again, because `break` and `continue` cannot cross the border of a
    // function.
    const place = { depth: outer.depth - 1, awaits, yields, inFunction: true, jumps: [] };
    // A parameter default may contain neither `await` nor `yield`, even when the function itself
    // is async or a generator. It is written before the kind of parameter is drawn, so it uses up
    // draws even when it is dropped.
    const fallback = this.#expression({ ...place, depth: 1, awaits: false, yields: false });
    const parameter = this.#pick([
      '',
      this.#pick(NAMES),
      `${this.#pick(NAMES)} = ${fallback}`,
      `...${this.#pick(NAMES)}`,
    ]);
    // A generator ends in a `yield`, so a loop or spread over it gets at least one value unless
    // the body returns or throws earlier.
    const last = yields ? `yield ${this.#expression(place)}` : `return ${this.#expression(place)}`;
    // The block brings its own braces. A `let p` in it therefore shadows a parameter `p` and does
    // not clash with it, and the last statement, outside those braces, sees the parameter again.
    return `(${awaits ? 'async ' : ''}function${yields ? '*' : ''} (${parameter}) { ${this.#block(place)} ${last}; })`;
  }

  #expression(outer: Place): string {
    const name = () => this.#pick(NAMES);
    // Half of the leaves are names, so reads of shadowed or not yet initialized bindings are
    // frequent.
    if (outer.depth <= 0) return this.#below(2) ? name() : this.#pick(LITERALS);
    // The depth falls by 1 or 2, drawn once for all operands of this expression: from 3 it goes to
    // 2 or 1. It must fall at every level, or the recursion would not end.
    const place = { ...outer, depth: outer.depth - 1 - this.#below(2) };
    const e = () => this.#expression(place);
    // The callbacks are plain arrow functions, where `await` and `yield` are not allowed whatever
    // surrounds them.
    const callback = () => this.#expression({ ...place, awaits: false, yields: false });
    const key = () => this.#pick(KEYS);
    // Index 3 lies just past the three elements that `list` starts with, so reads of a missing
    // element and writes that lengthen the array both occur. The logged key shows when the key is
    // evaluated.
    const member = () => this.#pick([`box.${key()}`, `list[${this.#below(4)}]`, `box[log('${key()}')]`]);
    // The forms are functions, so only the drawn one is written and only it uses up draws. Each
    // wraps its operators in brackets, since `a ?? b && c` is a syntax error without them.
    // Assignments to members go through `copy(cut(...))`, those to names need no copy. An empty
    // part in an array literal makes a hole: `1`, nothing and `2` join to `[1,,2]`.
    const forms = [
      () => `log(${e()})`,
      () => `log(${e()})`,
      () => `(${e()} ${this.#pick(OPERATORS)} ${e()})`,
      () => `(${e()} ${this.#pick(OPERATORS)} ${e()})`,
      () => `(${e()} ${this.#pick(['&&', '||', '??', ','])} ${e()})`,
      () => `(${this.#pick(['!', '-', '+', '~', 'typeof', 'void'])} ${e()})`,
      () => `(${e()} ? ${e()} : ${e()})`,
      () => `(${name()} ${this.#pick(ASSIGNMENTS)} cut(${e()}))`,
      () => `(${member()} ${this.#pick(ASSIGNMENTS)} copy(cut(${e()})))`,
      () => `(${this.#pick([name, member])()}${this.#pick(['++', '--'])})`,
      () => this.#pick([member(), `(delete ${member()})`, 'copy(box)', 'copy(list)']),
      () => `[${this.#some(3, () => this.#pick([e, e, () => `...items(${e()})`, () => ''])()).join()}]`,
      () =>
        `({ ${this.#some(3, () => this.#pick([`${key()}: `, `${key()}: `, '...', `[\`\${${e()}}\`]: `]) + e()).join()} })`,
      () => `\`\${${e()}}:\${${e()}}\``,
      () => `(${e()})${this.#pick(['.', '?.'])}${this.#pick(['x', 'length', 'x.y'])}`,
      () => `(${e()})?.[${this.#pick(['0', `(${e()}, 'x')`])}]`,
      () => `(${this.#pattern(place)} = ${e()})`,
      () =>
        `items(${e()}).${this.#pick(['map', 'filter', 'some', 'findLast', 'flatMap'])}((${name()}) => ${callback()})`,
      () => `items(${e()}).${this.#pick(['concat', 'includes', 'indexOf', 'slice', 'at', 'join'])}(${e()})`,
      () => `String(${e()}).${this.#pick(['split', 'indexOf', 'slice', 'concat', 'startsWith'])}(${e()})`,
      () => `${this.#pick(['Number', 'JSON.stringify', 'Math.round', 'Object.entries', 'parseInt'])}(${e()})`,
      () => `${this.#function(place, false, false)}(${e()})`,
      () => `[...${this.#function(place, false, true)}(${e()})]`,
    ];
    // Four forms join the 23 above, so an expression that may await does so directly in 4 of 27
    // draws, or 4 of 30 in an async generator.
    if (place.awaits) {
      const awaited = () => `(await ${e()})`;
      forms.push(awaited, awaited, awaited, () => `(await ${this.#function(place, true, false)}(${e()}))`);
    }
    if (place.yields) {
      const yielded = () => `(yield ${e()})`;
      // Only an async generator may delegate to an async one. In a plain generator `place.awaits`
      // is false, which forces a plain inner generator and skips the draw.
      const generator = () => this.#function(place, place.awaits && this.#below(2) === 0, true);
      forms.push(yielded, yielded, () => `(yield* ${generator()}())`);
    }
    return this.#pick(forms)();
  }

  /**
   * By default the two names may be equal, which an assignment such as `[p, ...p] = r` permits. A
   * `let` declaration does not, so `#block` passes two different names.
   */
  #pattern(place: Place, [first, second] = [this.#pick(NAMES), this.#pick(NAMES)]): string {
    const fallback = this.#expression({ ...place, depth: 1 });
    return this.#pick([
      `[${first} = ${fallback}, , ${second}]`,
      `[${first}, ...${second}]`,
      `{ x: ${first}, y: ${second} = ${fallback} }`,
      `{ x: [${first}] = [${fallback}], ...${second} }`,
    ]);
  }

  #block(place: Place): string {
    const statements = this.#some(3, () => this.#statement(place));
    // Draws 0, 1 or 2, so at least two names remain after the slice and the cast below holds: 2
    // leaves `r` and `s`.
    const start = this.#below(NAMES.length - 1);
    const [first, second] = NAMES.slice(start) as [string, string];
    const value = () => this.#expression({ ...place, depth: 1 });
    // A block gets at most one declaration, so no name is declared twice in a scope. The value of
    // the pattern goes through `items`, because an array pattern throws on a value that is not
    // iterable.
    const declaration = this.#pick([
      () => '',
      () => '',
      () => `let ${first};`,
      () => `${this.#pick(['let', 'let', 'const'])} ${first} = ${value()};`,
      () => `let ${this.#pattern(place, [first, second])} = items(${value()});`,
    ])();
    // In one of four cases the declaration comes after the first statement, which can then touch
    // the name before it is initialized. In an empty block, `splice` clamps the index 1 to 0.
    statements.splice(this.#below(4) === 0 ? 1 : 0, 0, declaration);
    return `{ ${statements.join(' ')} }`;
  }

  #statement(outer: Place): string {
    const place = { ...outer, depth: outer.depth - 1 };
    // Comes to the smaller of the outer depth and 3: a statement at depth 4 gets expressions of
    // depth 3, one at depth 0 gets only leaves.
    const e = () => this.#expression({ ...place, depth: Math.min(place.depth + 1, 3) });
    if (outer.depth <= 0) return `log(${e()});`;
    const name = this.#pick(NAMES);
    // Taken even if the drawn form does not use it, so the numbers in a program can have gaps. One
    // identifier can be label and counter at once, because labels have a namespace of their own.
    const id = `n${this.#serial++}`;
    // Adds to the jumps of the surrounding statements, so a block deep inside can also leave or
    // continue an outer loop by its label.
    const block = (...jumps: string[]) => this.#block({ ...place, jumps: [...place.jumps, ...jumps] });
    // The body of a loop. The labelled block below gets only `break` with its label, since
    // `continue` needs a loop.
    const turn = () => block('break', 'continue', `break ${id}`, `continue ${id}`);
    // Without the `break;` the clause falls through into the next. The inner braces keep the
    // declarations of the clauses apart, as a `switch` has a single scope for all of them.
    const clause = (head: string) => `${head}: ${block('break')} ${this.#pick(['', 'break;'])}`;
    // The loops here end by construction: their counters are identifiers that no generated
    // expression writes, and `(e, true)` discards the value of a random condition. `while (n0++ <
    // 2)` runs its body for 0 and 1, at most twice. The `if` with a jump always has `throw` to
    // choose, so its list is never empty. A failing task is logged by its own `catch`, so it does
    // not make the `Promise.all` of the tail reject.
    const forms = [
      () => `log(${e()});`,
      () => `log(${e()});`,
      () => `later.push(() => ${name});`,
      () => `if (${e()}) ${block()} else ${block()}`,
      () =>
        `if (${e()}) ${this.#pick([...place.jumps, `throw ${e()}`, ...(place.inFunction ? [`return ${e()}`] : [])])};`,
      () => `${id}: ${block(`break ${id}`)}`,
      () => `${id}: for (let ${id} = 0, ${name} = 5; ${id} < 2 && (${e()}, true); ${id}++, ${e()}) ${turn()}`,
      () => `{ let ${id} = 0; ${id}: while (${id}++ < 2) ${turn()} }`,
      () => `{ let ${id} = 0; ${id}: do ${turn()} while (${id}++ < 1 && ${e()}); }`,
      () => `${id}: for (${this.#pick(['let', 'const', ''])} ${name} of items(${e()}).slice(0, 3)) ${turn()}`,
      () => `${id}: for (const ${name} in { x: 1, y: ${e()} }) ${turn()}`,
      () => `${id}: for (let ${name} of ${this.#function(place, false, true)}()) ${turn()}`,
      () => `switch (${e()}) { ${clause(`case ${e()}`)} ${clause('default')} ${clause(`case ${e()}`)} }`,
      () => `try ${block()} catch (${id}) { log(${id}); ${block()} }`,
      () => `try ${block()} finally ${block()}`,
      () => `tasks.push(${this.#function(place, true, false)}().then(log).catch(log));`,
    ];
    // `for await` also accepts a plain generator, which is what it gets in one of three cases.
    if (place.awaits) {
      forms.push(
        () =>
          `${id}: for await (let ${name} of ${this.#function(place, this.#below(3) > 0, true)}()) ${turn()}`,
      );
    }
    return this.#pick(forms)();
  }
}

/**
 * Each call starts a new writer, so a seed gives the same text every time and a failing program
 * can be made again from its number. Seeds that differ by a multiple of 2 ** 32 give the same
 * program.
 */
export const generateProgram = (seed: number): string => new Writer(seed).program();
