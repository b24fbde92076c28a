// From an organization's policy to the configuration that the engine runs with.
export * from './configuration/compile.ts';
export { usesStoredConnectorTools } from './configuration/servers.ts';
