// Apart from the rest, since a sign-out must reach the store before any connector is loaded.
export { SafeStorageLocalConnectorCredentialStore } from './local/credentials/store.ts';
