import { MARK } from '../../main/contracts/desktop/product-mark.ts';

/** The browser takes a window's icon from this address of its page, and shows a globe without it. */
export function isIconAddress(address: string): boolean {
  return /^ostrel-[a-z]+:\/\/[^/]+\/favicon\.ico$/.test(address);
}

export function iconResponse(): Response {
  return new Response(MARK, { headers: { 'content-type': 'image/svg+xml' } });
}
