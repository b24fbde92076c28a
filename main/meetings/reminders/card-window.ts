/*
 * Opens, fills and closes the floating window of the reminder card, and lets only that window's
 * page talk to the main process. The first show creates the window and loads the page; later calls
 * replace the view and push it if it differs. The current card object is the shared state:
 * handlers of a window compare themselves with it, so a late event from a replaced window is
 * ignored. Answers to the page are registered once for the object's lifetime and check the sender
 * on each request. Dispose takes them back and closes the window.
 */
import { readFileSync } from 'node:fs';
import { isDeepStrictEqual } from 'node:util';
import {
  MEETING_REMINDER_CHANNELS,
  parseMeetingReminderAction,
  type MeetingReminderAction,
  type MeetingReminderView,
} from '../../contracts/meetings/reminder.ts';
import type { AppWindow, Bounds, Page, Platform, Sender, WebSession } from '../../../platform/ports.ts';
import type { MeetingDiagnostics } from '../diagnostics.ts';
import { MEETING_REMINDER_DOCUMENT } from './card-page.ts';

/**
 * Used both as the content size of the window and to work out its corner position.
 */
const MEETING_REMINDER_WINDOW_SIZE = { width: 360, height: 210 };
const EDGE_MARGIN = 16;
const MEETING_REMINDER_BRIDGE_ARGUMENT = '--ostrel-meeting-reminder';
const SESSION = 'ostrel-meeting-reminder';
/**
 * The navigation guards compare against this same string, so the page must be loaded from exactly
 * this address.
 */
const ADDRESS = `data:text/html;charset=utf-8,${encodeURIComponent(MEETING_REMINDER_DOCUMENT)}`;

export interface CardWindowOptions {
  readonly desktop: Pick<Platform, 'host' | 'channels' | 'sessions' | 'windows' | 'screens'>;
  readonly bridgeScriptPath: string;
  readonly diagnostics: MeetingDiagnostics;
}

interface CardWindowListener {
  /**
   * The reminderId comes from the page unchecked, so the listener has to compare it with what it
   * is showing. The action has already been parsed.
   */
  action(reminderId: unknown, action: MeetingReminderAction): Promise<void>;
  /** The member or the system closed the window while it showed this. */
  closed(view: MeetingReminderView): void;
}

interface OpenCard {
  readonly window: AppWindow;
  readonly removeGuards: () => void;
  /**
   * The latest view asked for. Until the page has loaded it may be newer than what the page has
   * fetched.
   */
  view: MeetingReminderView;
  isLoaded: boolean;
}

/** The card's floating window. It exists only while it has a view, and shares nothing with the product window. */
export class MeetingReminderWindow {
  readonly #options: CardWindowOptions;
  readonly #listener: CardWindowListener;
  readonly #removals: readonly (() => void)[];
  #card: OpenCard | null = null;

  constructor(options: CardWindowOptions, listener: CardWindowListener) {
    this.#options = options;
    this.#listener = listener;
    const { channels } = options.desktop;
    this.#removals = [
      channels.answer(MEETING_REMINDER_CHANNELS.load, (sender) => this.#cardOf(sender).view),
      channels.answer(MEETING_REMINDER_CHANNELS.action, (sender, reminderId, action) => {
        // Called only for its check: it throws before the action is parsed or reaches the
        // listener.
        this.#cardOf(sender);
        return listener.action(reminderId, parseMeetingReminderAction(action));
      }),
    ];
  }

  get view(): MeetingReminderView | null {
    return this.#card?.view ?? null;
  }

  /** Rejects when the window could not be opened; the next call tries again. */
  async show(view: MeetingReminderView): Promise<void> {
    const card = this.#card;
    if (!card) return this.#open(view);
    // Has to be compared before the assignment below. An equal view is not pushed again, but the
    // window is still restored and brought up.
    const isNew = !isDeepStrictEqual(view, card.view);
    card.view = view;
    // While the page loads, storing the view is enough; #open pushes it afterwards if it is no
    // longer the one the window was opened with.
    if (!card.isLoaded) return;
    if (isNew) card.window.page.push(MEETING_REMINDER_CHANNELS.changed, view);
    card.window.restore();
    card.window.show();
  }

