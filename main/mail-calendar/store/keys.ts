import { sha256 } from '../../support/digest.ts';

const digest = (owner: string, providerId: string) => sha256(`${owner}\0${providerId}`).slice(0, 32);

/** The same at every sync, so that a calendar keeps its events and whether it is shown. */
export const calendarKey = (accountId: string, providerId: string) => `cal_${digest(accountId, providerId)}`;
export const eventKey = (calendarId: string, providerId: string) => `evt_${digest(calendarId, providerId)}`;
