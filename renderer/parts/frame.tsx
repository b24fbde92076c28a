import { ArrowLeft, Menu as MenuIcon } from 'lucide-react';
import { createContext, use, useLayoutEffect, type CSSProperties, type ReactNode } from 'react';
import { useKeptState } from '../data/kept.tsx';
import { useTexts } from '../i18n/context.tsx';
import { IconButton } from './button.tsx';
import { classes } from './classes.ts';
import { Divider } from './divider.tsx';
import css from './frame.module.css';
import { Attention } from './marks.tsx';
import { SidePanel, useShownPanel } from './side-panel.tsx';

/** The navigation, which a narrow window keeps behind a button, and how many things wait in it. */
export const HiddenNavigationContext = createContext({ waiting: 0, open: () => {} });

/** Tells the shell whether the view needs the navigation's room. */
export const RoomContext = createContext<(needed: boolean) => void>(() => {});

/** Folds the navigation while the calling component is shown. The member can still unfold it. */
export function useFoldedNavigation(): void {
  const needRoom = use(RoomContext);
  useLayoutEffect(() => {
    needRoom(true);
    return () => needRoom(false);
  }, [needRoom]);
}

interface ViewFrameProps {
  readonly title: string;
  /** Leads back from one thing to the list that it was opened from. */
  readonly onBack?: () => void;
  /** Stands beside the title: where one is, or a switcher of scopes. */
  readonly beside?: ReactNode;
  /** Search and at most two actions. */
  readonly actions?: ReactNode;
  /** A strip over the whole sheet, such as the one that says that the window is offline. */
  readonly strip?: ReactNode;
  /** The column beside the content. */
  readonly detail?: ReactNode;
  /** The column starts at its narrowest, since the content is what is worked on. */
  readonly slimDetail?: boolean;
  /** At the lower edge of the content: the view's own chat. */
  readonly foot?: ReactNode;
  readonly children: ReactNode;
}

/** The top bar on the sky and the sheet on the ground: what all views but Home look like. */
export function ViewFrame(props: ViewFrameProps) {
  const { title, onBack, beside, actions, strip, detail, slimDetail = false, foot, children } = props;
  const { t } = useTexts();
  const { entry, covers } = useShownPanel();
  return (
    <>
      <header className={css.bar} data-region>
        <OpenNavigation />
        {onBack && <IconButton small icon={ArrowLeft} label={t('common.back')} onClick={onBack} />}
        <h1 className={classes(css.title, onBack && css.opened)}>{title}</h1>
        {beside}
        <div className={css.actions}>{actions}</div>
      </header>
      <div className={css.sheet}>
        {strip}
        <div className={css.columns}>
          <div className={css.stack} inert={covers}>
            <div className={css.content} data-region tabIndex={-1}>
              {children}
            </div>
            {foot}
          </div>
          {detail && (
            <Detail slim={slimDetail} covered={entry !== undefined}>
              {detail}
            </Detail>
          )}
          {entry && <SidePanel entry={entry} place={covers ? 'covering' : detail ? 'over' : 'beside'} />}
        </div>
      </div>
    </>
  );
}

const NARROWEST = 372;
const WIDEST = 640;
const USUAL = 468;

interface DetailProps {
  readonly slim: boolean;
  /** The side panel lies on it. */
  readonly covered: boolean;
  readonly children: ReactNode;
}

function Detail({ slim, covered, children }: DetailProps) {
  const { t } = useTexts();
  // The next view's column is as wide as this one's.
  const [width, setWidth] = useKeptState(slim ? 'slim-detail-width' : 'detail-width', (): number =>
    slim ? NARROWEST : USUAL,
  );
  return (
    <>
      <Divider
        label={t('common.panelWidth')}
        column="right"
        width={width}
        least={NARROWEST}
        most={WIDEST}
        onChange={setWidth}
      />
      <aside
        className={css.detail}
        inert={covered}
        style={{ '--detail-width': `${width}px` } as CSSProperties}
        data-region
        tabIndex={-1}
      >
        {children}
      </aside>
    </>
  );
}

export function OpenNavigation() {
  const { t } = useTexts();
  const { waiting, open } = use(HiddenNavigationContext);
  return (
    <span className={css.menu}>
      <IconButton small icon={MenuIcon} label={t('shell.openNavigation')} onClick={open} />
      {waiting > 0 && <Attention count={waiting} label={t('shell.waiting', { count: waiting })} />}
    </span>
  );
}
