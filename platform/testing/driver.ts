// Drives a page the way a member does: by what it says and by keys. Everything goes through the browser's own protocol.
import { Buffer } from 'node:buffer';
import { writeFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import type { CommandName, Parameters, Result } from '../chromium/protocol.ts';
import { askInstance } from '../host/local-socket.ts';
import type { AppWindow } from '../ports.ts';
import type { ViewPage } from '../windows/page.ts';

type Transmit = (method: string, parameters: unknown) => Promise<unknown>;

interface Found {
  readonly role: string;
  readonly name: string;
  readonly backendNodeId: number;
}

interface Point {
  readonly x: number;
  readonly y: number;
}

const PATIENCE_MS = 80_000;
/** A page that goes while it is being read answers no more; the next one is asked anew. */
const LOOK_MS = 5_000;
const COMMAND_MS = 30_000;
const KEYS: Readonly<Record<string, readonly [code: number, text?: string]>> = {
  Backspace: [8],
  Tab: [9],
  Enter: [13, '\r'],
  Escape: [27],
  ' ': [32, ' '],
  PageUp: [33],
  PageDown: [34],
  End: [35],
  Home: [36],
  ArrowLeft: [37],
  ArrowUp: [38],
  ArrowRight: [39],
  ArrowDown: [40],
  Delete: [46],
};
const MODIFIERS: Readonly<Record<string, number>> = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };
const OBSTACLE_PATIENCE_MS = 10_000;
const FOCUS_PATIENCE_MS = 5_000;
const MAX_CLICK_ATTEMPTS = 8;
const TAKES_TEXT = `(() => {
  let focused = document.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  const isText = focused?.matches('textarea, iframe, input:not([type=button], [type=checkbox], [type=radio])');
  return Boolean(isText || focused?.isContentEditable);
})()`;
/** Swallows the next click if the node is no longer under it. Returns a function that ends the guard and says so. */
const GUARD_CLICK = `function () {
  const element = this.nodeType === Node.ELEMENT_NODE ? this : this.parentElement;
  const guard = new AbortController();
  let missed = false;
  const check = (event) => {
    if (!event.isTrusted) return;
    if (event.type === 'pointerdown' || (event.type === 'pointerup' && element?.checkVisibility())) {
      const box = element?.getBoundingClientRect();
      const { clientX: x, clientY: y } = event;
      missed ||= !box || x < box.left - 1 || x > box.right + 1 || y < box.top - 1 || y > box.bottom + 1;
      missed ||= event.target.closest?.('[role=region][aria-live]')?.contains(element) === false;
    }
    if (!missed) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click']) {
    addEventListener(type, check, { capture: true, signal: guard.signal });
  }
  return () => (guard.abort(), missed);
}`;

type AccessibleNode = Result<'Accessibility.getFullAXTree'>['nodes'][number];

function matches(
  nodes: readonly AccessibleNode[],
  role: string,
  name: string | RegExp | undefined,
): readonly Found[] {
  return nodes
    .filter((node) => !node.ignored && node.role?.value === role && node.backendDOMNodeId !== undefined)
    .map((node) => ({
      role,
      name: String(node.name?.value ?? ''),
      backendNodeId: node.backendDOMNodeId!,
    }))
    .filter(
      (found) => name === undefined || (name instanceof RegExp ? name.test(found.name) : name === found.name),
    );
}

export class PageDriver {
  readonly #transmit: Transmit;

  constructor(transmit: Transmit) {
    this.#transmit = transmit;
  }

