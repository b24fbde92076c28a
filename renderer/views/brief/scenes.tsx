import type { ReactNode } from 'react';
import { useReading } from '../../data/context.tsx';
import { useNarrow } from '../../parts/narrow.ts';
import { useAppearance } from '../../theme/appearance.tsx';
import { Landscape } from '../../theme/landscape.tsx';
import { isUsable, usePlanView } from '../plans/plan-view.ts';
import { LIST } from '../settings/connectors/connection.ts';
import css from './scenes.module.css';

/** Small drawings of the window in the colours that it has now. Their bars stand for words in any language. */

export function WelcomeScene() {
  const { palette } = useAppearance();
  // A narrow window shows a low strip, which would cut the sun off the tall picture.
  return <Landscape palette={palette} crop={useNarrow() ? 'strip' : 'panel'} className={css.whole} />;
}

export function WindowScene() {
  return (
    <Frame>
      <Picture />
      {[62, 48, 71].map((length, index) => (
        <Line key={length} length={length} tone={index === 0 ? 'var(--sun)' : 'var(--edge)'} />
      ))}
    </Frame>
  );
}

/** One line for each plan; it lights up when that one can be used. */
export function PlanScene() {
  const { view } = usePlanView();
  return (
    <Frame>
      <Picture />
      {view?.providers.map((plan) => (
        <Line
          key={plan.id}
          length={30 + 3 * plan.id.length}
          tone={isUsable(plan) ? 'var(--success)' : 'var(--edge)'}
        />
      ))}
    </Frame>
  );
}

/** One line for each connector; it lights up when that one is connected. */
export function ConnectorScene() {
  const { value: connectors = [] } = useReading('integrations.list', LIST);
  return (
    <Frame>
      <Picture />
      {connectors.map(({ id, name, status }) => (
        <Line
          key={id}
          length={30 + ((name.length * 7) % 40)}
          tone={status === 'connected' ? 'var(--success)' : 'var(--edge)'}
        />
      ))}
    </Frame>
  );
}

export function DayScene() {
  return (
    <Frame>
      <Picture />
      <span className={css.hours}>
        <i style={{ left: '18%', width: '14%' }} />
        <i style={{ left: '44%', width: '9%' }} />
        <i style={{ left: '68%', width: '20%' }} />
      </span>
      <Line length={56} tone="var(--sun)" waiting />
      <Line length={70} tone="var(--info)" />
      <Line length={44} tone="var(--edge)" />
    </Frame>
  );
}

const STAGES = ['var(--quiet)', 'var(--info)', 'var(--success)'];

export function MapScene() {
  return (
    <Frame>
      {[3, 2].map((count) => (
        <span key={count} className={css.stages}>
          {STAGES.slice(0, count).map((colour) => (
            <span key={colour} className={css.stage}>
              <Line length={70} tone={colour} bare />
            </span>
          ))}
        </span>
      ))}
    </Frame>
  );
}

export function MonitorScene() {
  return (
    <Frame>
      <span className={css.columns}>
        {STAGES.map((colour, column) => (
          <span key={colour}>
            <Line length={60} tone={colour} bare />
            {[3, 2, 1].slice(column).map((card) => (
              <span key={card} className={css.card} data-waiting={(column === 1 && card === 2) || undefined}>
                <Line length={80} bare />
                <Line length={50} bare />
              </span>
            ))}
          </span>
        ))}
      </span>
    </Frame>
  );
}

export function RolesScene() {
  return (
    <Frame>
      <Picture />
      {['var(--accent)', 'var(--info)', 'var(--success)', 'var(--edge)'].map((tone, rank) => (
        <Line key={tone} length={72 - rank * 14} tone={tone} />
      ))}
    </Frame>
  );
}

export function RunnersScene() {
  return (
    <Frame>
      <Line length={58} tone="var(--sun)" waiting />
      {[66, 42, 54].map((length) => (
        <Line key={length} length={length} tone="var(--success)" />
      ))}
    </Frame>
  );
}

export function ChatScene() {
  return (
    <Frame>
      <Line length={36} tone="var(--info)" />
      <span className={css.chat}>
        {[[70], [90, 80, 45], [55]].map((lines, turn) => (
          <span key={turn} className={css.card}>
            {lines.map((length) => (
              <Line key={length} length={length} bare />
            ))}
          </span>
        ))}
      </span>
    </Frame>
  );
}

function Frame({ children }: { readonly children: ReactNode }) {
  return (
    <span className={css.frame}>
      <span className={css.side}>
        {[70, 50, 60, 40, 55].map((length) => (
          <Line key={length} length={length} bare />
        ))}
      </span>
      <span className={css.sheet}>{children}</span>
    </span>
  );
}

function Picture() {
  const { palette } = useAppearance();
  return <Landscape palette={palette} crop="strip" className={css.picture} />;
}

interface LineProps {
  readonly length: number;
  /** The colour of the mark in front. */
  readonly tone?: string;
  readonly waiting?: boolean;
  readonly bare?: boolean;
}

function Line({ length, tone, waiting, bare }: LineProps) {
  return (
    <span className={css.line} data-bare={bare} data-waiting={waiting}>
      {tone && <i style={{ background: tone }} />}
      <b style={{ width: `${length}%` }} />
    </span>
  );
}
