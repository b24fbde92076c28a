import { ArrowLeft, Maximize2, Minimize2, X } from 'lucide-react';
import {
  createContext,
  Suspense,
  use,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type KeyboardEvent,
  type ReactNode,
} from 'react';
import { useTexts } from '../i18n/context.tsx';
import { IconButton } from './button.tsx';
import { classes } from './classes.ts';
import { focusSoon } from './focus.ts';
import { useNarrow } from './narrow.ts';
import css from './side-panel.module.css';
import { SkeletonRows } from './states.tsx';

export interface SidePanelEntry {
  /** Tells one content from another. */
  readonly key: string;
  /** Names the panel for assistive technology. */
  readonly label: string;
  /** Takes all the room but a chat's column. */
  readonly wide?: boolean;
  /** May be lazy. Its toolbar ends with `SidePanelControls`. */
  readonly content: ReactNode;
}

interface SidePanelActions {
  /** Replaces whatever the panel shows. */
  readonly open: (entry: SidePanelEntry) => void;
  /** Lays an entry on top, with a way back. */
  readonly push: (entry: SidePanelEntry) => void;
  readonly back: () => void;
  readonly close: () => void;
  readonly setEnlarged: (enlarged: boolean) => void;
}

interface SidePanelState {
  readonly stack: readonly SidePanelEntry[];
  readonly enlarged: boolean;
}

const CLOSED: SidePanelState = { stack: [], enlarged: false };
const ActionsContext = createContext<SidePanelActions | null>(null);
const StateContext = createContext(CLOSED);

/** One for each view, so that leaving the view closes its panel. */
export function SidePanelProvider({ children }: { readonly children: ReactNode }) {
  const [state, setState] = useState(CLOSED);
  const actions = useMemo((): SidePanelActions => {
    const change = (next: (stack: SidePanelState['stack']) => SidePanelState['stack']) =>
      setState((current) => {
        const stack = next(current.stack);
        return stack.length === 0 ? CLOSED : { ...current, stack };
      });
    return {
      open: (entry) => change(() => [entry]),
      push: (entry) => change((stack) => [...stack.filter(({ key }) => key !== entry.key), entry]),
      back: () => change((stack) => stack.slice(0, -1)),
      close: () => setState(CLOSED),
      setEnlarged: (enlarged) => setState((current) => ({ ...current, enlarged })),
    };
  }, []);
  return (
    <ActionsContext value={actions}>
      <StateContext value={state}>{children}</StateContext>
    </ActionsContext>
  );
}

/** The same functions for the life of the view. */
export function useSidePanel(): SidePanelActions {
  const actions = use(ActionsContext);
  if (!actions) throw new Error('There is no side panel here.');
  return actions;
}

/** What the panel shows, and whether it hides the view behind it. */
export function useShownPanel(): { readonly entry: SidePanelEntry | undefined; readonly covers: boolean } {
  const { stack, enlarged } = use(StateContext);
  const narrow = useNarrow();
  return { entry: stack.at(-1), covers: stack.length > 0 && (enlarged || narrow) };
}

interface SidePanelProps {
  readonly entry: SidePanelEntry;
  /** "over" lies on a view that has no room beside it. */
  readonly place: 'beside' | 'over' | 'covering';
}

export function SidePanel({ entry, place }: SidePanelProps) {
  const { back } = useSidePanel();
  const element = useRef<HTMLElement>(null);
  const [firstOpener] = useState(() => document.activeElement as HTMLElement | null);
  const opener = useRef(firstOpener);
  useLayoutEffect(() => {
    // An open panel can be given other content from outside; the focus then returns there.
    const focused = document.activeElement as HTMLElement | null;
    if (focused !== document.body && !element.current?.contains(focused)) opener.current = focused;
    element.current?.focus({ preventScroll: true });
  }, [entry.key]);
  useLayoutEffect(() => {
    const panel = element.current;
    return () => {
      if (!panel?.contains(document.activeElement)) return;
      // A message that has scrolled out of sight is no longer in the page.
      focusSoon(() => (opener.current?.isConnected ? opener.current : document.getElementById('content')));
    };
  }, []);
  const onKeyDown = (event: KeyboardEvent) => {
    // React also passes on the keys of a dialog or menu that the content has opened.
    const isOwn = element.current?.contains(event.target as Node);
    if (event.key !== 'Escape' || event.defaultPrevented || !isOwn) return;
    event.preventDefault();
    back();
  };
  return (
    <aside
      ref={element}
      aria-label={entry.label}
      tabIndex={-1}
      data-region
      className={classes(css.panel, entry.wide && css.wide, place !== 'beside' && css[place])}
      onKeyDown={onKeyDown}
    >
      <Suspense key={entry.key} fallback={<SkeletonRows count={6} />}>
        {entry.content}
      </Suspense>
    </aside>
  );
}

export function SidePanelControls() {
  const { t } = useTexts();
  const { back, close, setEnlarged } = useSidePanel();
  const { stack, enlarged } = use(StateContext);
  const narrow = useNarrow();
  const below = stack.at(-2);
  const Size = enlarged ? Minimize2 : Maximize2;
  return (
    <div className={css.controls}>
      {below && (
        <IconButton
          small
          icon={ArrowLeft}
          label={t('sidePanel.backTo', { name: below.label })}
          onClick={back}
        />
      )}
      {!narrow && (
        <IconButton
          small
          label={t(enlarged ? 'sidePanel.shrink' : 'sidePanel.enlarge')}
          onClick={() => setEnlarged(!enlarged)}
        >
          <Size size={14} strokeWidth={1.75} aria-hidden="true" />
        </IconButton>
      )}
      <IconButton small icon={X} label={t('sidePanel.close')} onClick={close} />
    </div>
  );
}
