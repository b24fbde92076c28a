/*
 * Lets a day be chosen from a month, in a popover or, with `Month` alone, in a place of its own.
 * Days travel as strings such as "2026-10-14", whose first seven characters are the month. `Month`
 * keeps the day that the keyboard stands on apart from the chosen one: arrow keys and the month
 * buttons move the former, and a press on a day reports it through `onChoose`. It also puts that
 * day's button into `current`, where the popover finds what to focus when it opens.
 */
import { Popover, PopoverDisclosure, PopoverProvider, usePopoverStore } from '@ariakit/react/popover';
import { ChevronLeft, ChevronRight } from 'lucide-react';
import {
  useEffect,
  useId,
  useRef,
  useState,
  type KeyboardEvent,
  type ReactElement,
  type ReactNode,
  type RefObject,
} from 'react';
import { useNow } from '../data/now.ts';
import { useTexts } from '../i18n/context.tsx';
import {
  addDays,
  addMonths,
  firstWeekday,
  localDay,
  monthHeading,
  startOfDay,
  weeksOf,
} from '../rules/days.ts';
import { Button, IconButton } from './button.tsx';
import { classes } from './classes.ts';
import css from './day-picker.module.css';

interface DayPickerProps {
  readonly label: string;
  /** Opens the month. */
  readonly button: ReactElement;
  /** Such as "2026-10-14". */
  readonly value: string | null;
  /** What stands on the button that takes the day away; without it the day can only be changed. */
  readonly none?: string;
  /**
   * Null comes only from the button that `none` labels.
   */
  readonly onChoose: (day: string | null) => void;
  /** Below the month, such as a time. */
  readonly children?: ReactNode;
}

export function DayPicker({ label, button, value, none, onChoose, children }: DayPickerProps) {
  const store = usePopoverStore({ placement: 'bottom-start' });
  const current = useRef<HTMLButtonElement>(null);
  // Choosing a day and taking it away both close the popover; what stands in `children` does not
  // pass through here and leaves it open.
  const choose = (day: string | null) => {
    onChoose(day);
    store.hide();
  };
  return (
    <PopoverProvider store={store}>
      <PopoverDisclosure render={button} />
      <Popover
        fixed
        gutter={4}
        aria-label={label}
        initialFocus={current}
        className={css.popover}
        unmountOnHide
      >
        <Month value={value} current={current} onChoose={choose} />
        {children}
        {value !== null && none !== undefined && (
          <Button small look="quiet" onClick={() => choose(null)}>
            {none}
          </Button>
        )}
      </Popover>
    </PopoverProvider>
  );
}

/**
 * Days in a row are one apart and rows are seven apart, so ArrowDown goes from 2026-10-14 to
 * 2026-10-21. Enter and Space are not in the table and press the focused button as usual.
 */
const KEYS: Readonly<Record<string, (day: string) => string>> = {
  ArrowLeft: (day) => addDays(day, -1),
  ArrowRight: (day) => addDays(day, 1),
  ArrowUp: (day) => addDays(day, -7),
  ArrowDown: (day) => addDays(day, 7),
  PageUp: (day) => addMonths(day, -1),
  PageDown: (day) => addMonths(day, 1),
};

interface MonthProps extends Pick<DayPickerProps, 'value' | 'onChoose'> {
  /** Days that stand on a tint, such as the week that is shown beside it. */
  readonly marked?: readonly string[];
  /** The day that the arrow keys start from. */
  readonly current: RefObject<HTMLButtonElement | null>;
}

export function Month({ value, marked, current, onChoose }: MonthProps) {
  const { t, region } = useTexts();
  const title = useId();
  const today = localDay(useNow());
  // Decides which month is shown and which day Tab reaches. Without a value that is today.
  const [day, setDay] = useState(value ?? today);
  // True only after a key of the table was pressed. Otherwise the effect below would pull the
  // focus into the grid when the month first appears or is turned by its buttons.
  const [moved, setMoved] = useState(false);
  const [followed, setFollowed] = useState(value);
  // A value that changes from outside takes the shown month with it. This happens during
  // rendering, so the old month is not drawn first; `followed` is set along with it, or the
  // condition would hold again at once and render without end.
  if (value !== followed) {
    setFollowed(value);
    setMoved(false);
    setDay(value ?? today);
  }
  // Waits until the new day is rendered, since its button may belong to a month that was not there
  // before; only then does `current` point to it.
  useEffect(() => {
    if (moved) current.current?.focus();
  }, [day, moved, current]);
  // Days in the grid that do not begin with it, such as "2026-09-30" beside "2026-10", are drawn
  // as outside.
  const month = day.slice(0, 7);
  const weeks = weeksOf(month, firstWeekday(region));
  const names = new Intl.DateTimeFormat(region, { weekday: 'short' });
  // Names the buttons for screen readers, as they show no more than the number of the day.
  const longNames = new Intl.DateTimeFormat(region, { weekday: 'long', day: 'numeric', month: 'long' });
  const turn = (months: number) => {
    // Counts from the first of the month, because a later day could spill over: 31 January plus
    // one month would land in March. The first of the new month is then the day that Tab reaches.
    const first = startOfDay(`${month}-01`);
    first.setMonth(first.getMonth() + months);
    setMoved(false);
    setDay(localDay(first));
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const step = KEYS[event.key];
    if (!step) return;
    // Keeps the arrow and page keys from scrolling as well.
    event.preventDefault();
    setMoved(true);
    setDay(step(day));
  };
  return (
    <div className={css.month}>
      <div className={css.head}>
        <span id={title} aria-live="polite">
          {monthHeading(day, region)}
        </span>
        <IconButton small label={t('common.previousMonth')} onClick={() => turn(-1)}>
          <ChevronLeft size={14} strokeWidth={1.75} aria-hidden="true" />
        </IconButton>
        <IconButton small label={t('common.nextMonth')} onClick={() => turn(1)}>
          <ChevronRight size={14} strokeWidth={1.75} aria-hidden="true" />
        </IconButton>
      </div>
      <table role="grid" aria-labelledby={title} onKeyDown={onKeyDown}>
        <thead>
          <tr>
            {weeks[0]?.map((date) => (
              <th key={date} scope="col">
                {names.format(startOfDay(date))}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {weeks.map((week) => (
            <tr key={week[0]}>
              {week.map((date) => (
                <td
                  key={date}
                  role="gridcell"
                  aria-selected={date === value}
                  className={marked?.includes(date) ? css.marked : undefined}
                >
                  <button
                    type="button"
                    ref={date === day ? current : null}
                    tabIndex={date === day ? 0 : -1}
                    aria-label={longNames.format(startOfDay(date))}
                    className={classes(
                      css.day,
                      date === value && css.chosen,
                      date === today && css.today,
                      !date.startsWith(month) && css.outside,
                    )}
                    onClick={() => onChoose(date)}
                  >
                    {Number(date.slice(8))}
                  </button>
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
