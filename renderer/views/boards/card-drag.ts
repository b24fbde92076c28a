/*
 * Runs one drag of a card from press to drop. Window listeners record the pointer, and once it has
 * moved far enough a copy of the card is lifted and a loop per frame moves it, scrolls the board
 * and marks the stage below. Release, cancel and Escape all end in stop, which undoes every mark.
 */
import type { PointerEvent as ReactPointerEvent } from 'react';

/** Less than this is a click. */
const THRESHOLD = 5;
/**
 * Width in pixels of the strip at each side of the board where scrolling begins.
 */
const EDGE = 48;
const FASTEST = 14;

interface Drag {
  readonly event: ReactPointerEvent<HTMLElement>;
  /** Scrolls sideways while the card is held at its edge. */
  readonly board: HTMLElement;
  /**
   * Also called when the card is dropped on the stage it came from.
   */
  readonly onDrop: (stateId: string) => void;
}

/** Lets a card follow the pointer to another stage. Escape puts it back. */
export function dragCard({ event, board, onDrop }: Drag): void {
  const card = event.currentTarget;
  const from = event.target as Element;
  // What is pressed in the menu of the card reaches it too.
  const onMenu = !card.contains(from) || from.closest('[aria-haspopup]');
  if (event.button !== 0 || event.pointerType === 'touch' || onMenu) return;
  const start = { x: event.clientX, y: event.clientY };
  // Aborting removes all the window listeners at once.
  const end = new AbortController();
  const options = { signal: end.signal, capture: true };
  let pointer = start;
  let held: HTMLElement | null = null;
  let target: HTMLElement | null = null;

  const aim = (stage: HTMLElement | null) => {
    if (stage === target) return;
    if (target) delete target.dataset['over'];
    if (stage) stage.dataset['over'] = '';
    target = stage;
  };
  // Runs every frame, so the board scrolls on under a resting pointer; it ends once held is null.
  const follow = () => {
    if (!held) return;
    held.style.transform = `translate(${pointer.x - start.x}px, ${pointer.y - start.y}px) rotate(1.5deg)`;
    const { left, right } = board.getBoundingClientRect();
    const speed = Math.max(0, EDGE - (right - pointer.x)) - Math.max(0, EDGE - (pointer.x - left));
    // At 12 pixels from the right edge, speed is 36 and the step 36 / 48 * 14 = 10.5 pixels. The
    // clamp holds it at 14 beyond the edge.
    if (speed !== 0) board.scrollLeft += (Math.max(-EDGE, Math.min(EDGE, speed)) / EDGE) * FASTEST;
    const below = document.elementFromPoint(pointer.x, pointer.y);
    aim(below?.closest<HTMLElement>('[data-stage]') ?? null);
    requestAnimationFrame(follow);
  };
  const stop = () => {
    end.abort();
    aim(null);
    held?.remove();
    card.style.opacity = '';
    held = null;
  };

  window.addEventListener(
    'pointermove',
    ({ clientX, clientY }) => {
      pointer = { x: clientX, y: clientY };
      if (held || Math.hypot(clientX - start.x, clientY - start.y) < THRESHOLD) return;
      held = liftedCopy(card);
      board.append(held);
      card.style.opacity = '0.35';
      follow();
    },
    options,
  );
  window.addEventListener(
    'pointerup',
    () => {
      // Read before stop, which clears target.
      const stageId = target?.dataset['stage'];
      if (held) swallowClick();
      stop();
      if (stageId !== undefined) onDrop(stageId);
    },
    options,
  );
  window.addEventListener('pointercancel', stop, options);
  window.addEventListener(
    'keydown',
    (key) => {
      if (key.key !== 'Escape' || !held) return;
      key.stopPropagation();
      stop();
      // The button is still down, and its release could click.
      swallowClick();
    },
    options,
  );
}

function liftedCopy(card: HTMLElement): HTMLElement {
  const { left, top, width, height } = card.getBoundingClientRect();
  const copy = card.cloneNode(true) as HTMLElement;
  copy.inert = true;
  // Leaves the original as the only match for its data-card.
  copy.removeAttribute('data-card');
  Object.assign(copy.style, {
    position: 'fixed',
    zIndex: '30',
    left: `${left}px`,
    top: `${top}px`,
    width: `${width}px`,
    height: `${height}px`,
    boxShadow: 'var(--shadow-2)',
    pointerEvents: 'none',
  });
  return copy;
}

/** Letting go of a card is no click on what lies below it. */
function swallowClick(): void {
  const swallow = (event: Event) => {
    event.stopPropagation();
    event.preventDefault();
  };
  window.addEventListener('click', swallow, { capture: true, once: true });
  // If no click follows the drop, the next press lifts the block, so a real click is not lost.
  window.addEventListener(
    'pointerdown',
    () => window.removeEventListener('click', swallow, { capture: true }),
    { capture: true, once: true },
  );
}
