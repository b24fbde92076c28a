/*
 * Turns each kind of input into a single protocol command and returns the promise of its answer.
 * Pointer positions and wheel distances are scaled by the zoom, while keys and text pass through
 * unscaled.
 */
import type { ProtocolSession } from '../chromium/protocol.ts';
import type { MemberInput } from '../page/surface/messages.ts';

const BUTTONS = ['left', 'middle', 'right', 'back', 'forward'] as const;

/** Replays the member's input in the page, whose pixels are the view's divided by the zoom. */
export function dispatchInput(session: ProtocolSession, input: MemberInput, zoom: number): Promise<unknown> {
  switch (input.kind) {
    case 'mouse': {
      const { type, buttons, clickCount, modifiers } = input;
      // A move names the button being held, not one that changed. The lowest bit stands for the
      // left button: `buttons` 1 or 3 gives `left`, 2 gives `none`.
      const held = buttons & 1 ? 'left' : 'none';
      const button = type === 'mouseMoved' ? held : (BUTTONS[input.button] ?? 'none');
      // At zoom 2, x 300 in the view is x 150 in the page.
      const point = { x: input.x / zoom, y: input.y / zoom };
      return session.send('Input.dispatchMouseEvent', {
        type,
        ...point,
        button,
        buttons,
        clickCount,
        modifiers,
      });
    }
    case 'wheel':
      return session.send('Input.dispatchMouseEvent', {
        type: 'mouseWheel',
        x: input.x / zoom,
        y: input.y / zoom,
        deltaX: input.deltaX / zoom,
        deltaY: input.deltaY / zoom,
        modifiers: input.modifiers,
      });
    case 'key': {
      const { down, key, code, location, modifiers, text } = input;
      // A key that produces no text goes out as `rawKeyDown`, which enters no character.
      const pressed = text === '' ? { type: 'rawKeyDown' as const } : { type: 'keyDown' as const, text };
      return session.send('Input.dispatchKeyEvent', {
        ...(down ? pressed : { type: 'keyUp' }),
        key,
        code,
        location,
        modifiers,
        windowsVirtualKeyCode: input.keyCode,
        autoRepeat: input.repeat,
      });
    }
    case 'text':
      return session.send('Input.insertText', { text: input.text });
    case 'composition': {
      const { text } = input;
      // Equal ends make a caret without a selection, placed after the text: 3 and 3 for `abc`.
      const caret = { selectionStart: text.length, selectionEnd: text.length };
      return session.send('Input.imeSetComposition', { text, ...caret });
    }
  }
}
