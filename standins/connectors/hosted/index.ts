/*
 * Gathers the hosted connectors into one list and finds a connector in it by its derived id.
 */
import { connectorId, type HostedConnector } from '../connector.ts';
import { GMAIL } from './gmail.ts';
import { GOOGLE_CALENDAR } from './google-calendar.ts';
import { GOOGLE_DRIVE } from './google-drive.ts';
import { HANDBOOK } from './handbook.ts';
import { ONEDRIVE, SHAREPOINT } from './microsoft-drives.ts';
import { NOTES } from './notes.ts';
import { OUTLOOK_CALENDAR } from './outlook-calendar.ts';
import { OUTLOOK_MAIL } from './outlook-mail.ts';

export const HOSTED_CONNECTORS: readonly HostedConnector[] = [
  NOTES,
  HANDBOOK,
  ONEDRIVE,
  SHAREPOINT,
  GOOGLE_DRIVE,
  GMAIL,
  GOOGLE_CALENDAR,
  OUTLOOK_MAIL,
  OUTLOOK_CALENDAR,
];

export function hostedConnector(id: string): HostedConnector | undefined {
  // The id is computed by connectorId during the search; if two connectors yielded the same one,
  // the earlier entry would win.
  return HOSTED_CONNECTORS.find((connector) => connectorId(connector) === id);
}
