/** Keys with Control that open other windows, the browser's own pages or its tools. Zoom and full screen are welcome. */
const WITH_CONTROL = new Set('n t p s o u j h d f g e k l Delete Tab PageUp PageDown'.split(' '));
const WITH_CONTROL_AND_SHIFT = new Set('c j n t m o b d a w Delete Tab'.split(' '));
const ALONE = new Set(['F1', 'F3', 'F6', 'F7']);

/** Keeps the browser around the page from showing: its shortcuts, its menu and its way of opening dropped files. */
export function guardInput(developerTools: boolean): void {
  addEventListener(
    'keydown',
    (event) => {
      const shortcut = browserShortcut(event);
      if (shortcut === null || (shortcut === 'tools' && developerTools)) return;
      event.preventDefault();
      // The browser's own reload would count as a window that closes.
      if (shortcut === 'reload' && developerTools) location.reload();
    },
    true,
  );
  addEventListener('contextmenu', (event) => event.preventDefault(), true);
  for (const type of ['dragover', 'drop'] as const) {
    // After the page's own handlers: what they accept is theirs.
    addEventListener(type, (event) => {
      if (event.defaultPrevented) return;
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
    });
  }
}

export function onQuitShortcut(quit: () => void): void {
  const onKeyDown = (event: KeyboardEvent) => {
    const isShortcut = event.ctrlKey && !event.altKey && event.key.toLowerCase() === 'q';
    if (!isShortcut || !event.isTrusted) return;
    event.preventDefault();
    quit();
  };
  addEventListener('keydown', onKeyDown, true);
}

function browserShortcut(event: KeyboardEvent): 'reload' | 'tools' | 'other' | null {
  const key = event.key.length === 1 ? event.key.toLowerCase() : event.key;
  const control = (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph');
  if (key === 'F5' || (control && key === 'r')) return 'reload';
  if (key === 'F12' || (control && event.shiftKey && key === 'i')) return 'tools';
  // The browser's task manager.
  if (key === 'Escape' && event.shiftKey) return 'other';
  const others = event.shiftKey ? WITH_CONTROL_AND_SHIFT : WITH_CONTROL;
  return ALONE.has(key) || (control && others.has(key)) ? 'other' : null;
}
