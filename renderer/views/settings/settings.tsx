/*
 * Shows the settings dialog: a vertical list of tabs beside the page of the selected one. Both are
 * drawn from the same table of sections, tied together by the section id, so a new section needs
 * only one more entry there. The dialog passes nothing to the pages; each one gets its settings
 * and services itself.
 */
import { DialogHeading } from '@ariakit/react/dialog';
import { Tab, TabList, TabPanel, TabProvider } from '@ariakit/react/tab';
import {
  AudioLines,
  BrainCircuit,
  Cloud,
  KeyRound,
  Languages,
  MessagesSquare,
  Mic,
  Palette,
  Plug,
  ShieldCheck,
  X,
  type LucideIcon,
} from 'lucide-react';
import type { ComponentType } from 'react';
import { useTexts } from '../../i18n/context.tsx';
import type { PlainTextKey } from '../../i18n/texts.ts';
import { IconButton } from '../../parts/button.tsx';
import { DialogLayer } from '../../parts/dialog.tsx';
import { RecoveryStrip } from '../../parts/recovery.tsx';
import { PlanSettings } from '../plans/plans.tsx';
import { ChatSettings, ModelSettings, PermissionSettings } from './agents.tsx';
import { CloudCopySettings } from './cloud-copies.tsx';
import { ConnectorSettings } from './connectors/page.tsx';
import { LanguageSettings } from './language.tsx';
import { LookAndSound } from './look.tsx';
import { MeetingSettings } from './meetings.tsx';
import css from './settings.module.css';
import { VoiceSettings } from './voice.tsx';

interface Section {
  /**
   * Links a tab to its panel and is also what callers pass to open the dialog at this section, so
   * it has to be unique and renaming it affects them.
   */
  readonly id: string;
  readonly icon: LucideIcon;
  /**
   * Used twice, as the text of the tab and as the heading of its page.
   */
  readonly label: PlainTextKey;
  /**
   * Rendered without props.
   */
  readonly page: ComponentType;
}

/**
 * The order here is the order of the tabs.
 */
const SECTIONS: readonly Section[] = [
  { id: 'look', icon: Palette, label: 'settings.look', page: LookAndSound },
  { id: 'language', icon: Languages, label: 'settings.language', page: LanguageSettings },
  { id: 'chats', icon: MessagesSquare, label: 'chats.title', page: ChatSettings },
  { id: 'models', icon: BrainCircuit, label: 'chats.settings.models', page: ModelSettings },
  { id: 'plans', icon: KeyRound, label: 'plans.title', page: PlanSettings },
  { id: 'voice', icon: AudioLines, label: 'voice.title', page: VoiceSettings },
  { id: 'connectors', icon: Plug, label: 'connectors.title', page: ConnectorSettings },
  { id: 'meetings', icon: Mic, label: 'meetings.title', page: MeetingSettings },
  { id: 'copies', icon: Cloud, label: 'folders.settings.title', page: CloudCopySettings },
  { id: 'permissions', icon: ShieldCheck, label: 'chats.settings.permissions', page: PermissionSettings },
];

/** Every change acts and is kept at once; there is nothing to save. */
export function SettingsDialog({
  section,
  onClose,
}: {
  /**
   * The id of the section to open first, such as "voice". It is only the starting selection:
   * changing it while the dialog is open does not switch the tab.
   */
  readonly section: string;
  readonly onClose: () => void;
}) {
  const { t } = useTexts();
  // Only the selected page is mounted, because hidden panels are unmounted. Switching tabs
  // therefore drops a page's local state and runs its effects anew: leaving the meetings page
  // removes its device listener, and coming back reads the storage again. The tab list takes no
  // box of its own in the layout (display: contents), so the tabs are laid out next to the heading
  // as children of the same container. Each panel carries its own close button, as it has its own
  // heading.
  return (
    <DialogLayer width={980} className={css.dialog} onClose={onClose}>
      <TabProvider defaultSelectedId={section} orientation="vertical">
        <div className={css.sections}>
          <DialogHeading>{t('settings.title')}</DialogHeading>
          <TabList aria-label={t('settings.title')} style={{ display: 'contents' }}>
            {SECTIONS.map(({ id, icon: Icon, label }) => (
              <Tab key={id} id={id} className={css.section}>
                <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
                {t(label)}
              </Tab>
            ))}
          </TabList>
        </div>
        {SECTIONS.map(({ id, label, page: Page }) => (
          <TabPanel key={id} tabId={id} className={css.page} focusable={false} unmountOnHide>
            <div className={css.head}>
              <h2>{t(label)}</h2>
              <IconButton icon={X} data-dialog-dismiss label={t('common.close')} onClick={onClose} />
            </div>
            <RecoveryStrip />
            <Page />
          </TabPanel>
        ))}
      </TabProvider>
    </DialogLayer>
  );
}
