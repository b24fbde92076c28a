// Functions that run in a web page, on the node that a reference names.

const ELEMENT = 'const element = this instanceof Element ? this : this.parentElement;';

/**
 * The middle of the element's visible part, or null. On the window it takes the focused element. "isReached" says that a
 * mouse there would press the element, and open no box of the browser's own.
 */
export const INTERACTION_POINT = `function (reveal) {
  const node = this === window ? document.activeElement : this;
  const element = node instanceof Element ? node : node?.parentElement;
  if (!element || element === document.body || element === document.documentElement) return null;
  if (reveal) element.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
  const box = element.getBoundingClientRect();
  const left = Math.max(0, box.left), right = Math.min(innerWidth, box.right);
  const top = Math.max(0, box.top), bottom = Math.min(innerHeight, box.bottom);
  if (right <= left || bottom <= top) return null;
  const x = (left + right) / 2, y = (top + bottom) / 2;
  const found = element.getRootNode().elementFromPoint?.(x, y) ?? null;
  const isOpen = !element.disabled && !element.matches('select, input[type=color]');
  return { x, y, isReached: isOpen && found !== null && element.contains(found) };
}`;

/** Whether the frame is what lies at this point of its document. */
export const IS_AT = `function (x, y) {
  return this.getRootNode().elementFromPoint(x, y) === this;
}`;

/** Returns a function that says whether the mouse has pressed the element since. */
export const WATCH_PRESS = `function () {
  ${ELEMENT}
  let isPressed = false;
  const hear = (event) => void (isPressed = event.composedPath().includes(element));
  addEventListener('pointerdown', hear, { capture: true, once: true });
  return () => isPressed;
}`;

export const CLICK = `function () {
  ${ELEMENT}
  if (!element?.isConnected || !element.click || element.disabled || element.getClientRects().length === 0) {
    throw new Error('The element cannot be clicked.');
  }
  element.focus({ preventScroll: true });
  element.click();
}`;

/** Sets what cannot be typed as text, and returns true. Returns false for a field to type into. */
export const SET_VALUE = `function (text) {
  ${ELEMENT}
  if (!element || element.readOnly) throw new Error('This field is read-only.');
  const types = ['date', 'time', 'datetime-local', 'month', 'week', 'range', 'color'];
  if (!(element instanceof HTMLInputElement) || !types.includes(element.type)) return false;
  if (!element.isConnected || element.disabled || element.getClientRects().length === 0) {
    throw new Error('This field cannot be changed.');
  }
  element.focus({ preventScroll: true });
  // Past the setter that a page's own library may have put on the element: it would take the change for its own.
  const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value');
  const before = element.value;
  set.call(element, text);
  const isTaken = element.type === 'range'
    ? Number(element.value) === Number(text)
    : element.value.toLowerCase() === text.toLowerCase();
  if (!isTaken) {
    set.call(element, before);
    throw new Error('The field does not take this value.');
  }
  for (const type of ['input', 'change']) element.dispatchEvent(new Event(type, { bubbles: true }));
  return true;
}`;

/** Asked once the element has been focused, since some hand the focus on to a field of their own. */
export const REQUIRE_TEXT_FOCUS = `function () {
  let focused = this.ownerDocument.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  const others = ['button', 'submit', 'reset', 'image', 'checkbox', 'radio', 'file'];
  const isField = focused?.matches('input') ? !others.includes(focused.type) : focused?.matches('textarea, iframe');
  if (!isField && !focused?.isContentEditable) throw new Error('This element takes no text.');
}`;

/** A number field drops what is no number. */
export const REQUIRE_TYPED = `function (text) {
  if (this.type === 'number' && text !== '' && this.value === '') throw new Error('The field does not take this text.');
}`;

export const SELECT_OPTION = `function (value, label) {
  const isUsable = this instanceof HTMLSelectElement && this.isConnected && !this.disabled;
  if (!isUsable || this.getClientRects().length === 0) throw new Error('This is no usable select element.');
  const matches = [...this.options].filter((option) => value === null ? option.label === label : option.value === value);
  if (matches.length !== 1 || matches[0].disabled || matches[0].closest('optgroup')?.disabled) {
    throw new Error('There is no single such option.');
  }
  this.focus({ preventScroll: true });
  this.selectedIndex = matches[0].index;
  for (const type of ['input', 'change']) this.dispatchEvent(new Event(type, { bubbles: true }));
}`;

export const PREFERS_REDUCED_MOTION = "matchMedia('(prefers-reduced-motion: reduce)').matches";
