import { wordSet } from '../../contracts/values/text.ts';
import { sha256 } from '../../support/digest.ts';

const MAX_STEM_LENGTH = 32;

/**
 * Built-in tools and permissions begin with these words. A connector under such a name would shadow
 * them with its wildcard rule, or have its tools judged as theirs.
 */
const RESERVED_NAMES = wordSet(
  'apply chat computer create doom execute external load ostrel project read search show subagent task workflow xlsx',
);

/** Gives each connector a readable name for the engine, unique within the list and independent of its order. */
export function connectorNames<Connector extends { readonly id: string; readonly displayName: string }>(
  connectors: readonly Connector[],
): (Connector & { readonly serverName: string })[] {
  const byStem = Map.groupBy(connectors, ({ displayName }) => stemOf(displayName));
  return connectors.map((connector) => {
    const [stem, unique] = possibleServerNames(connector);
    const isFree = byStem.get(stem)?.length === 1 && !RESERVED_NAMES.has(stem);
    return { ...connector, serverName: isFree ? stem : unique };
  });
}

/** Which of the two the engine uses depends on the other connectors. */
export function possibleServerNames(connector: { readonly id: string; readonly displayName: string }) {
  const stem = stemOf(connector.displayName);
  return [stem, `${stem}--${sha256(connector.id).slice(0, 8)}`] as const;
}

function stemOf(displayName: string): string {
  const letters = displayName.normalize('NFKD').replaceAll(/\p{M}/gu, '').toLowerCase();
  const words = letters.match(/[a-z\d]+/g) ?? ['connector'];
  return words.join('-').slice(0, MAX_STEM_LENGTH).replace(/-$/, '');
}