  async send<Name extends CommandName>(method: Name, ...parameters: Parameters<Name>): Promise<Result<Name>> {
    const late = Promise.withResolvers<never>();
    const timer = setTimeout(
      () => late.reject(new Error(`${method} got no answer. A hidden window takes no clicks.`)),
      COMMAND_MS,
    );
    try {
      return (await Promise.race([this.#transmit(method, parameters[0]), late.promise])) as Result<Name>;
    } finally {
      clearTimeout(timer);
    }
  }

  /** Everything on the page with this role, as a screen reader finds it. */
  async findAll(role: string, name?: string | RegExp): Promise<readonly Found[]> {
    const page = await this.#document();
    if (page === undefined) return [];
    // Much cheaper than the whole tree, which is needed only for the order of several.
    const exactly = typeof name === 'string' ? { accessibleName: name } : {};
    const { nodes } = await this.send('Accessibility.queryAXTree', { objectId: page, role, ...exactly });
    const found = matches(nodes, role, name);
    return found.length > 1 ? matches(await this.#tree(), role, name) : found;
  }

  async #tree() {
    if ((await this.#document()) === undefined) return [];
    const { nodes } = await this.send('Accessibility.getFullAXTree');
    return nodes.filter((node) => !node.ignored);
  }

  /** Asking for the tree of a page that is not there yet makes the page's process crash. */
  async #document(): Promise<string | undefined> {
    const expression =
      "document.readyState === 'complete' && location.href !== 'about:blank' ? document : undefined";
    return (await this.send('Runtime.evaluate', { expression })).result.objectId;
  }

  /** Waits until the page shows it. */
  async find(role: string, name?: string | RegExp): Promise<Found> {
    const deadline = performance.now() + PATIENCE_MS;
    for (let lookMs = LOOK_MS; ;) {
      const look = this.findAll(role, name).catch(() => []);
      const found = await Promise.race([look, wait(lookMs, null)]);
      if (found?.[0]) return found[0];
      // It may also be a page that is slow to answer.
      if (found === null) lookMs *= 2;
      if (performance.now() > deadline) {
        const outline = await this.outline().catch(() => 'nothing that could be read');
        throw new Error(
          `The page shows no ${role} ${name === undefined ? '' : String(name)}. It shows:\n${outline}`,
        );
      }
      await wait(50);
    }
  }

  /** Its middle and its lower edge in the page, scrolled into view. */
  async locate(role: string, name?: string | RegExp): Promise<Point & { readonly bottom: number }> {
    return this.#place((await this.find(role, name)).backendNodeId);
  }

  /** Its middle on the screen, for the real mouse. */
  async locateOnScreen(role: string, name?: string | RegExp): Promise<readonly [number, number]> {
    const { x, y } = await this.locate(role, name);
    const origin = '[screenX + (outerWidth - innerWidth) / 2, screenY + outerHeight - innerHeight]';
    const [left, top] = (await this.evaluate(origin)) as [number, number];
    return [left + x, top + y];
  }

  /** `held` runs before the button is released. */
  async drag(from: Point, to: Point, held?: () => Promise<unknown>): Promise<void> {
    const mouse = (type: 'mouseMoved' | 'mousePressed' | 'mouseReleased', { x, y }: Point) =>
      this.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 });
    await this.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: from.x, y: from.y });
    await mouse('mousePressed', from);
    await mouse('mouseMoved', { x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 });
    await mouse('mouseMoved', to);
    await held?.();
    await mouse('mouseReleased', to);
  }

  /** Aims again when the page moves or replaces it under the pointer; such a click reaches nothing. */
  async click(role: string, name?: string | RegExp): Promise<void> {
    for (let attempt = 1; attempt <= MAX_CLICK_ATTEMPTS; attempt++) {
      const { backendNodeId } = await this.find(role, name);
      const aim = await this.#aimAt(backendNodeId).catch((error: unknown) => {
        if (attempt === MAX_CLICK_ATTEMPTS) throw error;
      });
      if (!aim) {
        await wait(100);
        continue;
      }
      const point = { x: aim.x, y: aim.y, button: 'left', clickCount: 1 } as const;
      await this.send('Input.dispatchMouseEvent', { ...point, type: 'mouseMoved', button: 'none' });
      await this.send('Input.dispatchMouseEvent', { ...point, type: 'mousePressed' });
      const released = this.send('Input.dispatchMouseEvent', { ...point, type: 'mouseReleased' });
      await released.catch((error: unknown) => {
        // The click has closed it.
        if (!String(error).endsWith('the page has gone')) throw error;
      });
      if (!(await this.#hasMissed(aim.guard))) return;
    }
    throw new Error(`The ${role} ${String(name ?? '')} keeps moving from under the pointer.`);
  }

