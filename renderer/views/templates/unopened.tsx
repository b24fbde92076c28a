/*
 * Draws placeholder rows, or a failure with a way to try again once `phase` is `failed`. Every
 * other phase looks like loading, so it belongs only where there is no draft to show.
 */
import { useTexts } from '../../i18n/context.tsx';
import { Failure, SkeletonRows } from '../../parts/states.tsx';
import { boardFaultText } from '../boards/faults.ts';
import type { EditorState } from './editor-store.ts';

interface UnopenedProps {
  readonly state: Pick<EditorState<unknown>, 'phase' | 'fault'>;
  readonly rows: number;
  readonly onRetry: () => void;
}

/** Stands in for a template until it has been read. */
export function Unopened({ state: { phase, fault }, rows, onRetry }: UnopenedProps) {
  const { t } = useTexts();
  if (phase !== 'failed') return <SkeletonRows count={rows} />;
  // `incomplete` and a missing fault are both worded as `unavailable`.
  const text = boardFaultText(t, fault === 'incomplete' || !fault ? 'unavailable' : fault);
  return <Failure title={t('templates.loadFailed')} text={text} onRetry={onRetry} />;
}
