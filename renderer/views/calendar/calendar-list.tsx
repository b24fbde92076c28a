/*
 * Lists the calendars by account and lets the member show or hide each one, either in a menu
 * behind an icon or as groups of check boxes. Both forms use the same groups and the same toggle.
 * The marks come straight from the summaries passed in, so one changes only when the caller hands
 * down a new list.
 */
import { CalendarCheck } from 'lucide-react';
import type { CalendarAccount, CalendarSummary } from '../../../main/contracts/mail/calendar.ts';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton } from '../../parts/button.tsx';
import { CheckBox } from '../../parts/choices.tsx';
import { Menu, MenuItem, MenuSection } from '../../parts/menu.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { failureText, useCall } from '../mail-calendar/calls.ts';
import css from './calendar.module.css';

/**
 * Any provider other than 'google' is named Outlook, so a third one would need its own case.
 */
export const accountName = ({ provider }: CalendarAccount) => (provider === 'google' ? 'Google' : 'Outlook');

export const Swatch = ({ color }: { readonly color: string }) => (
  <span className={css.swatch} style={{ background: color }} />
);

interface CalendarListProps {
  readonly accounts: readonly CalendarAccount[];
  readonly calendars: readonly CalendarSummary[];
  /** For a window without the side column. */
  readonly asMenu?: boolean;
}

/** Which calendars are shown. */
export function CalendarList({ accounts, calendars, asMenu }: CalendarListProps) {
  const { t } = useTexts();
  const call = useCall();
  const toast = useToast();
  // Asks for the opposite of what the given summary says. Nothing is changed ahead of the answer,
  // so after a failure there is no mark to set back, only a toast to show.
  const toggle = async ({ id, visible }: CalendarSummary) => {
    const outcome = await call('setCalendarVisible', { calendarId: id, visible: !visible });
    if (!outcome.ok) toast({ tone: 'warning', text: failureText(outcome, t) });
  };
  // The provider's name is added only where it is needed. With two accounts a heading reads
  // 'Google · ' and then the address; a single account shows its address alone, or the provider's
  // name if it has none. Filtering out the absent part avoids a stray dot. An account without
  // calendars still gets its group.
  const groups = accounts.map((account) => ({
    id: account.id,
    name: [(accounts.length > 1 || !account.address) && accountName(account), account.address]
      .filter(Boolean)
      .join(' · '),
    own: calendars.filter(({ accountId }) => accountId === account.id),
  }));
  if (asMenu) {
    const label = t('calendar.calendars');
    return (
      <Menu
        label={label}
        placement="bottom-end"
        button={<IconButton small icon={CalendarCheck} label={label} />}
      >
        {groups.map(({ id, name, own }) => (
          <MenuSection key={id} label={name}>
            {own.map((calendar) => (
              <MenuItem
                key={calendar.id}
                mark={<Swatch color={calendar.color} />}
                chosen={calendar.visible}
                onSelect={() => void toggle(calendar)}
              >
                {calendar.name}
              </MenuItem>
            ))}
          </MenuSection>
        ))}
      </Menu>
    );
  }
  return groups.map(({ id, name, own }) => (
    <div key={id} role="group" aria-label={name} className={css.calendars}>
      <p title={name}>{name}</p>
      {own.map((calendar) => (
        <CheckBox
          key={calendar.id}
          checked={calendar.visible}
          style={{ accentColor: calendar.color }}
          onChange={() => void toggle(calendar)}
        >
          {calendar.name}
        </CheckBox>
      ))}
    </div>
  ));
}
