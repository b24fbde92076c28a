/**
 * A collaborator that the test has no use for, apart from what `own` gives: its subscriptions stay silent and every
 * other call rejects.
 */
export function unused(name: string, own: object = {}): never {
  const method = (key: string) =>
    key.startsWith('subscribe')
      ? () => () => undefined
      : () => Promise.reject(new Error(`This test has no ${name}.${key}.`));
  return new Proxy(own, {
    get: (_own, key) => Reflect.get(own, key) ?? (typeof key === 'string' ? method(key) : undefined),
  }) as never;
}
