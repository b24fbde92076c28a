/*
 * Draws the greeting over a landscape and lays the day from eight to eighteen along its horizon.
 * Hour labels, meeting bars and the marker of the present are placed in percent of that line, so
 * they need no measuring. The sun is part of the picture, which is scaled and cropped, so its
 * place is worked out from measured pixels and turned back into picture units. Until the first
 * measurement, and outside those hours, there is no sun.
 */
import { useLayoutEffect, useRef, useState, type CSSProperties, type RefObject } from 'react';
import type { HomeMeeting } from '../../../main/contracts/product-api/home/calendar.ts';
import { useAccount } from '../../app/account.tsx';
import { useSettings } from '../../app/settings.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { classes } from '../../parts/classes.ts';
import { asHeading } from '../../rules/days.ts';
import { useAppearance } from '../../theme/appearance.tsx';
import { Landscape } from '../../theme/landscape.tsx';
import { LANDSCAPES } from '../../theme/landscapes.ts';
import { FIRST_HOUR, LAST_HOUR, discDepth, partOfDay, shareOfDay } from './day.ts';
import css from './home.module.css';

/**
 * The picture's own units, which the depths from the day's rules share.
 */
const PICTURE = { width: 1600, height: 600 };
/**
 * These have to lie between FIRST_HOUR and LAST_HOUR, or a label would fall off the line.
 */
const HOURS = [8, 10, 12, 14, 16, 18];
const GAP = 8;

interface SkyProps {
  readonly now: Date;
  readonly meetings: readonly HomeMeeting[];
}

/** The greeting over the landscape, whose horizon is the line of the day. */
export function Sky({ now, meetings }: SkyProps) {
  const { t, date, hour: hourText, region } = useTexts();
  const { userName } = useAccount();
  const { palette } = useAppearance();
  const { settings } = useSettings();
  const sky = useRef<HTMLDivElement>(null);
  const words = useRef<HTMLDivElement>(null);
  const measures = useMeasures(sky, words);
  const share = shareOfDay(now);
  const isDay = share >= 0 && share <= 1;
  // Only the first word of the name is greeted: "Ada Lovelace" becomes "Ada".
  const name = userName.trim().split(/\s+/)[0] ?? userName;
  return (
    <div ref={sky} className={css.sky}>
      {settings?.showHomeBackground !== false && (
        <Landscape
          palette={palette}
          crop="sky"
          className={css.picture}
          disc={isDay && measures ? placeDisc(share, measures, LANDSCAPES[palette].disc.radius) : null}
        />
      )}
      <div ref={words} className={css.words}>
        <h1>{t(`home.greetings.${partOfDay(now)}`, { name })}</h1>
        <p>{asHeading(date(now, 'weekday'), region)}</p>
      </div>
      <div className={css.horizon} aria-hidden="true">
        {meetings.map((meeting) => (
          <MeetingBar key={meeting.id} meeting={meeting} now={now} />
        ))}
        {isDay && <span className={css.marker} style={{ left: `${share * 100}%` }} />}
        {HOURS.map((hour) => (
          <span
            key={hour}
            className={classes(css.hour, hour === FIRST_HOUR && css.firstHour)}
            style={{ left: `${((hour - FIRST_HOUR) / (LAST_HOUR - FIRST_HOUR)) * 100}%` }}
          >
            {hourText(hour)}
          </span>
        ))}
      </div>
    </div>
  );
}

function MeetingBar({ meeting, now }: { readonly meeting: HomeMeeting; readonly now: Date }) {
  // Ends beyond the line are cut to it. A meeting from 7:00 to 9:00 has shares -0.1 and 0.1, so
  // its bar starts at 0% and is 10% wide.
  const [from, to] = [meeting.startsAt, meeting.endsAt].map((moment) =>
    Math.max(0, Math.min(1, shareOfDay(new Date(moment)))),
  ) as [number, number];
  // A meeting wholly before or after the line has both ends cut to the same point, and gets no
  // bar.
  if (to <= from) return null;
  const style: CSSProperties = { left: `${from * 100}%`, width: `${(to - from) * 100}%` };
  const over = Date.parse(meeting.endsAt) <= now.getTime();
  return <span className={classes(css.meetingBar, over && css.over)} style={style} />;
}

interface Measures {
  readonly width: number;
  readonly height: number;
  /** Left and right of the line of the day. */
  readonly inset: number;
  readonly wordsRight: number;
  readonly wordsBottom: number;
}

/** The sun stands over the present hour, and below the greeting while it passes it. */
function placeDisc(share: number, measures: Measures, radius: number) {
  const { width, height, inset, wordsRight, wordsBottom } = measures;
  // The larger ratio makes the picture cover the whole area. At 1200 by 600 pixels it is max(0.75,
  // 1) = 1, and what is too wide is cut off equally on both sides.
  const scale = Math.max(width / PICTURE.width, height / PICTURE.height);
  const left = inset + (width - 2 * inset) * share;
  // Negative when the sides are cut: (1200 - 1600) / 2 = -200. With an inset of 100, noon plus one
  // hour lies at pixel 600, which is 800 in the picture, its middle.
  const beginning = (width - PICTURE.width * scale) / 2;
  const depth = discDepth(share);
  const passesWords = left - radius * scale < wordsRight + GAP;
  // Counted up from the bottom edge, where picture and area meet. At height 600, scale 1, words
  // ending at 400 and radius 40, this is 600 - 192 + 40 = 448, so the top of the disc stays 8
  // pixels below the words. Depth grows downwards, hence the maximum below.
  const belowWords = PICTURE.height - (height - wordsBottom - GAP) / scale + radius;
  return { x: (left - beginning) / scale, y: passesWords ? Math.max(depth, belowWords) : depth };
}

function useMeasures(
  sky: RefObject<HTMLDivElement | null>,
  words: RefObject<HTMLDivElement | null>,
): Measures | null {
  const [measures, setMeasures] = useState<Measures | null>(null);
  useLayoutEffect(() => {
    const [whole, text] = [sky.current, words.current];
    if (!whole || !text) return undefined;
    const measure = () => {
      const { clientWidth: width, clientHeight: height } = whole;
      // Offsets count from the nearest positioned ancestor, which has to be the sky element for
      // them to fit its width and height.
      const { offsetLeft, offsetTop, offsetWidth, offsetHeight } = text;
      setMeasures({
        width,
        height,
        inset: Number.parseFloat(getComputedStyle(whole).getPropertyValue('--inset')),
        wordsRight: offsetLeft + offsetWidth,
        wordsBottom: offsetTop + offsetHeight,
      });
    };
    // Both elements are watched, because the words can change size while the sky does not. The
    // direct call to measure sets the state before the first paint, so the sun does not appear
    // late.
    const observer = new ResizeObserver(measure);
    observer.observe(whole);
    observer.observe(text);
    measure();
    return () => observer.disconnect();
  }, [sky, words]);
  return measures;
}
