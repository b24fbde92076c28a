/** What lies in such an element keeps its scrolling to itself, whether it can scroll at the moment or not. */
const KEEPS_SCROLLING = '[data-own-scrolling]';

/** Whether scrolling at a point moves the container itself, with nothing between them that scrolls first. */
export function isScrollOwnedByContainer(target: EventTarget | null, container: Element): boolean {
  if (!(target instanceof Element) || !container.contains(target)) return target === container;
  if (target.closest(KEEPS_SCROLLING)) return false;
  for (
    let element: Element | null = target;
    element && element !== container;
    element = element.parentElement
  ) {
    if (scrolls(element)) return false;
  }
  return true;
}

function scrolls(element: Element): boolean {
  const { overflowX, overflowY } = getComputedStyle(element);
  return (
    (/auto|scroll/.test(overflowY) && element.scrollHeight > element.clientHeight) ||
    (/auto|scroll/.test(overflowX) && element.scrollWidth > element.clientWidth)
  );
}
