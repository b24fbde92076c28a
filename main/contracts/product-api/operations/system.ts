/*
 * Describes calls about the running product: its capabilities, runtime health, data refresh and
 * updates. Most take an empty payload and define no args; only the updater call carries a choice.
 * Refreshing, installing and opening the installer are read as null, so they report no details on
 * success.
 */
import { parseBoolean, parseEmptyPayload, parseNullProductValue, record } from '../primitives/index.ts';
import { parseProductUiCapabilities } from '../system/capabilities.ts';
import { parseRuntimeHealth } from '../system/runtime-health.ts';
import { parseUpdaterView } from '../system/updater.ts';
import { operation } from './operation.ts';

export const systemOperations = {
  'product.capabilities': operation(parseEmptyPayload, {
    method: 'loadCapabilities',
    value: parseProductUiCapabilities,
  }),
  'system.loadRuntime': operation(parseEmptyPayload, {
    method: 'loadRuntime',
    value: parseRuntimeHealth,
  }),
  'system.refreshProductData': operation(parseEmptyPayload, {
    method: 'refreshProductData',
    value: parseNullProductValue,
  }),
  'system.loadUpdater': operation(record({ prepareUpdate: parseBoolean }), {
    method: 'loadUpdater',
    // The flag is a required boolean: it has no default here, and a caller must state whether to
    // prepare an update.
    args: ({ prepareUpdate }) => [prepareUpdate],
    value: parseUpdaterView,
  }),
  'system.installUpdate': operation(parseEmptyPayload, {
    method: 'installUpdate',
    value: parseNullProductValue,
  }),
  'system.openUpdateInstaller': operation(parseEmptyPayload, {
    method: 'openUpdateInstaller',
    value: parseNullProductValue,
  }),
};
