// Functions that run in a web page, on the node that a reference names.

const ELEMENT = 'const element = this instanceof Element ? this : this.parentElement;';

/** The middle of the element's visible part, or null. On the window it takes the focused element. */
export const INTERACTION_POINT = `function (reveal) {
  const node = this === window ? document.activeElement : this;
  const element = node instanceof Element ? node : node?.parentElement;
  if (!element || element === document.body || element === document.documentElement) return null;
  if (reveal) element.scrollIntoView({ block: 'nearest', inline: 'nearest', behavior: 'instant' });
  const box = element.getBoundingClientRect();
  const left = Math.max(0, box.left), right = Math.min(innerWidth, box.right);
  const top = Math.max(0, box.top), bottom = Math.min(innerHeight, box.bottom);
  return right > left && bottom > top ? { x: (left + right) / 2, y: (top + bottom) / 2 } : null;
}`;

export const CLICK = `function () {
  ${ELEMENT}
  if (!element?.isConnected || !element.click || element.disabled || element.getClientRects().length === 0) {
    throw new Error('The element cannot be clicked.');
  }
  element.focus({ preventScroll: true });
  element.click();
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
