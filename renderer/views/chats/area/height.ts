import { Cell } from '../../../data/cell.ts';
import { useKept } from '../../../data/kept.tsx';

export type AreaChatHeight = 'line' | 'half' | 'full';

/** Shared with the buttons elsewhere in a view that open its chat. */
export function useAreaChatHeight(): Cell<AreaChatHeight> {
  return useKept('area-chat-height', () => new Cell<AreaChatHeight>('line'));
}

/** The line and the open chat each have their own message box, so the focus has to follow. */
export function resizeAreaChat(heights: Cell<AreaChatHeight>, height: AreaChatHeight): void {
  heights.set(height);
  requestAnimationFrame(() =>
    document.querySelector<HTMLElement>('[data-area-chat] [data-message-box]')?.focus(),
  );
}
