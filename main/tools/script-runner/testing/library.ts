/** For each global, calls that must give in the sandbox what they give in Node.js: one expression a line. */
const EXPRESSIONS: Readonly<Record<string, string>> = {
  Array: `
    [Array(3), Array('3'), new Array(1, 2), Array.of(3), Array.isArray([]), Array.isArray({ length: 0 })]
    Array(-1)
    [Array.from('a😀'), Array.from({ length: 2, 0: 'x' }, (v, i) => [v, i]), Array.from(new Map([[1, 2]])), Array.from({})]
    [[1, null, [2, [3]], , {}].join('-'), [1, [2]].toString(), [1234.5, 'a', null].toLocaleString('en-US'), [{ toString: () => 'x' }].join()]
    [[NaN].includes(NaN), [NaN].indexOf(NaN), [1, 2, 1].indexOf(1, 1), [1, 2, 1].lastIndexOf(1), [1, 2, 1].lastIndexOf(1, undefined), [1, 2].at(-1)]
    [[1, , 3].slice(-2), [1].concat(2, [3, , [4]]), [1, [2, [3, , [4]]]].flat(), [[1, [2]], , 3].flat(Infinity), [1, , 2].flatMap((v, i) => [v, [i]])]
    [[3, undefined, , 10, 1].sort(), [3, 1, , 2].sort((a, b) => b - a), [3, , 1].toSorted(), [1, , 2].reverse(), [1, , 2].toReversed()]
    [...'the quick brown fox jumps over'].map((c, i) => ({ c, i })).sort((a, b) => a.c.localeCompare(b.c)).map(({ i }) => i)
    [1].sort(1)
    [[1, 2, 3].with(-1, 0), attempt(() => [1].with(1, 0)), [1, 2, 3].toSpliced(1), [1, 2, 3].toSpliced(1, 1, 8, 9), [1, 2].toSpliced()]
    ((a) => [a.push(4, 5), a.pop(), a.unshift(0), a.shift(), a.splice(-3, 1, 7, 8), a.splice(3), a.splice(), a.splice(0, undefined), a])([1, 2, 3])
    [[1, 2, 3].fill(0, 1), [1, 2, 3, 4].copyWithin(0, 2), [...[1, , 2].keys()], [...[1, , 2].entries()], [...[7].values()]]
    ['map', 'filter', 'find', 'findIndex', 'findLast', 'findLastIndex', 'some', 'every', 'forEach'].map((name) => [1, , 2, 3][name](function (v, i, all) { return log([v, i, all.length, this])[0] > 1; }, 'self'))
    [[1, 2].reduce((a, b) => a + b), [, 'a', 'b'].reduceRight((a, b, i) => a + b + i, ''), [].reduce(() => 1, undefined), attempt(() => [,].reduce(() => 1))]
    ['push', 'pop', 'shift', 'unshift', 'sort', 'reverse', 'fill'].map((name) => attempt(() => Object.freeze([2, 1])[name](undefined)))`,
  String: `
    [String(), String(null), String([1, [2]]), String({ toString: () => 1 }), String.fromCharCode(104, '105'), String.fromCodePoint(128512), attempt(() => String.fromCodePoint(-1))]
    [String.raw\`a\\n\${1}b\`, String.raw({ raw: ['a', 'b', 'c'] }, 1)]
    ['toLowerCase', 'toUpperCase', 'trim', 'trimStart', 'trimEnd', 'trimLeft', 'normalize', 'isWellFormed', 'toWellFormed', 'valueOf'].map((name) => ' Aß\\ud800e\\u0301 '[name]())
    ['slice', 'substring', 'substr', 'charAt', 'at', 'charCodeAt', 'codePointAt', 'padStart', 'padEnd'].map((name) => [[], [1], [-2], [8, 'xy'], [3, 1], ['1', null]].map((args) => 'a😀bc'[name](...args)))
    ['includes', 'startsWith', 'endsWith', 'indexOf', 'lastIndexOf', 'concat', 'split'].map((name) => [[], ['a'], ['a', 1], ['', 2], [undefined, 0], [['b']]].map((args) => 'abab'[name](...args)))
    ['a1b2'.split(/(\\d)/), 'abc'.replace('b', '[$&$\`$$]'), 'aXbx'.replace(/x/gi, (m, i, s) => m + i + s), 'x'.replaceAll('', '-'), '2024-05'.replace(/(?<y>\\d+)-(\\d+)(x)?/, (...a) => show(a))]
    ['a1b2'.match(/\\d/g), 'a1'.match(/(?<d>\\d)/), 'a'.match(/b/), 'a.b'.match('.'), [...'a1b2'.matchAll(/\\d/g)], 'abc'.search('c'), [...'a😀'[Symbol.iterator]()]]
    [() => 'a'.replaceAll(/a/, ''), () => 'a'.matchAll(/a/), () => 'a'.includes(/a/), () => 'a'.match('+'), () => 'a'.repeat(-1), () => 'a'.normalize('X'), () => ''.trim.call(null), () => 'ab'.repeat(2.9), () => ''.trim.call(5)].map(attempt)`,
  Object: `
    [Object.keys({ b: 1, 1: 1 }), Object.values('ab'), Object.entries([7, , 8]), Object.keys(5), attempt(() => Object.keys(null)), Object(null), Object.is(0, -0), Object.hasOwn([], 'length')]
    [Object.assign({ a: 1 }, null, 'xy', { a: 2 }), Object.fromEntries(new Map([['a', 1], [2, 3]])), attempt(() => Object.fromEntries([1])), Object.groupBy([1, 2, 3], (n) => n % 2)]
    ['freeze', 'seal', 'preventExtensions'].flatMap((name) => [{ a: 1 }, [1], {}].map((v) => Object[name](v)).map((v) => [Object.isFrozen(v), Object.isSealed(v), Object.isExtensible(v), attempt(() => (v[0] = 2)), attempt(() => (v.a = 2)), attempt(() => delete v.a)]))
    [Object.getPrototypeOf('x') === String.prototype, Object.getPrototypeOf(Object.create(null)), attempt(() => Object.create(5)), Array.prototype.isPrototypeOf([]), [].propertyIsEnumerable('length'), { a: 1 }.hasOwnProperty('a'), {}.toLocaleString()]
    [null, undefined, 1, 'a', true, [], () => 1, new TypeError(), /a/, new WeakMap(), Promise.resolve(), (function () { return arguments; })()].map((v) => Object.prototype.toString.call(v))`,
  'Math, Number and Boolean': `
    'abs acos acosh asin asinh atan atanh floor ceil round trunc sign sqrt cbrt cos cosh sin sinh tan tanh log log2 log10 log1p exp expm1 f16round fround clz32 atan2 pow imul max min hypot'.split(' ').map((name) => [Math[name](), Math[name](-0.5, 3), Math[name]('2.7', { valueOf: () => 5 }), Math[name].length])
    [Math.PI, Math.SQRT1_2, Object.keys(Math), Math.random() < 1, Number.EPSILON, Number.MIN_SAFE_INTEGER, attempt(() => (Math.PI = 3))]
    [undefined, null, '', ' 12 ', '0x1F', '3.5e2x', [], [7], new Date(5), 2 ** 53, 1.5].map((v) => [Number(v), Boolean(v), isNaN(v), isFinite(v), Number.isInteger(v), Number.isSafeInteger(v), Number.isNaN(v), Number.isFinite(v)])
    [Number(), parseInt('0x1F'), parseInt('z', 36), Number.parseInt('12px'), parseFloat('3.5e2x'), true.toString(), false.valueOf()]
    ['toFixed', 'toExponential', 'toPrecision', 'toString'].map((name) => [undefined, 2, 101].map((n) => attempt(() => (1234.5678)[name](n))))
    [(1234.5678).toLocaleString('en-US'), attempt(() => Number.prototype.toFixed.call('1'))]`,
  JSON: `
    [JSON.parse('{"b":1,"2":[true,null],"b":2,"__proto__":3}'), attempt(() => JSON.parse('x')), JSON.parse('[1,{"a":2}]', function (k, v) { return log([k, v, this])[1] === 1 ? undefined : v; })]
    [undefined, () => 1, NaN, '\\ud800"', { a: undefined, b: [undefined, , () => 1], c: new Date(0), d: new Map([[1, 2]]), e: new Uint8Array(1), f: { toJSON: (k) => k } }].map((v) => JSON.stringify(v))
    [JSON.stringify({ a: 1, b: { a: [], c: 3 } }, ['b', 'a'], 20), JSON.stringify([{ a: 1 }], (k, v) => (v === 1 ? k : v), '--')]
    ((o) => JSON.stringify(Object.assign(o, { a: { toJSON: () => o } })))({})`,
  'Map and Set': `
    ((m) => [m.set(-0, 1).set(NaN, 2).get(NaN), m.size, m.has(0), m.delete('a'), m.delete('a'), [...m.keys()], [...m.values()], [...m.entries()], m.forEach((v, k) => log([v, k])), m.clear(), m])(new Map([['a', 1], ['a', 2]]))
    ((s) => [s.add(1).add(-0).size, s.has('a'), s.delete('b'), [...s.keys()], [...s.entries()], s.forEach((v) => log(v) === 1 && s.add(2)), s.clear(), s])(new Set('aba'))
    ['union', 'intersection', 'difference', 'symmetricDifference', 'isSubsetOf', 'isSupersetOf', 'isDisjointFrom'].map((name) => [new Set([3, 2]), new Set([4, 3, 2, 1]), new Map([[9, 0]]), { size: 5, has: (v) => v === 1, keys: () => [1].values() }, [1]].map((other) => attempt(() => new Set([1, 2, 3])[name](other))))
    [Map.groupBy([1.5, 2.5, 1], Math.floor), ...[() => Map(), () => new Map([1]), () => new Set(5), () => Map.prototype.size, () => new WeakMap().set('a', 1), () => new WeakSet([1])].map(attempt)]
    ((k) => [new WeakMap([[k, 1]]).get(k), new WeakMap().get('a'), new WeakMap().set(k, 1).delete(k), new WeakSet().add(k).has(k), new WeakSet().has(1)])({})`,
  Date: `
    [new Date('2024-03-05'), new Date('2024-03-05T10:00'), new Date(99, 0), new Date(2024, 0, 31, 1, 2, 3, 4), new Date(8.64e15 + 1), new Date(1.9), new Date(new Date(5)), new Date(null), Date.UTC(2024, 1), Date.UTC(), Date.parse('nonsense'), new Date(9) - new Date(2)]
    ['FullYear', 'Month', 'Date', 'Hours', 'Minutes', 'Seconds', 'Milliseconds'].flatMap((part) => [part, 'UTC' + part]).map((part) => [1e12, NaN].map((time) => [new Date(time)['get' + part](), new Date(time)['set' + part](3, '4'), new Date(time)['set' + part](), Date.prototype['set' + part].length]))
    ['getDay', 'getUTCDay', 'getTimezoneOffset', 'valueOf', 'toISOString', 'toJSON', 'toDateString', 'toTimeString', 'toUTCString', 'toGMTString', 'setTime'].map((name) => [1e12, NaN].map((time) => attempt(() => new Date(time)[name]())))`,
  RegExp: `
    [new RegExp(), new RegExp(/a/g), RegExp(/a/g, 'i'), RegExp.escape('a.b'), ...[() => new RegExp('('), () => new RegExp('a', 'gg'), () => RegExp.escape(5), () => (/a/.flags = 'g')].map(attempt)]
    ((m) => [m, m.indices, m.indices.groups])(/(?<y>\\d{4})-(x)?/d.exec('on 2024-05'))
    ((r) => [r.exec('aa'), r.lastIndex, r.test('aa'), r.test('aa'), r.lastIndex, (r.lastIndex = 1), r.exec('aa').index, r.source, r.flags, r.global, r.sticky, r.dotAll])(/a/gs)`,
  'Uint8Array and text': `
    [new Uint8Array(2), new Uint8Array([256, -1, 1.9, '7', null]), new Uint8Array(new Set([1])), Uint8Array.of(1), Uint8Array.from('12', (v, i) => v * 2 + i), attempt(() => new Uint8Array(-1))]
    ((b) => [(b[0] = 300), (b[9] = 1), (b.subarray(1)[0] = 20), (b.slice(1)[1] = 0), b.set([5], 3), attempt(() => b.set([1, 2], 3)), attempt(() => delete b[0]), b.length, b.join('-'), b.at(-1), b.indexOf(5), [...b.entries()], b.map((v) => v * 9), b.filter((v) => v > 5), b.reduce((x, y) => x + y), b.slice().sort(), b.slice().sort((x, y) => y - x), b.slice().reverse(), b.fill(1, 2)])(new Uint8Array(4))
    [new TextEncoder().encode('é\\ud800'), new TextDecoder(' UTF8 ').decode(Uint8Array.of(239, 187, 191, 255, 65)), new TextDecoder('utf-8', { ignoreBOM: true }).decode(Uint8Array.of(239, 187, 191)), attempt(() => new TextDecoder('utf-8', { fatal: 1 }).decode(Uint8Array.of(255)))]`,
  'URL and Headers': `
    ((u) => [u.searchParams.append('q', 'x y'), u.href, (u.port = 'x'), (u.hash = 'h'), (u.search = '?a=1'), u.searchParams.get('a'), u.origin, u.pathname, JSON.stringify({ u }), attempt(() => (u.href = '::')), attempt(() => (u.origin = ''))])(new URL('/a?b=1', 'https://example.com:8/x/'))
    [URL.parse('::'), URL.parse('a:b'), URL.canParse('a:b'), attempt(() => new URL('nope')), ...['?a=1&a=2', { a: [1, 2] }, new Map([['k', 'v']]), [['a']], undefined].map((init) => attempt(() => new URLSearchParams(init)))]
    ((p) => [p.getAll('a'), p.has('a', '3'), p.delete('a', '2'), p.set('c', 1), p.sort(), p.size, String(p), [...p.keys()], p.forEach((v, k) => log([v, k])), attempt(() => p.append('a'))])(new URLSearchParams('b=0&a=1&a=2'))
    ((h) => [h.append('Accept', 'y'), h.append('Set-Cookie', 'a'), h.append('set-cookie', 'b'), h.get('ACCEPT'), h.getSetCookie(), h.has('b'), h.delete('b'), [...h.values()], new Headers(h), attempt(() => h.set('bad name', 1)), attempt(() => new Headers('x'))])(new Headers({ B: 1, accept: 'x' }))`,
  Iterator: `
    ((g) => [g().map((v, i) => v * 10 + i).filter((v) => v > 10).take(1).toArray(), g().drop(2).toArray(), g().flatMap((v) => [v, v]).take(3).toArray(), g().reduce((a, b, i) => a + b * i), g().some((v) => v > 1), g().every((v) => v > 1), g().find((v) => v > 9), g().forEach(log), attempt(() => g().map(() => null.x).next()), attempt(() => g().flatMap(() => 'ab').next())])(function* () { try { yield* [1, 2, 3]; } finally { log('closed'); } })
    [Iterator.from('ab').toArray(), Iterator.from({ next: () => ({ value: 1 }) }).take(2).toArray(), [1].values().next(), [1].values().map(String).return(), ...[() => new Iterator(), () => Iterator.from(5), () => [].values().take(-1), () => [].values().reduce(log)].map(attempt)]`,
  Function: `
    ((f) => [f.call(1, 2), f.apply(1, { length: 2, 0: 'x' }), f.bind(1, 2)(3), f.bind(1, 2).length, f.bind().name, attempt(() => f.apply(1, 'ab')), Math.max.apply(null, [1, 3]), typeof Symbol.iterator])(function f(a, b) { return [this, a, b]; })`,
  Error: `
    [Error, TypeError, RangeError, SyntaxError, ReferenceError, EvalError, URIError].map((Kind) => [Kind('m', { cause: 1 }), new Kind()].map((e) => [String(e), e.message, e.cause, e instanceof Kind, e.constructor === Kind, Object.keys(e), Kind.isError(e)]))
    [new AggregateError(new Set([1]), 'm').errors, attempt(() => new AggregateError(5)), Object.assign(new Error('m'), { name: 42 }).toString()]`,
  Promise: `
    await Promise.all([Promise.all([]), Promise.all('ab'), Promise.allSettled([1, Promise.reject(2)]), Promise.race([new Promise(() => {}), 1]), Promise.any([Promise.reject(1), 2]), Promise.any([Promise.reject(1)]).catch((e) => [e, e.errors]), Promise.all(5).catch((e) => e), Promise.try((a) => a, 1), Promise.try(() => null.x).catch((e) => e)])
    await Promise.allSettled([new Promise((resolve, reject) => { resolve(1); reject(2); throw 3; }), new Promise(() => { throw 4; }), Promise.resolve({ then(resolve) { resolve(5); throw 6; } }), Promise.resolve(7).then(5).finally(() => 8), Promise.reject(9).finally(() => {}), Promise.resolve().finally(() => Promise.reject(10))])
    await (({ promise, resolve }) => (resolve(promise), promise))(Promise.withResolvers())
    await Promise.all([Promise.resolve(1).finally(() => log('f')).then(() => log('a')), Promise.all([1]).then(() => log('b')), Promise.resolve().then(() => Promise.resolve()).then(() => log('c')), Promise.resolve().then().then().then(() => log('d'))])`,
  'the small globals': `
    [encodeURI('a b/é?'), encodeURIComponent('a b/é?'), decodeURI('%2F%C3%A9'), decodeURIComponent('%2F'), attempt(() => decodeURIComponent('%')), btoa('é'), atob(' 6Q'), crypto.randomUUID().length, crypto.getRandomValues(new Uint8Array(16)).some(Boolean)]
    ((k) => ((copy) => [copy, copy.k === k, copy.k === copy.m.get(1)])(structuredClone({ k, m: new Map([[1, k]]), s: new Set([1]), d: new Date(1), r: /a/g, a: [1, , 2, ,], b: Uint8Array.of(1), e: new RangeError('m') })))({})`,
};

/**
 * Turns each line into a program of its own, so the line `Array(-1)` becomes `return Array(-1);`
 * and its exception ends only that program. An expression must therefore stay on one line, and a
 * blank line between two would become a bare `return ;`. The outer `trim` removes the line break
 * after the opening backtick, which would otherwise give such an empty program. The doubled
 * backslashes above put an escape such as `\n` into the program as two characters, so it does not
 * split the line. Some lines use `await`, so the programs need a body that allows it.
 */
export const LIBRARY: Readonly<Record<string, readonly string[]>> = Object.fromEntries(
  Object.entries(EXPRESSIONS).map(([name, lines]) => [
    name,
    lines
      .trim()
      .split('\n')
      .map((line) => `return ${line.trim()};`),
  ]),
);
