import { connectorId, type HostedConnector } from '../connector.ts';
import { GOOGLE_DRIVE } from './google-drive.ts';
import { HANDBOOK } from './handbook.ts';
import { ONEDRIVE, SHAREPOINT } from './microsoft-drives.ts';
import { NOTES } from './notes.ts';

export const HOSTED_CONNECTORS: readonly HostedConnector[] = [
  NOTES,
  HANDBOOK,
  ONEDRIVE,
  SHAREPOINT,
  GOOGLE_DRIVE,
];

export function hostedConnector(id: string): HostedConnector | undefined {
  return HOSTED_CONNECTORS.find((connector) => connectorId(connector) === id);
}
