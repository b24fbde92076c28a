import { setTimeout as wait } from 'node:timers/promises';
import type { PageDriver } from '../../platform/testing/driver.ts';

const PATIENCE_MS = 60_000;
/** Enter sends nothing while the models are not known yet, or while a file is being added. */
const CAN_SEND = `document.activeElement.closest('[aria-label="Message box"]')
  ?.querySelector('[aria-label="Send"], [aria-label="Add to the queue"]')?.matches(':not([aria-disabled])')`;
const ANSWERS = `[...document.querySelectorAll('article[aria-label="Ostrel"]')]`;

/** The chat screens, as a member uses them. */
export class ChatScreen {
  readonly #page: PageDriver;

  constructor(page: PageDriver) {
    this.#page = page;
  }

  /** Shows an empty message box for a new chat, once a model can answer. */
  async openNew(): Promise<void> {
    await this.#page.click('button', /^Chats/);
    await this.#page.click('button', 'New chat');
    await this.#page.find('combobox', 'Model');
  }

  /** Types a message and presses Enter, without waiting for what comes of it. */
  async say(text: string): Promise<void> {
    await this.#page.click('textbox', 'Message');
    await this.#page.type(text);
    await this.#until(CAN_SEND);
    await this.#page.press('Enter');
  }

  /** Sends a message and returns the agent's finished answer to it. */
  async ask(text: string): Promise<string> {
    await this.#page.evaluate(`globalThis.earlierAnswers = new Set(${ANSWERS})`);
    await this.say(text);
    // An earlier answer that scrolls back into sight is a new element too, but the message stands below it.
    const isLast = `answer === [...document.querySelectorAll('article')].at(-1)`;
    return this.#finishedAnswer(`!earlierAnswers.has(answer) && ${isLast}`);
  }

  /** The text of the last answer, steps included, once the agent is done. */
  answer(): Promise<string> {
    return this.#finishedAnswer('true');
  }

  /** The text of the card that waits for the member. */
  async card(): Promise<string> {
    await this.#page.find('region', 'Waiting for you');
    return String(
      await this.#page.evaluate(`document.querySelector('[aria-label="Waiting for you"]').innerText`),
    );
  }

  /** The messages that the member sent, as far as they are on the screen. */
  async prompts(): Promise<readonly string[]> {
    const texts = `[...document.querySelectorAll('article[aria-label="You"] > p:first-of-type')].map((text) => text.textContent)`;
    return (await this.#page.evaluate(texts)) as string[];
  }

  async draft(): Promise<string> {
    await this.#page.find('textbox', 'Message');
    return String(
      await this.#page.evaluate(`document.querySelector('textarea[aria-label="Message"]').value`),
    );
  }

  /** Loads the page anew, which leaves it on Home. */
  async reload(): Promise<void> {
    await this.#page.evaluate('globalThis.beforeReload = true; setTimeout(() => location.reload())');
    await this.#until(`!globalThis.beforeReload && document.querySelector('nav') !== null`);
  }

  /** Chooses from the open chat's menu. */
  async choose(item: string): Promise<void> {
    await this.#page.click('button', 'More actions');
    await this.#page.click('menuitem', item);
  }

  /** State and text are read in one go: the page may change between two reads. */
  async #finishedAnswer(condition: string): Promise<string> {
    const atWork = `document.querySelector('article[aria-busy="true"], [aria-label="Message box"] [aria-label="Stop"]')`;
    const read = `(answer) => answer && ${condition} && !${atWork} && answer.innerText`;
    // A chat turns idle a moment before the page is told how the answer ended.
    for (let before = ''; ; await wait(50)) {
      const text = String(await this.#until(`(${read})(${ANSWERS}.at(-1))`));
      if (text === before) return text;
      before = text;
    }
  }

  /** Returns the condition's first truthy value. */
  async #until(condition: string): Promise<unknown> {
    const deadline = performance.now() + PATIENCE_MS;
    for (;;) {
      const value = await this.#page.evaluate(condition).catch(() => false);
      if (value) return value;
      if (performance.now() > deadline) {
        throw new Error(
          `The page never came to this: ${condition}. It shows:\n${await this.#page.outline()}`,
        );
      }
      await wait(25);
    }
  }
}
