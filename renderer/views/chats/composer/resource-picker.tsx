import { Link2 } from 'lucide-react';
import type { RefObject } from 'react';
import { useTexts } from '../../../i18n/context.tsx';
import { IconButton } from '../../../parts/button.tsx';
import { Menu, MenuItem } from '../../../parts/menu.tsx';
import { editDraft, type ChatRecord } from '../state/prompts.ts';

interface ResourcePickerProps {
  readonly labels: readonly string[];
  readonly record: ChatRecord;
  readonly input: RefObject<HTMLTextAreaElement | null>;
}

/** Offers what the view around the chat shows, under the names by which the agent is told of it. */
export function ResourcePicker({ labels, record, input }: ResourcePickerProps) {
  const { t } = useTexts();
  const pick = (label: string) => {
    editDraft(record, (draft) => ({ ...draft, text: `${draft.text.trimEnd()} ${label} `.trimStart() }));
    // The menu gives the focus back to its button first.
    requestAnimationFrame(() => input.current?.focus());
  };
  return (
    <Menu
      label={t('chats.area.refer')}
      placement="top-start"
      button={<IconButton small icon={Link2} label={t('chats.area.refer')} />}
    >
      {[...new Set(labels)].map((label) => (
        <MenuItem key={label} onSelect={() => pick(label)}>
          {label}
        </MenuItem>
      ))}
    </Menu>
  );
}
