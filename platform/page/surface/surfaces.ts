import type { MainLink } from '../main-link.ts';
import { TYPING_EVENTS } from './input.ts';
import { SURFACE_CHANNEL, type ToSurface } from './messages.ts';
import { Surface } from './surface.ts';

/** Must run before any script of the page: only the first listener on the window can keep an event from all others. */
export function installSurfaces(link: MainLink): void {
  const surfaces = new Map<number, Surface>();

  link.hear(SURFACE_CHANNEL, (value) => {
    const [id, message] = value as [number, ToSurface];
    if (message.kind === 'place' && !surfaces.has(id)) {
      surfaces.set(id, new Surface((reply) => link.tell('report', SURFACE_CHANNEL, [id, reply])));
    }
    surfaces.get(id)?.receive(message);
    if (message.kind === 'remove') surfaces.delete(id);
  });

  const takeTyping = (event: Event) => {
    // F6 moves between the regions of the window, and so is the keyboard's way out of a view.
    if (surfaces.size === 0 || (event instanceof KeyboardEvent && event.key === 'F6')) return;
    for (const surface of surfaces.values()) {
      if (event.target !== surface.host) continue;
      event.stopImmediatePropagation();
      // The browser does not mark its own "compositionend" as trusted.
      if (event.isTrusted || event.type === 'compositionend') surface.typed(event);
    }
  };
  for (const type of TYPING_EVENTS) addEventListener(type, takeTyping, true);
  addEventListener('resize', () => {
    for (const surface of surfaces.values()) surface.reportScale();
  });
}
