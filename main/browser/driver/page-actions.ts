/*
 * Plays an agent's input into a page through DevTools commands. A reference is looked up and
 * resolved to a remote object, the element is scrolled into view and the cursor shown, and then
 * real input events or a script called on the element do the work. Mouse and key events go to the
 * page's own session, in page coordinates, while commands about an element go to the session of
 * its frame's process. Positions measured inside a frame must therefore be shifted before the
 * mouse can use them.
 */
import type { HostSystem } from '../../../platform/ports.ts';
import type { BrowserOperation } from '../../contracts/agents/browser.ts';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { raceSignal } from '../../support/wait.ts';
import { tabUnavailable } from '../managed/failures.ts';
import {
  CLICK,
  INTERACTION_POINT,
  IS_AT,
  PREFERS_REDUCED_MOTION,
  REQUIRE_TEXT_FOCUS,
  REQUIRE_TYPED,
  SELECT_OPTION,
  SET_VALUE,
  WATCH_PRESS,
} from './page-scripts.ts';
import type { PageNode } from './page-node.ts';
import { commandsFor, originOf } from './page-tree.ts';
import type { Point, TabPresenter } from './presenter.ts';
import type { PageCommands, PageRun } from './tab.ts';

export type OperationOf<Kind extends BrowserOperation['kind']> = Extract<BrowserOperation, { kind: Kind }>;

/**
 * The name is also sent as the event's key and code, so a key added here needs a name that is
 * valid for both.
 */
const KEY_CODES = { Enter: 13, Tab: 9, Escape: 27, ArrowDown: 40, ArrowUp: 38, Backspace: 8 } as const;
/**
 * Modifier bits as the DevTools input commands count them.
 */
const CONTROL = 2;
const META = 4;
const SCROLL_DISTANCE = 600;
/**
 * In pixels per second: a scroll of 600 takes a quarter of a second.
 */
const SCROLL_SPEED = 2400;
/**
 * Keeps the scroll point near the top left, yet inside a small view: a width of 300 gives x = 150,
 * a width of 1280 gives 200.
 */
const MAX_SCROLL_POINT = 200;

interface InteractionPoint extends Point {
  /** The mouse would press the element there. */
  readonly isReached: boolean;
}

/**
 * The remote object keeps its node alive in the page until it is released, so holders declare it
 * with "using".
 */
interface FoundElement extends Disposable {
  readonly place: PageNode;
  readonly objectId: string;
  /** Where commands about it go. */
  readonly page: PageCommands;
}

export function nodeOf({ tab }: PageRun, ref: string): PageNode {
  const place = tab.refs.get(ref);
  if (place === undefined) throw new CapabilityFailure('browser_reference_stale');
  return place;
}

export async function describeNode(run: PageRun, { frame, backendNodeId }: PageNode) {
  const { send } = await commandsFor(run, frame);
  const { node } = await send('DOM.describeNode', { backendNodeId, depth: 0 });
  // Names and values alternate.
  const attribute = (name: string) => {
    // With ['type', 'file', 'name', 'a'], asking for "name" finds index 2 and returns 'a'; asking
    // for "file" finds nothing, because index 1 is a value.
    const index = node.attributes?.findIndex((entry, at) => at % 2 === 0 && entry === name) ?? -1;
    return index === -1 ? undefined : node.attributes?.[index + 1];
  };
  return { tag: node.localName, attribute };
}

/** An agent's input to a page. The cursor goes to the element first. */
export class PageActions {
  readonly #run: PageRun;
  readonly #presenter: TabPresenter;
  readonly #isMac: boolean;

  constructor(run: PageRun, presenter: TabPresenter, system: HostSystem) {
    this.#run = run;
    this.#presenter = presenter;
    this.#isMac = system === 'darwin';
  }

