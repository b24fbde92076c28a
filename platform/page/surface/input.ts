/*
 * Turns pointer and typing events into `MemberInput` messages. `forwardPointer` attaches lasting
 * listeners to the canvas, while `forwardTyping` is called once per event and sorts it into key,
 * composition, paste or text without a key. Handled keys, pastes and keyless text have their
 * default prevented, so the field keeps no copy of what was already sent.
 */
import type { MemberInput } from './messages.ts';

type Send = (input: MemberInput) => void;

/** Every event that tells what the member types or pastes. */
export const TYPING_EVENTS = [
  'keydown keyup keypress beforeinput input textInput change select selectionchange',
  'compositionstart compositionupdate compositionend paste copy cut',
].flatMap((names) => names.split(' '));

const COMPOSING = 229;
const MOUSE_EVENTS = {
  mousedown: 'mousePressed',
  mouseup: 'mouseReleased',
  mousemove: 'mouseMoved',
} as const;

/**
 * One bit each: Alt 1, Control 2, Meta 4, Shift 8, so Control with Shift gives 10.
 */
function modifiersOf({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent): number {
  return (altKey ? 1 : 0) | (ctrlKey ? 2 : 0) | (metaKey ? 4 : 0) | (shiftKey ? 8 : 0);
}

export function forwardPointer(canvas: HTMLElement, send: Send): void {
  const place = (event: MouseEvent) => {
    const { left, top } = canvas.getBoundingClientRect();
    return { x: event.clientX - left, y: event.clientY - top, modifiers: modifiersOf(event) };
  };
  // A drag goes on outside the view.
  canvas.addEventListener('pointerdown', ({ pointerId }) => canvas.setPointerCapture(pointerId));
  for (const name of ['mousedown', 'mouseup', 'mousemove'] as const) {
    canvas.addEventListener(name, (event) => {
      if (!event.isTrusted) return;
      event.preventDefault();
      const { button, buttons, detail: clickCount } = event;
      send({ kind: 'mouse', type: MOUSE_EVENTS[name], ...place(event), button, buttons, clickCount });
    });
  }
  canvas.addEventListener('contextmenu', (event) => event.stopPropagation());
  const onWheel = (event: WheelEvent) => {
    // With Control the wheel zooms the window.
    if (!event.isTrusted || event.ctrlKey) return;
    event.preventDefault();
    send({ kind: 'wheel', ...place(event), deltaX: event.deltaX, deltaY: event.deltaY });
  };
  canvas.addEventListener('wheel', onWheel, { passive: false });
}

/** Passes on one typing event of the unseen field that holds the focus for the view. */
export function forwardTyping(event: Event, field: HTMLTextAreaElement, send: Send): void {
  if (event instanceof KeyboardEvent) forwardKey(event, send);
  else if (event instanceof CompositionEvent) {
    if (event.type === 'compositionupdate') send({ kind: 'composition', text: event.data });
    if (event.type !== 'compositionend') return;
    // The field holds the finished text here. A composition that ended with nothing goes out as an
    // empty `composition`, not as empty text; clearing the field afterwards keeps this text out of
    // the next composition.
    send({ kind: field.value === '' ? 'composition' : 'text', text: field.value });
    field.value = '';
  } else if (event instanceof ClipboardEvent && event.type === 'paste') {
    event.preventDefault();
    send({ kind: 'text', text: event.clipboardData?.getData('text/plain') ?? '' });
  } else if (event instanceof InputEvent && event.type === 'beforeinput' && !event.isComposing) {
    // Text that comes without a key: an emoji picker, dictation.
    event.preventDefault();
    if (event.data) send({ kind: 'text', text: event.data });
  }
}

function forwardKey(event: KeyboardEvent, send: Send): void {
  const { type, key, code, keyCode, location, repeat } = event;
  // Keys that an input method or a dead key is still working on are left alone; their text comes
  // with the composition events.
  if (type === 'keypress' || event.isComposing || keyCode === COMPOSING || key === 'Dead') return;
  const altGraph = event.getModifierState('AltGraph');
  const shortcut = (event.ctrlKey || event.metaKey) && !altGraph;
  // The view has a clipboard of its own, so these must become the field's paste event.
  if ((shortcut && key.toLowerCase() === 'v') || (event.shiftKey && key === 'Insert')) return;
  event.preventDefault();
  // With the `u` flag a single emoji still matches as one character, while names such as "Enter"
  // or "ArrowUp" do not.
  const character = /^.$/u.test(key) && !shortcut ? key : '';
  const text = key === 'Enter' ? '\r' : character;
  // AltGraph may be reported as Control with Alt, which would look like a shortcut. If it types
  // "@" with both set, 3 & 8 leaves 0 and the text stays "@"; only Shift survives the mask.
  const modifiers = modifiersOf(event) & (altGraph ? 8 : 15);
  send({ kind: 'key', down: type === 'keydown', key, code, keyCode, location, repeat, modifiers, text });
}
