/** Which organization, task, folder and project each chat of this device belongs to. */
export type { BindingFilter } from './bindings/listing.ts';
export { DeviceStateHarnessSessionBindingStore } from './bindings/store.ts';
