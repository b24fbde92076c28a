/*
 * Connects a mail and a calendar connector for each member whose address is in a fixed map, and
 * passes over the others. The lookup is by exact address, so the address given by `colleague` must
 * equal the one the member was seeded with.
 */
import { Connections } from '../../connectors/connections.ts';
import { GMAIL } from '../../connectors/hosted/gmail.ts';
import { GOOGLE_CALENDAR } from '../../connectors/hosted/google-calendar.ts';
import { OUTLOOK_CALENDAR } from '../../connectors/hosted/outlook-calendar.ts';
import { OUTLOOK_MAIL } from '../../connectors/hosted/outlook-mail.ts';
import { colleague } from '../../connectors/people.ts';
import type { RowStore } from '../store/rows.ts';
import type { SeededMember } from './organization.ts';

const CONNECTED = new Map([
  [colleague('mara').address, [GMAIL, GOOGLE_CALENDAR]],
  [colleague('jonas').address, [OUTLOOK_MAIL, OUTLOOK_CALENDAR]],
]);

/** One member starts with Google's mail and calendar, one with Microsoft's. */
export function connectMail(store: RowStore, members: readonly SeededMember[]): void {
  for (const { id: userId, organizationId, email } of members) {
    // An address that is not in the map yields an empty list, so no connection is made.
    for (const connector of CONNECTED.get(email) ?? [])
      new Connections(store).connect({ organizationId, userId }, connector, email);
  }
}
