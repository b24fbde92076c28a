import { Tooltip, TooltipAnchor, TooltipProvider, type TooltipStoreProps } from '@ariakit/react/tooltip';
import type { ReactElement } from 'react';
import css from './hint.module.css';

interface HintProps {
  /** False while there is nothing to say. */
  readonly text: string | false;
  readonly placement?: NonNullable<TooltipStoreProps['placement']>;
  readonly children: ReactElement;
}

/** Names a control after half a second, and the next one at once. Only visual: the control needs its own label. */
export function Hint({ text, placement = 'bottom', children }: HintProps) {
  return (
    <TooltipProvider timeout={500} placement={placement}>
      <TooltipAnchor render={children} />
      {text !== false && (
        <Tooltip gutter={6} className={css.hint} unmountOnHide aria-hidden="true">
          {text}
        </Tooltip>
      )}
    </TooltipProvider>
  );
}
