/*
 * Draws zoom controls: a step down, the current percentage, a step up and a fit button. It keeps
 * no zoom of its own; clicks report through the callbacks, and each render works out the
 * neighbouring steps from the zoom it is given.
 */
import { Maximize, Minus, Plus } from 'lucide-react';
import { useTexts } from '../../i18n/context.tsx';
import { Button, IconButton } from '../button.tsx';
import css from './canvas.module.css';

const ZOOMS = [0.5, 0.67, 0.8, 1, 1.25, 1.5];

interface ZoomProps {
  readonly zoom: number;
  readonly onZoom: (zoom: number) => void;
  readonly onFit: () => void;
}

export function Zoom({ zoom, onZoom, onFit }: ZoomProps) {
  const { t, locale } = useTexts();
  const percent = new Intl.NumberFormat(locale, { style: 'percent' }).format(zoom);
  // The zoom may lie between two steps: 0.73 leads down to 0.67 and up to 0.8. The tolerance keeps
  // a zoom that is a rounding error away from a step from leading to that same step.
  const smaller = ZOOMS.findLast((one) => one < zoom - 0.01);
  // Undefined at 1.5, which switches the button off.
  const larger = ZOOMS.find((one) => one > zoom + 0.01);
  return (
    <div className={css.zoom} role="group" aria-label={t('workflows.zoom')}>
      <IconButton small label={t('workflows.smaller')} off={!smaller} onClick={() => onZoom(smaller ?? zoom)}>
        <Minus size={14} strokeWidth={1.75} aria-hidden="true" />
      </IconButton>
      <Button
        small
        look="quiet"
        aria-label={`${percent}, ${t('workflows.usualSize')}`}
        onClick={() => onZoom(1)}
      >
        {percent}
      </Button>
      <IconButton small label={t('workflows.larger')} off={!larger} onClick={() => onZoom(larger ?? zoom)}>
        <Plus size={14} strokeWidth={1.75} aria-hidden="true" />
      </IconButton>
      <IconButton small label={t('workflows.fit')} onClick={onFit}>
        <Maximize size={14} strokeWidth={1.75} aria-hidden="true" />
      </IconButton>
    </div>
  );
}
