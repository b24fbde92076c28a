import { ToolRefusal } from './tool-refusal.ts';

/** One page of a list, with an opaque token for the next. */
export function pageOf<Item>(items: readonly Item[], size: number, token: string | undefined) {
  const offset =
    token === undefined ? '0' : /^from (\d+)$/.exec(Buffer.from(token, 'base64url').toString())?.[1];
  if (offset === undefined) throw new ToolRefusal('The page token is not valid.');
  const end = Number(offset) + size;
  const next = end < items.length ? Buffer.from(`from ${end}`).toString('base64url') : undefined;
  return { items: items.slice(Number(offset), end), next };
}
