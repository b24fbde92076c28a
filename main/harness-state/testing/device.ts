// One computer with real device state and real files, on which members come and go.
import { mkdirSync, mkdtempSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import type { DesktopSessionSnapshot } from '../../cloud/session.ts';
import type { HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import type { DeviceAccess } from '../../local-data/device-records.ts';
import { SqliteDeviceStateRepository } from '../../local-data/device-state.ts';
import { NAMESPACE_LIMITS } from '../../local-data/runtime/open-scope.ts';
import { applyLocalDataMigrations } from '../../local-data/schema/cache-migrations.ts';
import { SqliteConnection } from '../../local-data/sqlite.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { DeviceStateHarnessSessionBindingStore } from '../bindings.ts';
import {
  DeviceStateHarnessWorkspaceCatalogue,
  DurableChatAttachmentStore,
  HarnessOpaqueResourceRegistry,
} from '../resources.ts';
import { chatBinding } from './binding.ts';

/**
 * Only the last group varies: uuid(10) ends in 000000000010. Ids therefore sort as text in the
 * order of their numbers.
 */
export const uuid = (number: number) => `0b8b5f3a-6d1c-4f0e-9a51-${String(number).padStart(12, '0')}`;
export const [ACME, OTHER, MARA, TOMAS] = [uuid(1), uuid(2), uuid(3), uuid(4)];
/**
 * Months count from zero, so 4 is May: at(5) is 2026-05-01T10:05:00.000Z. Minutes past 59 roll
 * over, and at(60) is 11:00.
 */
export const at = (minute: number) => new Date(Date.UTC(2026, 4, 1, 10, minute)).toISOString();

/**
 * The title defaults to the session id, which lets a test recognise chats by title alone.
 */
export function chat(sessionId: string, fields: object = {}): HarnessSessionBinding {
  return chatBinding(sessionId, ACME, { title: sessionId, ...fields });
}

/** For requests written with plain texts where the contract has branded ones. */
export function inAcme<Request>(fields: object = {}): Request {
  // The type argument is taken on trust; nothing checks that the fields make a whole request.
  return { schemaVersion: 1, organizationId: ACME, ...fields } as Request;
}

type RegistryOptions = Partial<ConstructorParameters<typeof HarnessOpaqueResourceRegistry>[0]>;

/**
 * The device is itself the local data its stores work on: it hands them `this`, and signIn()
 * changes what they find in `access`. Field initializers run from top to bottom before the
 * constructor body, so `onUnreadable` has to stand above the stores that take it.
 */
export class TestDevice {
  /**
   * The system's temporary folder may lie behind a link, as on macOS. Resolving it first keeps
   * these paths equal to those the code under test resolves.
   */
  readonly folder = realpathSync(mkdtempSync(path.join(tmpdir(), 'ostrel-device-')));
  readonly unreadable: string[] = [];
  readonly onUnreadable = ({ message }: Error) => void this.unreadable.push(message);
  /**
   * At this moment `access` and `deviceState` are not set yet, so a store can keep the device but
   * must not read them in its constructor.
   */
  readonly bindings = new DeviceStateHarnessSessionBindingStore(this, { onUnreadable: this.onUnreadable });
  readonly catalogue = new DeviceStateHarnessWorkspaceCatalogue(this, { onUnreadable: this.onUnreadable });
  readonly deviceState: SqliteDeviceStateRepository;
  readonly #sessionListeners = new ListenerSet<DesktopSessionSnapshot>();
  readonly session = {
    snapshot: {} as DesktopSessionSnapshot,
    subscribe: (listener: (snapshot: DesktopSessionSnapshot) => void) => this.#sessionListeners.add(listener),
  };
  access: DeviceAccess | null = null;

  constructor() {
    // The database lives in memory and ends with the device; only files go into the folder.
    const connection = SqliteConnection.open(':memory:');
    applyLocalDataMigrations(connection);
    this.deviceState = new SqliteDeviceStateRepository(connection, undefined, NAMESPACE_LIMITS);
    // Has to follow the assignment of deviceState, which signIn() copies into the access record.
    this.signIn(MARA);
    // Vitest accepts this hook only while a test is running, so a device cannot be made at module
    // level.
    onTestFinished(() => removeTree(this.folder));
  }

  /**
   * When nobody is signed in this still names MARA in ACME, so tests can go on addressing her
   * data. To learn whether somebody is signed in, read `access`.
   */
  get scope() {
    return this.access?.scope ?? { accountId: MARA, organizationId: ACME };
  }

  signIn(accountId: string | null, organizationId: string | null = ACME, more: object = {}): void {
    const { deviceState } = this;
    // Access needs both ids, while the phase below depends on the account alone: signIn(MARA,
    // null) is authenticated but has no access.
    this.access = accountId && organizationId ? { scope: { accountId, organizationId }, deviceState } : null;
    this.session.snapshot = {
      phase: accountId === null ? 'signed_out' : 'authenticated',
      user: accountId === null ? null : { id: accountId },
      selectedOrganizationId: accountId === null ? null : organizationId,
      organizations: [{ id: ACME, name: 'Acme' }],
      pendingInvitations: [],
      ...more,
    } as unknown as DesktopSessionSnapshot;
    // Listeners are told last, so that they already find the new access and snapshot.
    this.#sessionListeners.notify(this.session.snapshot);
  }

  /** A new one knows only what a restart leaves. */
  registry(options: RegistryOptions = {}): HarnessOpaqueResourceRegistry {
    return new HarnessOpaqueResourceRegistry({
      defaultWorkspaceRoot: this.path('default'),
      workspaceCatalogue: this.catalogue,
      attachmentStore: new DurableChatAttachmentStore(this.path('copies'), this, this.onUnreadable),
      onInputPersisted: async () => undefined,
      // Tests that show pages must pass their own function, or the request rejects.
      createPreviewBundle: () => Promise.reject(new Error('This device keeps no pages.')),
      ...options,
    });
  }

  path(place: string): string {
    return path.join(this.folder, place);
  }

  write(place: string, content = 'content'): string {
    mkdirSync(path.dirname(this.path(place)), { recursive: true });
    writeFileSync(this.path(place), content);
    return this.path(place);
  }

  /**
   * Registers under ACME, whichever organization is selected at the time.
   */
  workspace(name: string) {
    mkdirSync(this.path(name), { recursive: true });
    return this.catalogue.register({ organizationId: ACME, directory: this.path(name) });
  }

  /** Stores a row as another version of the runtime would have. */
  plant(namespace: string, key: string, schemaVersion: number, value: object): void {
    // Encoding ignores its argument and returns the planted value, which is why null can be passed
    // below. Nothing checks the value, so it may have a shape that today's readers refuse.
    const codec = { schemaVersion, encode: () => value as never, decode: () => null };
    const scope = { kind: 'organization', scope: this.scope } as const;
    this.deviceState.set({ scope, namespace, key, codec, value: null, updatedAt: at(0) });
  }
}
