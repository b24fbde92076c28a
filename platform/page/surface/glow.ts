/*
 * Draws the frame and cursor for a `GlowState` and tells when the cursor has come to rest.
 * `update` compares the new state with the last one, starts the fades it needs and hands a changed
 * point to `#move`, which fades the cursor in or lets it travel. The final position and opacity
 * are written to the inline style, so they hold once an animation is over.
 */
import type { GlowState } from './messages.ts';
import { element } from './style.ts';

const SVG = 'http://www.w3.org/2000/svg';
const ARROW = 'M4 4l7 17 2.5-7.5L21 11z';
/** From the corner of the cursor's box to the arrow's tip. */
const TIP = 16 / 3;

const reducedMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches;
const ended = (animation: Animation) => animation.finished.catch(() => {});

function fade(target: HTMLElement, opacity: number): Promise<unknown> {
  // Read before the new value is set, so a fade that interrupts another starts from the opacity
  // now on screen.
  const from = getComputedStyle(target).opacity;
  target.style.opacity = String(opacity);
  const timing = { duration: reducedMotion() ? 80 : 220, easing: 'ease-out' };
  return ended(target.animate({ opacity: [from, opacity] }, timing));
}

/** The frame that shows an agent at work, and the cursor that goes ahead of its input. */
export class GlowLayer {
  readonly element = element('div', { className: 'frame', ariaHidden: 'true' });
  readonly #cursor = element('div', { className: 'cursor' });
  readonly #arrow = document.createElementNS(SVG, 'svg');
  #point: GlowState['point'] = null;
  #highestSequence = 0;
  #travel: Animation | undefined;
  #arrival: Promise<unknown> = Promise.resolve();

  constructor() {
    this.#arrow.setAttribute('viewBox', '0 0 24 24');
    for (let layer = 0; layer < 3; layer += 1) {
      this.#arrow.appendChild(document.createElementNS(SVG, 'path')).setAttribute('d', ARROW);
    }
    this.#cursor.append(this.#arrow);
    this.element.append(element('div', { className: 'glow' }), this.#cursor);
  }

  /** Resolves when the cursor has arrived. */
  update(glow: GlowState | null): Promise<unknown> {
    const { style, classList } = this.element;
    if (glow) style.setProperty('--agent', glow.color);
    if (classList.contains('active') !== (glow !== null)) {
      void fade(this.element, classList.toggle('active') ? 1 : 0);
    }
    const point = glow?.point ?? null;
    // The sequence, not the position, decides what is a new point. Without a point before and now,
    // both sides are undefined and the earlier arrival is returned.
    if (point?.sequence === this.#point?.sequence) return this.#arrival;
    const wasShown = this.#point !== null;
    this.#point = point;
    // Must be read before the cancel: during a journey it gives the place in between, while the
    // inline style already holds the goal.
    const from = new DOMMatrix(getComputedStyle(this.#cursor).transform);
    this.#travel?.cancel();
    if (point === null) {
      this.#cursor.style.transform = String(from);
      void fade(this.#cursor, 0);
      this.#arrival = Promise.resolve();
    } else this.#arrival = this.#move(from, point, wasShown);
    return this.#arrival;
  }

  async #move(from: DOMMatrix, point: NonNullable<GlowState['point']>, wasShown: boolean): Promise<void> {
    const isNew = point.sequence > this.#highestSequence;
    this.#highestSequence = Math.max(this.#highestSequence, point.sequence);
    const to = new DOMMatrix().translate(point.x - TIP, point.y - TIP);
    this.#cursor.style.transform = String(to);
    const distance = Math.hypot(to.e - from.e, to.f - from.f);
    if (!wasShown) await fade(this.#cursor, 1);
    else if (distance > 0.5 && !reducedMotion()) {
      // A way of 200 pixels takes 120 + 70 = 190 ms; from about 743 pixels on, the limit of 380
      // holds.
      this.#travel = this.#cursor.animate(
        { transform: [String(from), String(to)] },
        { duration: Math.min(380, 120 + 0.35 * distance), easing: 'cubic-bezier(.4, 0, .2, 1)' },
      );
      await ended(this.#travel);
    }
    // A cancelled journey gets here as well, since `ended` swallows the rejection; the check of
    // `#point` then keeps the arrow from shrinking for a point already replaced.
    if (!isNew || this.#point !== point || reducedMotion()) return;
    this.#arrow.animate([{ scale: 1 }, { scale: 27 / 32, offset: 0.4 }, { scale: 1 }], {
      duration: 300,
      easing: 'ease-out',
    });
  }
}