  close(): void {
    const card = this.#card;
    // Cleared before the window is destroyed, so a close event that follows finds another card or
    // none and is not reported to the listener as a close by the member.
    this.#card = null;
    // At once: the next card has the same session, and a late removal would take its guards.
    card?.removeGuards();
    card?.window.destroy();
  }

  dispose(): void {
    for (const remove of this.#removals) remove();
    this.close();
  }

  /**
   * Nothing is awaited before #card is set, so a second show during loading finds the card and
   * cannot open another window.
   */
  async #open(view: MeetingReminderView): Promise<void> {
    const { desktop, bridgeScriptPath, diagnostics } = this.#options;
    // Without a work area the window is created with no position of its own.
    const [workArea] = desktop.screens.workAreas();
    const session = desktop.sessions.named(SESSION, { kept: false });
    const window = desktop.windows.create({
      title: 'Ostrel',
      ...MEETING_REMINDER_WINDOW_SIZE,
      ...(workArea && cornerOf(workArea, desktop.host.system === 'darwin')),
      contentSize: true,
      floating: true,
      backgroundColour: '#ffffff',
      page: {
        session,
        bridgeScript: readFileSync(bridgeScriptPath, 'utf8'),
        bridgeArguments: [MEETING_REMINDER_BRIDGE_ARGUMENT],
        developerTools: !desktop.host.packaged,
      },
    });
    const removeGuards = installMeetingReminderGuards(session, window.page, diagnostics);
    const card: OpenCard = { window, removeGuards, view, isLoaded: false };
    this.#card = card;
    // Closing and a lost renderer may both arrive for one window; the first clears #card and the
    // second returns at the check. The card is closed before the listener hears of it, so the
    // listener can show the next view from its handler.
    const lost = () => {
      if (this.#card !== card) return;
      this.close();
      this.#listener.closed(card.view);
    };
    window.onFirstPicture(() => window.show());
    window.onClosed(lost);
    window.page.on('renderer-gone', lost);
    try {
      await window.page.load(ADDRESS);
    } catch (error) {
      // If the card was closed or replaced while loading, the failure no longer concerns anybody
      // and show resolves. Otherwise the card is cleared before the error goes on, so that the
      // next show opens a new window.
      if (this.#card !== card) return;
      this.close();
      throw error;
    }
    card.isLoaded = true;
    // The page may have asked for its view before the latest one came.
    if (card.view !== view) window.page.push(MEETING_REMINDER_CHANNELS.changed, card.view);
  }

  /**
   * Throws when no card is open, when the request comes from another page, and when it comes from
   * a frame inside the card's page.
   */
  #cardOf({ page, frame }: Sender): OpenCard {
    const card = this.#card;
    if (card?.window.page !== page || frame !== page.mainFrame) {
      throw new Error('Untrusted meeting reminder sender.');
    }
    return card;
  }
}

/** Where the system's own notifications appear. */
function cornerOf(area: Bounds, atTop: boolean): { x: number; y: number } {
  const { width, height } = MEETING_REMINDER_WINDOW_SIZE;
  // In a work area of 1920 by 1040 at 0,0 x is 1920 - 360 - 16 = 1544, and y is 16 at the top or
  // 1040 - 210 - 16 = 814 at the bottom. The area's own origin is added for screens that do not
  // start at zero.
  return {
    x: Math.round(area.x + area.width - width - EDGE_MARGIN),
    y: Math.round(atTop ? area.y + EDGE_MARGIN : area.y + area.height - height - EDGE_MARGIN),
  };
}

/** The window shows its one page and may do nothing else. */
function installMeetingReminderGuards(session: WebSession, page: Page, diagnostics: MeetingDiagnostics) {
  // Returns false so that it can serve directly as the refusing answer of a handler. Only
  // permission requests and navigation of the page go through it; the other refusals leave no
  // diagnostics.
  const refuse = (what: string) => {
    diagnostics.record(`meeting-reminder-${what}-denied`);
    return false;
  };
  session.decide({
    check: () => false,
    request: () => refuse('permission'),
    device: () => false,
    displayMedia: () => null,
  });
  const endDownloads = session.onDownload((download) => download.refuse());
  const endGuards = page.guard({
    openWindow: () => false,
    navigate: (address) => address === ADDRESS || refuse('navigation'),
    navigateFrame: (address) => address === ADDRESS,
    embed: () => false,
  });
  return () => {
    session.decide(null);
    endDownloads();
    endGuards();
  };
}
