/*
 * Supplies the people that the connectors speak of: colleagues derived from the seeded PEOPLE and
 * a fixed set of outside contacts. Identity rests on the address alone, compared without regard to
 * case, so a lookup can turn a bare address into a named person. Where no name is known it stays
 * null, and the Outlook shape shows the address in its place.
 */
import { PEOPLE } from '../backend/seed/work.ts';

export interface Person {
  readonly name: string | null;
  readonly address: string;
}

export const colleague = (key: keyof typeof PEOPLE): Person => ({
  name: PEOPLE[key].name,
  address: `${key}@northfold.example`,
});

/**
 * The cast restores the key type, because Object.keys is typed as returning plain strings.
 */
export const COLLEAGUES = (Object.keys(PEOPLE) as (keyof typeof PEOPLE)[]).map(colleague);

/** Whom the sample organization works with. */
export const CONTACTS = {
  lucia: { name: 'Lucía Restrepo', address: 'orders@sierraverde.example' },
  brightwater: { name: 'Brightwater Hotels', address: 'kitchen@brightwater.example' },
  port: { name: 'Port agent Hamburg', address: 'arrivals@elbe-agency.example' },
  ingrid: { name: 'Ingrid Falk', address: 'ingrid@lindholm-estates.example' },
  altura: { name: 'Altura Exports', address: 'sales@altura.example' },
  hana: { name: 'Hana Sato', address: 'hana@sato-studio.example' },
  mona: { name: 'Casa Mona', address: 'hola@casamona.example' },
  guild: { name: 'Roasters’ Guild', address: 'news@roasters-guild.example' },
  samuel: { name: 'Samuel Brandt', address: 'samuel@brandt-accounts.example' },
} as const satisfies Readonly<Record<string, Person>>;

export const isSamePerson = (left: Person, right: Person) =>
  left.address.toLowerCase() === right.address.toLowerCase();

/** Providers add the names that they know. */
export function personAt(address: string): Person {
  const person = { name: null, address };
  // Colleagues are searched first, so they win over a contact with the same address. A match
  // returns the stored person, with the stored spelling of the address.
  return [...COLLEAGUES, ...Object.values(CONTACTS)].find((known) => isSamePerson(known, person)) ?? person;
}

/** A person as Outlook's mail and calendar write one. */
export const outlookPerson = ({ name, address }: Person) => ({
  emailAddress: { name: name ?? address, address },
});
