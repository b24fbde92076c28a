import type { HostSystem } from '../../../platform/ports.ts';
import type { BrowserOperation } from '../../contracts/agents/browser.ts';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { fieldsOf } from '../../contracts/values/records.ts';
import { raceSignal } from '../../support/wait.ts';
import { tabUnavailable } from '../managed/failures.ts';
import { CLICK, INTERACTION_POINT, PREFERS_REDUCED_MOTION, SELECT_OPTION } from './page-scripts.ts';
import type { TabPresenter } from './presenter.ts';
import type { PageRun } from './tab.ts';

export type OperationOf<Kind extends BrowserOperation['kind']> = Extract<BrowserOperation, { kind: Kind }>;

const KEY_CODES = { Enter: 13, Tab: 9, Escape: 27, ArrowDown: 40, ArrowUp: 38, Backspace: 8 } as const;
const CONTROL = 2;
const META = 4;
const SCROLL_DISTANCE = 600;
const SCROLL_SPEED = 2400;
const MAX_SCROLL_POINT = 200;

export function nodeOf({ tab }: PageRun, ref: string): number {
  const backendNodeId = tab.refs.get(ref);
  if (backendNodeId === undefined) throw new CapabilityFailure('browser_reference_stale');
  return backendNodeId;
}

export async function describeNode(run: PageRun, backendNodeId: number) {
  const { node } = await run.send('DOM.describeNode', { backendNodeId, depth: 0 });
  // Names and values alternate.
  const attribute = (name: string) => {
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

  async click(ref: string): Promise<void> {
    using element = await this.#approach(ref);
    await this.#callAsUser(element.objectId, CLICK);
  }

  async fill({ ref, text }: OperationOf<'fill'>): Promise<void> {
    const { send } = this.#run;
    using element = await this.#approach(ref);
    await send('DOM.focus', { objectId: element.objectId }).catch(
      this.#failAs('browser_element_unavailable'),
    );
    const key = { key: 'a', code: 'KeyA' };
    const modifiers = this.#isMac ? META : CONTROL;
    await send('Input.dispatchKeyEvent', { type: 'keyDown', ...key, modifiers, commands: ['selectAll'] });
    await send('Input.dispatchKeyEvent', { type: 'keyUp', ...key });
    await send('Input.insertText', { text });
  }

  async select({ ref, value, label }: OperationOf<'select'>): Promise<void> {
    using element = await this.#approach(ref);
    await this.#callAsUser(element.objectId, SELECT_OPTION, [value ?? null, label ?? null]);
  }

  async press(name: OperationOf<'press'>['key']): Promise<void> {
    const { send } = this.#run;
    const expression = `(${INTERACTION_POINT}).call(window)`;
    await this.#point(send('Runtime.evaluate', { expression, returnByValue: true }));
    const key = { key: name, code: name, windowsVirtualKeyCode: KEY_CODES[name] };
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
    if (this.#presenter.tab !== tab || (await tab.view.evaluate(PREFERS_REDUCED_MOTION))) {
      await send('Input.dispatchMouseEvent', { type: 'mouseWheel', ...point, deltaX: 0, deltaY });
      return;
    }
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
    const run = this.#run;
    using element = await this.#approach(ref);
    const target = nodeOf(run, ref);
    const { tag, attribute } = await describeNode(run, target);
    const isFileInput = tag === 'input' && attribute('type')?.toLowerCase() === 'file';
    const backendNodeId = isFileInput ? target : await this.#openChooser(element.objectId);
    await run.send('DOM.setFileInputFiles', { backendNodeId, files: [file] });
  }

  async #openChooser(objectId: string): Promise<number> {
    const run = this.#run;
    const opened = Promise.withResolvers<number | undefined>();
    using cleanup = new DisposableStack();
    cleanup.defer(run.on('Page.fileChooserOpened', ({ backendNodeId }) => opened.resolve(backendNodeId)));
    cleanup.defer(run.tab.view.on('destroyed', () => opened.resolve(undefined)));
    cleanup.defer(() =>
      run.tidy((page) => page.send('Page.setInterceptFileChooserDialog', { enabled: false })),
    );
    await run.send('Page.setInterceptFileChooserDialog', { enabled: true });
    await this.#callAsUser(objectId, CLICK);
    const input = await raceSignal(opened.promise, run.signal);
    if (input) return input;
    throw run.tab.view.destroyed ? tabUnavailable() : new CapabilityFailure('browser_element_unavailable');
  }

  /** Scrolls the element into view and sends the cursor there. */
  async #approach(ref: string) {
    const run = this.#run;
    const { object } = await run
      .send('DOM.resolveNode', { backendNodeId: nodeOf(run, ref) })
      .catch(this.#failAs('browser_reference_stale'));
    const objectId = object.objectId!;
    const call = { objectId, functionDeclaration: INTERACTION_POINT, arguments: [{ value: true }] };
    await this.#point(run.send('Runtime.callFunctionOn', { ...call, returnByValue: true }));
    return {
      objectId,
      [Symbol.dispose]: () => run.tidy((page) => page.send('Runtime.releaseObject', { objectId })),
    };
  }

  async #point(measured: Promise<{ readonly result: { readonly value?: unknown } }>): Promise<void> {
    const { tab } = this.#run;
    const arrived = measured
      .then(({ result }) => {
        const { x, y } = fieldsOf(result.value);
        const point = typeof x === 'number' && typeof y === 'number' ? { x, y } : null;
        return this.#presenter.prepareInteraction(tab, point);
      })
      // The cursor is only for show, and the operation goes on without it.
      .catch(() => undefined);
    // The page runs commands in order, so only a watching member is a reason to wait.
    if (this.#presenter.tab === tab) await arrived;
  }

  async #callAsUser(objectId: string, functionDeclaration: string, values: readonly unknown[] = []) {
    const { exceptionDetails } = await this.#run.send('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration,
      arguments: values.map((value) => ({ value })),
      userGesture: true,
    });
    if (exceptionDetails) throw new CapabilityFailure('browser_element_unavailable');
  }

  #failAs(code: 'browser_reference_stale' | 'browser_element_unavailable') {
    return (): never => {
      this.#run.signal.throwIfAborted();
      throw new CapabilityFailure(code);
    };
  }
}
