/**
 * Where the sandbox differs from Node.js in strict mode, on purpose. Each row is a program, with its value or a part
 * of its error. Besides these: messages have their own wording, the console has its own form, and the global names
 * and the members of the built-ins are only those in `builtins/`. A program's value is that of a `return` or a last
 * expression, never that of a last `if`, `try` or loop, and a key "__proto__" does not reach the host.
 */
export const DEPARTURES: Readonly<Record<string, readonly (readonly [body: string, expected: unknown])[]>> = {
  'syntax that is refused': [
    ['class A {}', "UnsupportedSyntax SyntaxError: Syntax 'ClassDeclaration' is not supported."],
    ['debugger;', "Syntax 'DebuggerStatement' is not supported."],
    ['(function () { new.target; })();', "Syntax 'MetaProperty' is not supported."],
    ['({ m() { return super.x; } }).m();', "Syntax 'Super' is not supported."],
    ['1n;', 'TypeError: BigInt literals are not supported.'],
    ['({ get a() {} });', 'Only init object properties are supported.'],
    [
      'function F() {} new F();',
      'F cannot be constructed: user-defined constructors and classes are not supported.',
    ],
    ['function F() {} ({}) instanceof F;', "has no 'prototype' object."],
    ['new String("a");', 'new String(...) is not supported; call String(...) without new instead.'],
    ['Object(5);', 'Object(number) wrapper objects are not supported'],
    ['Symbol("x");', 'Symbol is not callable'],
    ['Function("return 1");', 'The Function constructor is not supported'],
    ['return [typeof globalThis, typeof eval, typeof setTimeout].join();', 'undefined,undefined,undefined'],
    ['Math = Math;', "Cannot assign to constant 'Math'."],
  ],
  'data never contains itself': [
    [
      'const a = {}; a.list = [a];',
      'InvalidDataValue TypeError: Object assignment result contains a circular value.',
    ],
    ['const a = []; a[0] = { a };', 'Array assignment result contains a circular value.'],
    ['const a = []; a.push(a);', 'Array.push result contains a circular value.'],
    ['const a = [1]; a.fill([a]);', 'Array.fill result contains a circular value.'],
    ['const a = {}; Object.assign(a, { a });', 'Object.assign result contains a circular value.'],
  ],
  'functions, promises and iterators are no data': [
    ['(() => 1) + 1;', 'InvalidDataValue TypeError: Binary operators require data values.'],
    ['Math.abs == 1;', 'Binary operators require data values.'],
    ['-Promise.resolve();', 'Unary operators require data values.'],
    ['let f = () => 1; f++;', "'++' requires a data value."],
    ['return String(() => 1);', '[object Function]'],
    ['Promise.resolve().data;', 'InvalidDataValue TypeError: This value is an un-awaited Promise'],
    ['({ ...Promise.resolve() });', 'Object spread received an un-awaited Promise'],
    ['JSON.stringify([Promise.resolve()]);', 'JSON.stringify received an un-awaited Promise'],
    ['Array.from(5);', 'InvalidDataValue TypeError: Array.from expects an iterable or array-like value'],
    ['"a".indexOf(() => 1);', 'String.indexOf expects argument 1 to be a data value.'],
    ['Object.fromEntries([["f", () => 1]]);', 'Object.fromEntries expects [key, value] entry objects.'],
    ['Object.groupBy([1], () => Math.abs);', 'Object.groupBy callback must return a data value'],
  ],
  limits: [
    ['"ab".repeat(9e6);', 'RangeError: Invalid string length'],
    ['let s = "a".repeat(2 ** 24); s += "a";', 'RangeError: Invalid string length'],
    ['Array(1e7 + 1);', 'RangeError: Invalid array length.'],
    ['[].length = 1e7 + 1;', 'RangeError: Invalid array length'],
    [
      'let v = 1; for (let i = 0; i < 33; i++) v = [v]; JSON.stringify(v);',
      'Value exceeds the maximum depth of 32.',
    ],
    ['for (let i = 0; i <= 1e4; i++) new Promise(() => {});', 'Too many pending promises (limit 10000)'],
  ],
  'properties and keys': [
    ['return Object.keys({ __proto__: null });', ['__proto__']],
    ['const keys = []; for (const k in Object.create({ a: 1 })) keys.push(k); return keys;', []],
    [
      'const o = { a: 1, b: 2 }, keys = []; for (const k in o) { keys.push(k); delete o.b; } return keys;',
      ['a', 'b'],
    ],
    ['return Object.values("a😀");', ['a', '😀']],
    ['let n = 0; try { null.x = n++; } catch {} return n;', 0],
    ['return ({ m() { return typeof this; } }?.m)();', 'undefined'],
    ['"a".hasOwnProperty("length");', 'called on incompatible receiver a string.'],
    [
      '[].map.call({ length: 0 }, String);',
      'Array.prototype.map called on incompatible receiver a data object.',
    ],
    ['return Object.prototype.toString.call(Math);', '[object Object]'],
    ['return typeof new Error().stack;', 'undefined'],
    ['return Object.isFrozen(((s) => s)`x`);', false],
  ],
  'many arguments are converted without methods of the program': [
    ['return [1, 2].slice({ valueOf: () => 1 });', [1, 2]],
    ['return [{ toString: () => "b" }, "a"].sort().map(String);', ['b', 'a']],
    ['return /^a$/.test({ toString: () => "a" });', false],
    ['return Object.hasOwn({ a: 1 }, { toString: () => "a" });', false],
    ['return "a".replace("a", () => ({ toString: () => "b" }));', '[object Object]'],
  ],
  'iteration and promises': [
    ['const a = [1]; a[Symbol.iterator] = function* () {}; return [...a];', [1]],
    ['return Array.isArray("a".matchAll(/a/g));', true],
    ['Promise.resolve().then(Promise.resolve).catch(() => {});', 'cannot use this callable as a handler'],
    ['new Promise(Math.abs);', 'new Promise(...) expects an executor function'],
    [
      'await Promise.race([Promise.race([]), Promise.resolve().then()]);',
      'Promise.race([]) would never settle',
    ],
    ['async function* g() { try { return Promise.reject(1); } catch {} } await g().next();', 'Uncaught: 1'],
    [
      'const p = new URLSearchParams("a"); let n = 0; p.forEach(() => n++ || p.append("b", "")); return n;',
      1,
    ],
  ],
  'single built-ins': [
    ['return String(new Date(0));', '1970-01-01T00:00:00.000Z'],
    ['return new Date(0).toLocaleDateString("de-DE");', '1/1/1970'],
    ['return (1234.5678).toLocaleString("de-DE");', '1,234.568'],
    ['return "a10".localeCompare("a2", "en", { numeric: true });', -1],
    ['return JSON.stringify(new Error("x"));', '{"name":"Error","message":"x"}'],
    ['return JSON.stringify(new Headers({ a: 1 }));', '{"a":"1"}'],
    ['return "a".match(/a/).hasOwnProperty("groups");', false],
    ['new TextDecoder("latin1");', 'The "latin1" encoding is not supported; only UTF-8 is.'],
    ['new Uint8Array({ length: 2 });', 'expects a Uint8Array, an array, or an iterable of numbers'],
    ['new Uint8Array(1.5);', 'Invalid typed array length: 1.5'],
    ['"a".repeat();', 'String.repeat expects a finite non-negative count.'],
    ['try { atob("*"); } catch (error) { return error.name; }', 'TypeError'],
    ['try { structuredClone(() => 1); } catch (error) { return error.name; }', 'TypeError'],
  ],
};
