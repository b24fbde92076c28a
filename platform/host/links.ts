import type { LinksPort } from '../ports.ts';

/**
 * The schemes whose links belong to the runtime. This machine's session is left as it is: the layer's own browser window
 * delivers such links (see `actions.ts`), and `npm run control` hands one over by hand.
 */
export class Links implements LinksPort {
  readonly schemes = new Set<string>();

  claimScheme(scheme: string): boolean {
    this.schemes.add(scheme);
    return true;
  }
}
