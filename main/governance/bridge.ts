// The requests and answers between the engine plugin and the main process.
export * from './bridge/computer.ts';
export * from './bridge/decisions.ts';
export * from './bridge/endpoints.ts';
export * from './bridge/files.ts';
export * from './bridge/requests.ts';
export * from './bridge/scripts.ts';
export * from './bridge/search.ts';
export * from './bridge/skills.ts';
