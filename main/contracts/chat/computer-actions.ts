// What a member is told of a computer tool's call. Several tools share one action.
import type { ComputerTool } from '../agents/toolsets.ts';

/**
 * "satisfies" makes a ComputerTool without an entry a type error, and "as const" keeps each value
 * as a literal instead of a plain string. The map below adds the prefix, so "press_key" is found
 * as "computer_press_key" and gives "keys".
 */
const ACTIONS = {
  list_apps: 'look',
  list_windows: 'look',
  get_window_state: 'look',
  get_desktop_state: 'look',
  get_accessibility_tree: 'look',
  get_screen_size: 'look',
  get_cursor_position: 'look',
  zoom: 'look',
  verify_state: 'verify',
  launch_app: 'open',
  kill_app: 'quit',
  bring_to_front: 'front',
  set_window_frame: 'window',
  invoke_menu: 'menu',
  click: 'click',
  double_click: 'click',
  right_click: 'click',
  drag: 'drag',
  scroll: 'scroll',
  move_cursor: 'pointer',
  type_text: 'type',
  press_key: 'keys',
  hotkey: 'keys',
  set_value: 'type',
  clipboard_read: 'clipboardRead',
  clipboard_write: 'clipboardWrite',
  run_steps: 'steps',
  run_script: 'steps',
  start_session: 'prepare',
  get_session: 'prepare',
  list_sessions: 'prepare',
  end_session: 'finish',
  check_permissions: 'access',
  health_report: 'access',
  get_guide: 'guide',
} as const satisfies Record<ComputerTool, string>;
/**
 * The union of the values above, with repeats merged: click, double_click and right_click add just
 * "click". A new value in the table widens this type by itself.
 */
export type ComputerAction = (typeof ACTIONS)[ComputerTool];

/** By the tool's engine name. */
export const COMPUTER_TOOL_ACTIONS: ReadonlyMap<string, ComputerAction> = new Map(
  Object.entries(ACTIONS).map(([tool, action]) => [`computer_${tool}`, action]),
);
