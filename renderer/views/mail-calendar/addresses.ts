/*
 * Holds the value of an address field and the rules that turn typed text into people.
 * commitAddresses cuts the text into entries, reads a name and addresses from each, and passes old
 * and new people through addressesOf, which drops unusable and repeated ones.
 */
import { z } from 'zod';
import { isMailAddress } from '../../../main/contracts/mail/fields.ts';
import type { ShownAddress } from '../../../main/contracts/mail/mail-records.ts';

/** The people in a field, and what is typed behind them. */
export const AddressesSchema = z.object({
  people: z.array(z.object({ name: z.string().nullable(), address: z.string() })).readonly(),
  text: z.string(),
});
export type Addresses = z.infer<typeof AddressesSchema>;

const ENTRY = /(?:"[^"]*"|[^,;\n])+/g;
const NAMED = /^"?([^<>]*?)"?\s*<([^<>]+)>$/;

export const isSameAddress = (left: string, right: string) => left.toLowerCase() === right.toLowerCase();
export const nameOf = ({ name, address }: ShownAddress) => name ?? address;

/** Each usable address once. */
export function addressesOf(people: readonly ShownAddress[] = []): Addresses {
  const usable = people.filter(
    ({ address }, index) =>
      isMailAddress(address) && people.findIndex((other) => isSameAddress(other.address, address)) === index,
  );
  return { people: usable.map(({ name, address }) => ({ name, address })), text: '' };
}

/** Turns typed addresses into people. What is no address stays as text. */
export function commitAddresses({ people, text }: Addresses): Addresses {
  const added: ShownAddress[] = [];
  const rest: string[] = [];
  for (const entry of (text.match(ENTRY) ?? []).map((found) => found.trim())) {
    const [, name = '', addresses = entry] = NAMED.exec(entry) ?? [];
    const words = addresses.split(/\s+/);
    if (words.every(isMailAddress))
      added.push(
        ...words.map((address) => ({ name: name.replace(/\p{Cc}/gu, ' ').trim() || null, address })),
      );
    else if (entry) rest.push(entry);
  }
  return { ...addressesOf([...people, ...added]), text: rest.join(', ') };
}