  /** With the real mouse where it can reach the element: some menus open on press, and some on hover. */
  async click(ref: string): Promise<void> {
    const { send, signal } = this.#run;
    using element = await this.#resolve(nodeOf(this.#run, ref));
    const point = await this.#approach(element);
    // The script clicks instead when no part is visible, when the mouse would not press the
    // element, or when something covers a frame around it.
    if (!point?.isReached || !(await this.#showsFrame(element.place.frame.owner, point))) {
      await this.#callAsUser(element, CLICK);
      return;
    }
    // Must be in place before the mouse events, or the press would go unheard.
    const wasPressed = await this.#watchPress(element);
    const { x, y } = point;
    const press = { x, y, button: 'left', clickCount: 1 } as const;
    // Sent together: a movement alone waits for the next picture. The page may go with the click, and the answers with it.
    await Promise.allSettled([
      send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y }),
      send('Input.dispatchMouseEvent', { type: 'mousePressed', ...press }),
      send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...press }),
    ]);
    // allSettled swallows every failure, an abort included. Without this check an aborted run
    // could go on to the second click.
    signal.throwIfAborted();
    // Only when the press is known to have missed; otherwise the element would be clicked twice.
    if (!(await wasPressed())) await this.#callAsUser(element, CLICK);
  }

  async fill({ ref, text }: OperationOf<'fill'>): Promise<void> {
    const { send } = this.#run;
    using element = await this.#resolve(nodeOf(this.#run, ref));
    await this.#approach(element);
    // True means that the script has set the value and told the page, as for a date or a range.
    // Text fields return false and are typed into below.
    if ((await this.#callAsUser(element, SET_VALUE, [text])) === true) return;
    const { objectId, page } = element;
    await page.send('DOM.focus', { objectId }).catch(this.#failAs('browser_element_unavailable'));
    // Typed text goes to whatever has the focus, so that must be a field before anything is
    // selected or inserted.
    await this.#callAsUser(element, REQUIRE_TEXT_FOCUS);
    const key = { key: 'a', code: 'KeyA' };
    const modifiers = this.#isMac ? META : CONTROL;
    // Selects the old content, so that the inserted text replaces it instead of being added to it.
    await send('Input.dispatchKeyEvent', { type: 'keyDown', ...key, modifiers, commands: ['selectAll'] });
    await send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
    await send('Input.insertText', { text });
    // Typing reports no refusal. "abc" in a number field leaves it empty, and this turns that into
    // a failure.
    await this.#callAsUser(element, REQUIRE_TYPED, [text]);
  }

  async select({ ref, value, label }: OperationOf<'select'>): Promise<void> {
    using element = await this.#resolve(nodeOf(this.#run, ref));
    await this.#approach(element);
    // Null, not undefined, which would be lost in JSON: the script goes by label only when value
    // is exactly null. If both are given, value decides.
    await this.#callAsUser(element, SELECT_OPTION, [value ?? null, label ?? null]);
  }

  async press(name: OperationOf<'press'>['key']): Promise<void> {
    const { send } = this.#run;
    // Called on the window, the function measures the focused element. It gets no argument, so it
    // does not scroll the page.
    const expression = `(${INTERACTION_POINT}).call(window)`;
    const measured = await send('Runtime.evaluate', { expression, returnByValue: true });
    await this.#showCursor(pointIn(measured.result.value));
    const key = { key: name, code: name, windowsVirtualKeyCode: KEY_CODES[name] };
    // Enter needs a character with it to break a line or submit a form; the other keys are sent
    // without text.
    const newline = { text: '\r', unmodifiedText: '\r', ...(this.#isMac && { commands: ['insertNewline'] }) };
    await send('Input.dispatchKeyEvent', { type: 'keyDown', ...key, ...(name === 'Enter' && newline) });
    await send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
  }

  async scroll(direction: 'up' | 'down'): Promise<void> {
    const { send, tab } = this.#run;
    const { width, height } = tab.view.size;
    const point = { x: Math.min(MAX_SCROLL_POINT, width / 2), y: Math.min(MAX_SCROLL_POINT, height / 2) };
    await this.#presenter.prepareInteraction(tab, point);
    const deltaY = direction === 'down' ? SCROLL_DISTANCE : -SCROLL_DISTANCE;
    // The smooth gesture is only for a tab that is being shown, and only if the user has not asked
    // for less motion. Otherwise one wheel event does the same distance at once.
    if (this.#presenter.tab !== tab || (await tab.view.evaluate(PREFERS_REDUCED_MOTION))) {
      await send('Input.dispatchMouseEvent', { type: 'mouseWheel', ...point, deltaX: 0, deltaY });
      return;
    }
    // The gesture counts distance the other way round from the wheel: down is deltaY 600 but
    // yDistance -600. Without fling the page stops where the gesture ends.
    await send('Input.synthesizeScrollGesture', {
      ...point,
      yDistance: -deltaY,
      speed: SCROLL_SPEED,
      gestureSourceType: 'mouse',
      preventFling: true,
    });
  }

  /** Into a file input, or into the one whose chooser a button opens. */
  async upload(ref: string, file: string): Promise<void> {
    using element = await this.#resolve(nodeOf(this.#run, ref));
    await this.#approach(element);
    const { page, place } = element;
    const { tag, attribute } = await describeNode(this.#run, place);
    // An attribute keeps the case the page wrote, so "FILE" must count too.
    const isFileInput = tag === 'input' && attribute('type')?.toLowerCase() === 'file';
    const backendNodeId = isFileInput ? place.backendNodeId : await this.#openChooser(element);
    // Sent to the element's own session, since node numbers hold only within one process.
    await page.send('DOM.setFileInputFiles', { backendNodeId, files: [file] });
  }

  /**
   * Clicks the element with the browser's file dialog held back, and returns the file input for
   * which it would have opened. A click that opens none waits until the run is aborted or the tab
   * closes.
   */
  async #openChooser(element: FoundElement): Promise<number> {
    const { signal, tab } = this.#run;
    const { page } = element;
    const opened = Promise.withResolvers<number | undefined>();
    // Undone in reverse order, on failure as well: interception is switched off first, then the
    // listeners are removed.
    using cleanup = new DisposableStack();
    cleanup.defer(page.on('Page.fileChooserOpened', ({ backendNodeId }) => opened.resolve(backendNodeId)));
    cleanup.defer(tab.view.on('destroyed', () => opened.resolve(undefined)));
    // After an abort the session ends, and the interception with it.
    const intercept = (enabled: boolean) => page.send('Page.setInterceptFileChooserDialog', { enabled });
    cleanup.defer(() => void intercept(false).catch(() => undefined));
    // Awaited before the click, or a real file dialog could open on the user's screen.
    await intercept(true);
    await this.#callAsUser(element, CLICK);
    const input = await raceSignal(opened.promise, signal);
    // There is no number when the tab was destroyed, or when the chooser belongs to no input
    // element.
    if (input) return input;
    throw tab.view.destroyed ? tabUnavailable() : new CapabilityFailure('browser_element_unavailable');
  }

  /**
   * A missing frame session and a missing node both count as a stale reference, as the agent needs
   * a new snapshot for either.
   */
  async #resolve(place: PageNode): Promise<FoundElement> {
    const { backendNodeId, frame } = place;
    const page = await commandsFor(this.#run, frame).catch(this.#failAs('browser_reference_stale'));
    const { object } = await page
      .send('DOM.resolveNode', { backendNodeId })
      .catch(this.#failAs('browser_reference_stale'));
    const objectId = object.objectId!;
    return {
      place,
      objectId,
      page,
      // Not awaited, and failure is ignored: if the page has gone, the object went with it.
      [Symbol.dispose]: () => void page.send('Runtime.releaseObject', { objectId }).catch(() => undefined),
    };
  }

  /** Scrolls the element into view and sends the cursor there. Returns null where none of it can be seen. */
  async #approach(element: FoundElement): Promise<InteractionPoint | null> {
    // The cursor is only for show, and the operation goes on without it.
    const point = await this.#measure(element).catch(() => null);
    // Also called with null, so the presenter is told even when there is no place to point at.
    await this.#showCursor(point);
    return point;
  }

  async #measure({ objectId, page, place }: FoundElement): Promise<InteractionPoint | null> {
    const { backendNodeId, frame } = place;
    // A script scrolls its own document, but not the one around it when that is another site's.
    if (frame.owner) await page.send('DOM.scrollIntoViewIfNeeded', { backendNodeId });
    const { result } = await page.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: INTERACTION_POINT,
      arguments: [{ value: true }],
      returnByValue: true,
    });
    const point = pointIn(result.value);
    const origin = await originOf(this.#run, frame);
    // From the frame's coordinates to the page's: (40, 30) in a frame that begins at (200, 100)
    // becomes (240, 130).
    return point && { ...point, x: origin.x + point.x, y: origin.y + point.y };
  }

  async #showCursor(point: Point | null): Promise<void> {
    const { tab } = this.#run;
    // The failure is caught here and not at the await, because for a tab that is not shown nobody
    // awaits this promise.
    const arrived = this.#presenter.prepareInteraction(tab, point).catch(() => undefined);
    // The page runs commands in order, so only a watching member is a reason to wait.
    if (this.#presenter.tab === tab) await arrived;
  }

  /** Nothing lies over the frames that an element is in. */
  async #showsFrame(owner: PageNode | null, point: Point): Promise<boolean> {
    // The page itself has no owner, so the walk outwards ends here with nothing found in the way.
    if (owner === null) return true;
    using element = await this.#resolve(owner);
    const origin = await originOf(this.#run, owner.frame);
    // The point is in page coordinates and the script wants those of the owner's document: (240,
    // 130) with an origin of (200, 100) asks about (40, 30).
    const { result } = await element.page.send('Runtime.callFunctionOn', {
      objectId: element.objectId,
      functionDeclaration: IS_AT,
      arguments: [{ value: point.x - origin.x }, { value: point.y - origin.y }],
      returnByValue: true,
    });
    // Goes on to the next frame outwards, and stops at the first one that is covered.
    return result.value === true && this.#showsFrame(owner.frame.owner, point);
  }

  /** For a while after a frame of another process has moved, the browser sends the mouse to where the frame was. */
  async #watchPress({ objectId, page, place }: FoundElement): Promise<() => Promise<boolean>> {
    // In the page's own process the press is taken as having arrived, so no second click follows.
    if (place.frame.process === null) return async () => true;
    const { result: watch } = await page.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: WATCH_PRESS,
    });
    // The remote object is the watching function itself, so "this()" asks it for its answer.
    const ask = { objectId: watch.objectId!, functionDeclaration: 'function () { return this(); }' };
    // A document that has gone meanwhile went with the click.
    return () =>
      page.send('Runtime.callFunctionOn', ask).then(
        ({ result }) => result.value === true,
        () => true,
      );
  }

  async #callAsUser(
    { objectId, page }: FoundElement,
    functionDeclaration: string,
    values: readonly unknown[] = [],
  ): Promise<unknown> {
    // The user gesture lets the script do what browsers allow only after real input, such as
    // opening a file chooser. Results come back without returnByValue, so scripts called here
    // should return simple values.
    const { exceptionDetails, result } = await page.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration,
      arguments: values.map((value) => ({ value })),
      userGesture: true,
    });
    // The script's own message is dropped; the caller sees only the code.
    if (exceptionDetails) throw new CapabilityFailure('browser_element_unavailable');
    return result.value;
  }

  /**
   * Makes a handler for catch. An abort is thrown as itself first, so that a cancelled run is not
   * reported as a fault of the element.
   */
  #failAs(code: 'browser_reference_stale' | 'browser_element_unavailable') {
    return (): never => {
      this.#run.signal.throwIfAborted();
      throw new CapabilityFailure(code);
    };
  }
}

/**
 * The value comes from the page, so nothing about it is assumed: x and y must be numbers, and
 * isReached counts only when it is exactly true.
 */
function pointIn(value: unknown): InteractionPoint | null {
  const { x, y, isReached } = fieldsOf(value);
  return typeof x === 'number' && typeof y === 'number' ? { x, y, isReached: isReached === true } : null;
}