  async #aimAt(backendNodeId: number): Promise<Point & { readonly guard: string }> {
    const { x, y } = await this.#place(backendNodeId);
    const { object } = await this.send('DOM.resolveNode', { backendNodeId });
    await this.#outwaitObstacle(object.objectId!, { x, y });
    const { result } = await this.send('Runtime.callFunctionOn', {
      objectId: object.objectId!,
      functionDeclaration: GUARD_CLICK,
    });
    await this.send('Runtime.releaseObject', { objectId: object.objectId! });
    return { x, y, guard: result.objectId! };
  }

  /**
   * A control is off while an earlier step is still under way. A notice that lies over it leaves by itself, unless the
   * pointer rests on it.
   */
  async #outwaitObstacle(objectId: string, { x, y }: Point): Promise<void> {
    const functionDeclaration = `function () {
      if (this.matches?.('[aria-disabled=true], :disabled')) return 'off';
      const notice = document.elementFromPoint(${x}, ${y})?.closest('[role=region][aria-live]');
      return notice?.contains(this) === false ? 'covered' : null;
    }`;
    for (
      const deadline = performance.now() + OBSTACLE_PATIENCE_MS;
      performance.now() < deadline;
      await wait(100)
    ) {
      const { result } = await this.send('Runtime.callFunctionOn', { objectId, functionDeclaration });
      if (result.value === null) return;
      if (result.value === 'covered') {
        await this.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: 0, y: 0 });
      }
    }
  }

  async #hasMissed(guard: string): Promise<boolean> {
    const asking = this.send('Runtime.callFunctionOn', {
      objectId: guard,
      functionDeclaration: 'function () { return this(); }',
    });
    // A click that closed or replaced the page has hit.
    const answer = await Promise.race([asking.catch(() => null), wait(LOOK_MS, null, { ref: false })]);
    return answer?.result.value === true;
  }

  async #place(backendNodeId: number): Promise<Point & { readonly bottom: number }> {
    await this.send('DOM.scrollIntoViewIfNeeded', { backendNodeId });
    const [left = 0, top = 0, , , right = 0, bottom = 0] = await this.#settledPlace(backendNodeId);
    return { x: (left + right) / 2, y: (top + bottom) / 2, bottom };
  }

  /** Where it lies once nothing scrolls or grows any more: a member does not click on what still moves. */
  async #settledPlace(backendNodeId: number): Promise<readonly number[]> {
    for (let last: readonly number[] = []; ;) {
      const { quads } = await this.send('DOM.getContentQuads', { backendNodeId });
      const place = quads[0] ?? [];
      if (place.length === last.length && place.every((value, index) => value === last[index])) return place;
      last = place;
      await wait(50);
    }
  }

  /**
   * Types into the field that has the focus, which a dialog gives to its first one a moment after it shows. While no
   * field has it, the browser puts the text where the caret was last.
   */
  async type(text: string): Promise<void> {
    const deadline = performance.now() + FOCUS_PATIENCE_MS;
    while (!(await this.evaluate(TAKES_TEXT)) && performance.now() < deadline) await wait(50);
    await this.send('Input.insertText', { text });
  }

  /** A key with its modifiers, such as "Enter" or "Control+Shift+n". */
  async press(keys: string): Promise<void> {
    const names = keys.split(/\+(?!$)/);
    const key = names.pop() ?? '';
    const modifiers = names.reduce((sum, name) => sum | (MODIFIERS[name] ?? 0), 0);
    const [code = key.toUpperCase().charCodeAt(0), text = key.length === 1 ? key : undefined] =
      KEYS[key] ?? [];
    const functionKey = /^F(\d+)$/.exec(key)?.[1];
    const event = {
      key,
      modifiers,
      windowsVirtualKeyCode: functionKey === undefined ? code : 111 + Number(functionKey),
    };
    const typed = text !== undefined && (modifiers & ~8) === 0 ? { text } : {};
    await this.send('Input.dispatchKeyEvent', { ...event, ...typed, type: 'keyDown' });
    await this.send('Input.dispatchKeyEvent', { ...event, type: 'keyUp' });
  }

  async evaluate(expression: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  /** The page as a screen reader tells it, one thing a line. */
  async outline(): Promise<string> {
    return (await this.#tree())
      .filter((node) => node.role?.value !== 'InlineTextBox' && node.name?.value)
      .map((node) => `${node.role?.value} "${node.name?.value}"`)
      .join('\n');
  }

  async picture(file?: string): Promise<Buffer> {
    const { data } = await this.send('Page.captureScreenshot', { format: 'png' });
    const picture = Buffer.from(data, 'base64');
    if (file !== undefined) writeFileSync(file, picture);
    return picture;
  }

  /** Shows the page at another size without touching its window. */
  async setSize(width: number, height: number): Promise<void> {
    await this.send('Emulation.setDeviceMetricsOverride', {
      width,
      height,
      deviceScaleFactor: 0,
      mobile: false,
    });
  }

  /** Like a click on the window's close button: the application decides what comes of it. */
  async askToClose(): Promise<void> {
    await this.send('Page.close');
  }
}

/** A window of this process. */
export function driveWindow(window: AppWindow): PageDriver {
  return new PageDriver((method, parameters) => {
    const target = (window.page as ViewPage).target;
    if (!target) return Promise.reject(new Error('The window is not open.'));
    return target.session.send(method as CommandName, parameters as never);
  });
}

/** A window of a runtime that runs on its own, found by its data folder; the first one when no page is named. */
export function driveInstance(dataFolder: string, page: number | null = null): PageDriver {
  return new PageDriver((method, parameters) =>
    askInstance(dataFolder, { command: 'page', page, method, parameters }, undefined, COMMAND_MS),
  );
}

/** The newest page of the browser in which that runtime opens sign-in pages. */
export function driveOutsidePage(dataFolder: string): PageDriver {
  return new PageDriver((method, parameters) =>
    askInstance(dataFolder, { command: 'outside-page', method, parameters }, undefined, COMMAND_MS),
  );
}
