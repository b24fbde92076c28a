import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from 'lucide-react';
import {
  createContext,
  use,
  useCallback,
  useEffect,
  useId,
  useMemo,
  useRef,
  useState,
  type CSSProperties,
  type ReactNode,
} from 'react';
import { useTexts } from '../i18n/context.tsx';
import { Button, IconButton } from './button.tsx';
import { viewFocusTarget } from './focus.ts';
import css from './toasts.module.css';

export interface Toast {
  readonly tone: 'info' | 'success' | 'warning' | 'critical';
  readonly text: string;
  /** Stands in place of the tone's icon. */
  readonly mark?: ReactNode;
  readonly action?: { readonly label: string; readonly run: () => void };
  /** Takes the toast away, once what it offers is gone. */
  readonly until?: AbortSignal;
  /** The next toast on the same topic takes its place: a success, for one, that of the failure before it. */
  readonly topic?: string;
}

interface ShownToast extends Toast {
  readonly id: number;
  /** Until it is dismissed. */
  readonly stays: boolean;
  readonly screen: string | null;
}

interface Toasts {
  readonly show: (toast: Toast, screen?: string | null) => void;
  /** What is about this screen stays no longer. */
  readonly leave: (screen: string) => void;
}

const SHOWN = 3;
const LEAVES_AFTER_MS = 6_000;
const ICONS = { info: Info, success: CircleCheck, warning: TriangleAlert, critical: CircleAlert };

const ToastContext = createContext<Toasts>({ show: () => undefined, leave: () => undefined });

/** Shows one sentence at the window's lower edge. */
export const useToast = (): ((toast: Toast) => void) => use(ToastContext).show;

export function ToastProvider({ children }: { readonly children: ReactNode }) {
  const { t } = useTexts();
  const [toasts, setToasts] = useState<readonly ShownToast[]>([]);
  const nextId = useRef(0);
  const dismiss = useCallback((id: number) => {
    setToasts((current) => current.filter((toast) => toast.id !== id));
  }, []);
  const show = useCallback(
    (toast: Toast, screen: string | null = null) => {
      if (toast.until?.aborted) return;
      nextId.current += 1;
      const stays = toast.tone === 'warning' || toast.tone === 'critical';
      const entry = { ...toast, id: nextId.current, stays, screen };
      // Repeating one warning must not push the others out.
      const differs = (other: Toast) =>
        (other.text !== toast.text || other.action !== undefined) &&
        (other.topic === undefined || other.topic !== toast.topic);
      setToasts((current) =>
        // What stays waits behind the others until there is room, and only what passes by itself is dropped.
        [entry, ...current.filter(differs)].filter((other, depth) => depth < SHOWN || other.stays),
      );
      toast.until?.addEventListener('abort', () => dismiss(entry.id));
    },
    [dismiss],
  );
  const leave = useCallback((screen: string) => {
    setToasts((current) =>
      current.map((toast) => (toast.screen === screen ? { ...toast, stays: false } : toast)),
    );
  }, []);
  return (
    <ToastContext value={useMemo(() => ({ show, leave }), [show, leave])}>
      {children}
      <div
        className={css.region}
        role="region"
        aria-label={t('shell.notices')}
        aria-live="polite"
        data-notices
      >
        {toasts
          .slice(0, SHOWN)
          .map((toast, depth) => <ToastCard key={toast.id} toast={toast} depth={depth} onDismiss={dismiss} />)
          .toReversed()}
      </div>
    </ToastContext>
  );
}

/** They lie over dialogs, and can be used there. */
export const findNotices = () => document.querySelectorAll('[data-notices]');

/** Warnings about the screen inside stay as long as it does. Over the next one they pass like any other notice. */
export function ScreenToasts({ children }: { readonly children: ReactNode }) {
  const { show, leave } = use(ToastContext);
  const screen = useId();
  const hasLeft = useRef(false);
  useEffect(() => {
    hasLeft.current = false;
    return () => {
      hasLeft.current = true;
      leave(screen);
    };
  }, [leave, screen]);
  const toasts = useMemo(
    // What fails after the member has left is news to them wherever they are.
    () => ({ show: (toast: Toast) => show(toast, hasLeft.current ? null : screen), leave }),
    [show, leave, screen],
  );
  return <ToastContext value={toasts}>{children}</ToastContext>;
}

interface ToastCardProps {
  readonly toast: ShownToast;
  /** 0 lies in front. */
  readonly depth: number;
  readonly onDismiss: (id: number) => void;
}

function ToastCard({ toast, depth, onDismiss }: ToastCardProps) {
  const { t } = useTexts();
  const { id, tone, text, mark, action, stays } = toast;
  const [held, setHeld] = useState(false);
  useEffect(() => {
    if (stays || held) return undefined;
    const timer = setTimeout(() => onDismiss(id), LEAVES_AFTER_MS);
    return () => clearTimeout(timer);
  }, [stays, held, id, onDismiss]);
  const cameFrom = useRef<EventTarget | null>(null);
  const leave = () => {
    const before = cameFrom.current;
    (before instanceof HTMLElement && before.isConnected ? before : viewFocusTarget())?.focus({
      preventScroll: true,
    });
    onDismiss(id);
  };
  const Icon = ICONS[tone];
  return (
    <div
      className={css.toast}
      style={{ '--depth': depth } as CSSProperties}
      onPointerEnter={() => setHeld(true)}
      onPointerLeave={() => setHeld(false)}
      onFocus={({ currentTarget, relatedTarget }) => {
        if (!currentTarget.contains(relatedTarget)) cameFrom.current = relatedTarget;
        setHeld(true);
      }}
      onBlur={() => setHeld(false)}
    >
      {mark ?? <Icon size={16} strokeWidth={1.75} color={`var(--${tone})`} aria-hidden="true" />}
      <p className={css.text}>{text}</p>
      {action && (
        <Button
          small
          onClick={() => {
            leave();
            action.run();
          }}
        >
          {action.label}
        </Button>
      )}
      <IconButton small label={t('common.dismiss')} onClick={leave}>
        <X size={14} strokeWidth={1.75} aria-hidden="true" />
      </IconButton>
    </div>
  );
}
