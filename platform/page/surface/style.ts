/** The colours are those of the window's page, where it has any. */
export const SURFACE_STYLE = `
:host { position: fixed; z-index: 30; overflow: hidden; background: #fff; contain: strict }
canvas { display: block; object-fit: cover; object-position: 0 0; user-select: none }
.keys, .picker { position: absolute; width: 1px; height: 1px; padding: 0; border: 0; opacity: 0;
  pointer-events: none; resize: none }
.ring, .frame, .glow, .scrim { position: absolute; inset: 0; border-radius: inherit }
.ring, .frame { pointer-events: none }
.keys:focus:not(.by-pointer) ~ .ring { outline: 2px solid var(--accent, Highlight); outline-offset: -2px }

.frame, .cursor { opacity: 0 }
.glow { box-shadow: inset 0 0 26px 7px color-mix(in srgb, var(--agent) 60%, transparent); opacity: 0.48 }
.active .glow { animation: breathe 3.2s ease-in-out infinite }
@keyframes breathe { 50% { opacity: 1 } }
@media (prefers-reduced-motion: reduce) { .active .glow { animation: none; opacity: 0.8 } }
.cursor { position: absolute; top: 0; left: 0; width: 32px; height: 32px }
.cursor svg { display: block; overflow: visible; fill: var(--agent); transform-origin: 5.33px 5.33px }
.cursor path { vector-effect: non-scaling-stroke; stroke-linejoin: round }
.cursor path:nth-child(1) { filter: drop-shadow(0 1.5px 2.25px #0000008c)
  drop-shadow(0 0 5.25px color-mix(in srgb, var(--agent) 80%, transparent)) }
.cursor path:nth-child(2) { stroke: #fff; stroke-width: 4px }
.cursor path:nth-child(3) { stroke: #000; stroke-width: 2px }

.scrim { display: grid; place-items: start center; padding: 24px; background: #0005 }
.dialog { box-sizing: border-box; display: grid; gap: 12px; width: min(400px, 100%); padding: 16px;
  border-radius: 12px; background: var(--raised, Canvas); color: var(--text, CanvasText);
  box-shadow: var(--shadow-2, 0 2px 6px #0003); font-size: 13px }
.dialog p { max-height: 200px; margin: 0; overflow: auto; white-space: pre-wrap; overflow-wrap: anywhere }
.dialog footer { display: flex; justify-content: end; gap: 8px }
.dialog :is(button, input) { height: 28px; padding: 0 12px; border: 1px solid var(--border, GrayText);
  border-radius: 7px; background: none; color: inherit; font: inherit }
`;

/**
 * Creates an element and sets its properties in one expression, with the tag deciding which
 * properties the compiler accepts and which element type comes back: "input" allows `value` and
 * returns an `HTMLInputElement`. The names are those of DOM properties, not of attributes, so it
 * is `className` and `ariaLabel`, and a handler such as `onclick` is given as a function.
 */
export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  properties: Partial<HTMLElementTagNameMap[Tag]> = {},
): HTMLElementTagNameMap[Tag] {
  // `Object.assign` runs the element's setters in the order of the given keys and returns the
  // element itself, not a copy. It does not merge nested objects: an object given as `style` would
  // not set the single declarations, so callers write to `style` after the element exists. Text
  // given as `textContent` is never parsed as markup.
  return Object.assign(document.createElement(tag), properties);
}
