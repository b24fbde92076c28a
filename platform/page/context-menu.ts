// The browser's own menu offers its search and its tools, so the layer draws one. It never takes the focus: the field
// keeps its selection, and an editor that saves on blur stays open.
import type { PageCommand } from './messages.ts';

type Labels = Readonly<Record<'cut' | 'copy' | 'paste' | 'quit' | 'control', string>>;

const ENGLISH: Labels = { cut: 'Cut', copy: 'Copy', paste: 'Paste', quit: 'Quit', control: 'Ctrl' };
const LABELS: Readonly<Record<string, Labels>> = {
  de: { cut: 'Ausschneiden', copy: 'Kopieren', paste: 'Einfügen', quit: 'Beenden', control: 'Strg' },
  es: { cut: 'Cortar', copy: 'Copiar', paste: 'Pegar', quit: 'Salir', control: 'Ctrl' },
  fr: { cut: 'Couper', copy: 'Copier', paste: 'Coller', quit: 'Quitter', control: 'Ctrl' },
  nl: { cut: 'Knippen', copy: 'Kopiëren', paste: 'Plakken', quit: 'Afsluiten', control: 'Ctrl' },
  pt: { cut: 'Cortar', copy: 'Copiar', paste: 'Colar', quit: 'Sair', control: 'Ctrl' },
};

const TEXT_INPUTS = new Set(['text', 'search', 'email', 'url', 'tel', 'number', 'password']);
/**
 * Inside the menu all of these are swallowed, so the page does not react to a press meant for an
 * entry.
 */
const POINTER_EVENTS = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'pointermove'] as const;

// The page's own colours, where it has any.
const MENU_STYLE = `position: fixed; inset: auto; margin: 0; min-width: 200px; padding: 4px;
  border: 1px solid var(--border, GrayText); border-radius: 11px; background: var(--raised, Canvas);
  color: var(--text, CanvasText); box-shadow: var(--shadow-2, 0 2px 6px #0003);
  font-size: 13px; line-height: 28px; user-select: none; cursor: default`;
const ITEM_STYLE =
  'display: flex; justify-content: space-between; gap: 24px; padding: 0 10px; border-radius: 7px';

interface Entry {
  readonly command: PageCommand;
  readonly label: string;
  readonly keys: string;
  readonly enabled: boolean;
}

function entriesFor(target: EventTarget | null): readonly Entry[] {
  // `de-AT` is cut to `de`. A missing or unlisted language gets the English labels.
  const labels = LABELS[document.documentElement.lang.slice(0, 2)] ?? ENGLISH;
  const entry = (command: keyof Labels & PageCommand, key: string, enabled: boolean): Entry => {
    return { command, label: labels[command], keys: `${labels.control}+${key}`, enabled };
  };
  const isField =
    target instanceof HTMLTextAreaElement ||
    (target instanceof HTMLInputElement && TEXT_INPUTS.has(target.type));
  // The text of a password field can be neither cut nor copied, though pasting into it stays
  // possible.
  const canCopy = String(getSelection()) !== '' && !(isField && target.type === 'password');
  if (isField || (target instanceof HTMLElement && target.isContentEditable)) {
    const canWrite = target.matches(':read-write');
    return [
      entry('cut', 'X', canCopy && canWrite),
      entry('copy', 'C', canCopy),
      entry('paste', 'V', canWrite),
    ];
  }
  if (canCopy) return [entry('copy', 'C', true)];
  return [{ command: 'panel', label: 'Ostrel Runtime…', keys: '', enabled: true }, entry('quit', 'Q', true)];
}

class ContextMenu {
  readonly element = document.createElement('div');
  /**
   * Holds the enabled entries only, in the order shown. Arrow keys, pointer and `command` all go
   * through this map, so a disabled entry can never become active.
   */
  readonly #items = new Map<HTMLElement, PageCommand>();
  readonly #focused = document.activeElement;
  #active: HTMLElement | null = null;

  constructor({ target, clientX, clientY }: MouseEvent) {
    const { element } = this;
    element.role = 'menu';
    // The browser does not close a manual popover by itself; the listeners in `installContextMenu`
    // do.
    element.popover = 'manual';
    element.style.cssText = MENU_STYLE;
    for (const entry of entriesFor(target)) this.#add(entry);
    // Everything outside a modal dialog is inert.
    (document.querySelector(':modal') ?? document.body).append(element);
    // Must come before the measuring, because a popover that is not shown has no size.
    element.showPopover();
    const { width, height } = element.getBoundingClientRect();
    // In a window 1000 wide, a menu of 200 opened at 900 moves left to 800. In a window narrower
    // than the menu it starts at 0.
    element.style.left = `${Math.max(0, Math.min(clientX + 1, innerWidth - width))}px`;
    // Below the pointer if it fits, otherwise above. With a height of 100 in a window of 600, a
    // click at 300 puts the top at 301, and one at 550 puts it at 449.
    element.style.top = `${Math.max(0, clientY + height < innerHeight ? clientY + 1 : clientY - height - 1)}px`;
  }

