// Where the member's session is kept between two runs.
export {
  DesktopAuthSessionStoreError,
  SafeStorageAuthSessionStore,
} from './session/encrypted-session-store.ts';
export {
  FallbackAuthSessionStore,
  reportStoredSessionScope,
  type StoredSessionScope,
} from './session/fallback-session-store.ts';
export type { AuthSessionStore, DesktopAuthSession } from './session/session-record.ts';
