/*
 * Builds four menus and hands them to the menu port in one install call. The platform decides the
 * first menu and the end of the last, with every system but macOS treated alike; the development
 * flag only adds entries at the top of View.
 */
import type { HostSystem, Menu, MenuAction, MenuPort } from '../../../platform/ports.ts';

/**
 * The closing separator belongs to the list, so that without these actions View starts at
 * actual-size and not with a stray line.
 */
const DEVELOPER_ACTIONS: readonly MenuAction[] = ['reload', 'developer-tools', 'separator'];

/** The menu bar holds the system's own actions only; with them come the shortcuts for editing and zoom. */
export function installApplicationMenu(
  menu: MenuPort,
  { development, platform }: { readonly development: boolean; readonly platform: HostSystem },
): void {
  const mac = platform === 'darwin';
  const application: Menu = mac
    ? {
        label: 'Ostrel',
        actions: [
          ...(['about', 'separator', 'services', 'separator'] as const),
          ...(['hide', 'hide-others', 'show-all', 'separator', 'quit'] as const),
        ],
      }
    : { label: 'File', actions: ['close-window', 'separator', 'quit'] };
  menu.install([
    application,
    { label: 'Edit', actions: ['undo', 'redo', 'separator', 'cut', 'copy', 'paste', 'select-all'] },
    {
      label: 'View',
      actions: [
        ...(development ? DEVELOPER_ACTIONS : []),
        ...(['actual-size', 'zoom-in', 'zoom-out', 'separator', 'full-screen'] as const),
      ],
    },
    {
      label: 'Window',
      actions: [
        ...(['minimize', 'zoom-window'] as const),
        ...(mac ? (['separator', 'bring-all-to-front'] as const) : (['close-window'] as const)),
      ],
    },
  ]);
}
