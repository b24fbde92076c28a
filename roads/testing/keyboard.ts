import { vi } from 'vitest';
import type { PageDriver } from '../../platform/testing/driver.ts';

const PATIENCE = { timeout: 20_000, interval: 20 };
const MAX_TABS = 120;
/** A closing dialog or list returns the focus a frame or two later, which would undo a Tab. */
const FOCUS_SETTLED = 'new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))';
/** 0 once it has the focus, -1 while it lies before the focus. */
const DIRECTION = `function () {
  const focused = document.activeElement;
  return focused === this ? 0 : focused.compareDocumentPosition(this) & Node.DOCUMENT_POSITION_PRECEDING ? -1 : 1;
}`;

/** A member without a mouse. */
export class Keyboard {
  readonly #page: PageDriver;

  constructor(page: PageDriver) {
    this.#page = page;
  }

  async tabTo(role: string, name: string | RegExp): Promise<void> {
    const page = this.#page;
    const { backendNodeId } = await page.find(role, name);
    await page.evaluate(FOCUS_SETTLED);
    const { object } = await page.send('DOM.resolveNode', { backendNodeId });
    for (let tabs = 0; tabs < MAX_TABS; tabs += 1) {
      const call = { objectId: object.objectId!, functionDeclaration: DIRECTION };
      const { result } = await page.send('Runtime.callFunctionOn', call);
      if (result.value === 0) return;
      await page.press(result.value === 1 ? 'Tab' : 'Shift+Tab');
    }
    throw new Error(`Tab does not reach the ${role} ${String(name)}.`);
  }

  async use(name: string | RegExp, role = 'button'): Promise<void> {
    await this.tabTo(role, name);
    // A control is off while an earlier step is still under way.
    await vi.waitUntil(() => this.#page.evaluate("document.activeElement.ariaDisabled !== 'true'"), PATIENCE);
    await this.#page.press(role === 'checkbox' ? ' ' : 'Enter');
  }

  /** Moves a switcher from its chosen option to the one beside it. */
  async turn(chosen: string, arrow: 'ArrowLeft' | 'ArrowRight'): Promise<void> {
    await this.tabTo('radio', chosen);
    await this.#page.press(arrow);
    await vi.waitUntil(() => this.#page.evaluate("document.activeElement.ariaChecked === 'false'"), PATIENCE);
    await this.#page.press(' ');
  }

  /** Replaces what the field holds. */
  async fill(name: string | RegExp, text: string, role = 'textbox'): Promise<void> {
    await this.tabTo(role, name);
    await this.#page.press('Control+a');
    await (text ? this.#page.type(text) : this.#page.press('Backspace'));
  }

  /** Opens a menu or a list of options, and walks down to an entry. */
  async choose(opener: string | RegExp, entry: string, role = 'button'): Promise<void> {
    await this.use(opener, role);
    await this.#page.find(role === 'button' ? 'menu' : 'listbox', role === 'button' ? opener : undefined);
    const active =
      "document.querySelector('[role=menu] > [data-active-item], [role=listbox] > [data-active-item]')?.innerText";
    // It takes the focus a moment after it shows. Where nothing was chosen before, no entry is active yet.
    const hasFocus = "document.activeElement.closest('[role=menu], [role=listbox]') !== null";
    await vi.waitUntil(() => this.#page.evaluate(hasFocus), PATIENCE);
    for (let steps = 0; (await this.#page.evaluate(active)) !== entry; steps += 1) {
      if (steps === MAX_TABS) throw new Error(`The arrow keys do not reach ${entry}.`);
      await this.#page.press('ArrowDown');
    }
    await this.#page.press('Enter');
  }
}