  get command(): PageCommand | undefined {
    return this.#active ? this.#items.get(this.#active) : undefined;
  }

  point(target: Node): void {
    // Over a disabled entry or the padding nothing is found, which clears the highlight.
    this.#activate([...this.#items.keys()].find((item) => item.contains(target)) ?? null);
  }

  step(by: 1 | -1): void {
    const items = [...this.#items.keys()];
    // With nothing active, down starts from -1 and lands on 0, the first entry; up starts from 0
    // and lands on -1, which `at` reads as the last. The remainder wraps the lower end: with three
    // entries, 2 + 1 becomes 0.
    const from = this.#active ? items.indexOf(this.#active) : Math.min(0, -by);
    this.#activate(items.at((from + by) % items.length) ?? null);
  }

  close(): void {
    // Also takes the reference to the entry off the focused element before the menu leaves the
    // document.
    this.#activate(null);
    this.element.remove();
  }

  #add({ command, label, keys, enabled }: Entry): void {
    const item = document.createElement('div');
    const hint = document.createElement('span');
    item.role = 'menuitem';
    item.ariaDisabled = String(!enabled);
    item.style.cssText = `${ITEM_STYLE}; opacity: ${enabled ? 1 : 0.45}`;
    hint.ariaHidden = 'true';
    hint.style.color = 'var(--quiet, GrayText)';
    hint.textContent = keys;
    item.append(label, hint);
    this.element.append(item);
    if (enabled) this.#items.set(item, command);
  }

  #activate(item: HTMLElement | null): void {
    if (this.#active) this.#active.style.background = '';
    if (item) item.style.background = 'var(--selection, #8884)';
    this.#active = item;
    // The focus stays where it was, so this is how assistive technology learns which entry is
    // active.
    if (this.#focused) this.#focused.ariaActiveDescendantElement = item;
  }
}

/** Only the member's own input counts: a page must not paste, and so read the clipboard, by itself. */
export function installContextMenu(run: (command: PageCommand) => void): void {
  let menu: ContextMenu | null = null;
  const close = () => {
    menu?.close();
    menu = null;
  };
  const choose = () => {
    // Read before closing, which clears it. With no active entry the menu stays open.
    const command = menu?.command;
    if (command === undefined) return;
    close();
    run(command);
  };
  const swallow = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };

  // A page that has a menu of its own stops the event before it gets here.
  addEventListener('contextmenu', (event) => {
    // A right click on the menu itself neither moves nor reopens it.
    if (!event.isTrusted || menu?.element.contains(event.target as Node)) return;
    close();
    menu = new ContextMenu(event);
  });
  for (const type of POINTER_EVENTS) {
    const onPointer = (event: Event) => {
      if (!menu || !event.isTrusted) return;
      if (!menu.element.contains(event.target as Node)) {
        // A press outside closes the menu but is not swallowed, so it still reaches the page.
        if (type === 'pointerdown') close();
        return;
      }
      // Preventing the default of `mousedown` is what keeps the focus and the selection in the
      // field.
      swallow(event);
      // Comes before `choose`, so a click takes the entry under the pointer even if the arrow keys
      // had marked another.
      menu.point(event.target as Node);
      if (type === 'click') choose();
    };
    // Capturing on the window comes before the handlers on the page's elements.
    addEventListener(type, onPointer, true);
  }
  const onKey = (event: KeyboardEvent) => {
    if (!menu || !event.isTrusted) return;
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') menu.step(event.key === 'ArrowDown' ? 1 : -1);
    else if (event.key === 'Enter') choose();
    else {
      // Every other key closes the menu. Escape ends there, while a typed letter goes on to the
      // field.
      close();
      if (event.key !== 'Escape') return;
    }
    swallow(event);
  };
  addEventListener('keydown', onKey, true);
  // Without capture, `blur` arrives here only when the window itself loses the focus, since that
  // event does not bubble from elements.
  for (const type of ['blur', 'resize', 'wheel']) addEventListener(type, close, { passive: true });
}
