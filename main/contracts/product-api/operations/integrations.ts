/*
 * Defines the rows for listing, connecting and disconnecting integrations and for loading and
 * saving connector tools. All are required rows, so a product application must have each of their
 * methods.
 */
import { parseConnectorToolsView, parseSaveConnectorToolsCommand } from '../integrations/connector-tools.ts';
import {
  parseIntegrationConnectCommand,
  parseIntegrationView,
  parseIntegrations,
} from '../integrations/integrations.ts';
import { named, parseBoolean, parseId, record } from '../primitives/index.ts';
import { operation } from './operation.ts';

export const integrationOperations = {
  'integrations.list': operation(record({ refresh: parseBoolean }), {
    method: 'listIntegrations',
    args: ({ refresh }) => [refresh],
    value: parseIntegrations,
  }),
  'integrations.connect': operation(record({ command: parseIntegrationConnectCommand }), {
    method: 'connectIntegration',
    // The command goes over whole, while disconnecting needs only the id. Both answers are read by
    // the same view parser.
    args: ({ command }) => [command],
    value: parseIntegrationView,
  }),
  'integrations.disconnect': operation(record({ integrationId: parseId }), {
    method: 'disconnectIntegration',
    args: ({ integrationId }) => [integrationId],
    value: parseIntegrationView,
  }),
  'integrations.tools.load': operation(record({ integrationId: named('integration id', parseId) }), {
    method: 'loadConnectorTools',
    args: ({ integrationId }) => [integrationId],
    value: parseConnectorToolsView,
  }),
  'integrations.tools.save': operation(record({ command: parseSaveConnectorToolsCommand }), {
    method: 'saveConnectorTools',
    // Saving answers the same tools view as loading does, so a caller can take the answer in place
    // of a second load.
    args: ({ command }) => [command],
    value: parseConnectorToolsView,
  }),
};
