// What the desktop layer offers the runtime. Services are handed single ports of this as options and never make one.
// Every `on…` returns a function that removes exactly that listener and is harmless to call twice.
import type {
  ActionsPort,
  CrashesPort,
  DialogsPort,
  MetricsPort,
  NoticesPort,
  PermissionsPort,
  PowerPort,
  ScreensPort,
  SecretsPort,
} from './ports/computer.ts';
import type { PartitionsPort } from './ports/embedded.ts';
import type { HostPort, Places } from './ports/host.ts';
import type { InstancePort, LifePort, LinksPort } from './ports/life.ts';
import type { LoginItemPort, MenuPort, ThemePort, TrayPort } from './ports/menus.ts';
import type { UpdatesPort } from './ports/updates.ts';
import type { ChannelsPort, SessionsPort, WindowsPort } from './ports/windows.ts';

export type * from './ports/common.ts';
export type * from './ports/computer.ts';
export type * from './ports/embedded.ts';
export type * from './ports/host.ts';
export type * from './ports/life.ts';
export type * from './ports/menus.ts';
export type * from './ports/updates.ts';
export type * from './ports/windows.ts';

export interface Platform {
  readonly host: HostPort;
  readonly life: LifePort;
  readonly instance: InstancePort;
  readonly links: LinksPort;
  readonly places: Places;
  readonly windows: WindowsPort;
  readonly sessions: SessionsPort;
  readonly partitions: PartitionsPort;
  readonly channels: ChannelsPort;
  readonly screens: ScreensPort;
  readonly dialogs: DialogsPort;
  readonly notices: NoticesPort;
  readonly power: PowerPort;
  readonly permissions: PermissionsPort;
  readonly metrics: MetricsPort;
  readonly crashes: CrashesPort;
  readonly secrets: SecretsPort;
  readonly actions: ActionsPort;
  readonly menu: MenuPort;
  readonly tray: TrayPort;
  readonly theme: ThemePort;
  readonly loginItem: LoginItemPort;
  readonly updates: UpdatesPort;
}
