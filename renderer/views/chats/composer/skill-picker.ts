import { ScrollText } from 'lucide-react';
import type { KeyboardEvent } from 'react';
import { PinnedSkillSelectionSchema } from '../../../../main/contracts/harness/prompts.ts';
import type { ChatCatalog } from '../../../../main/contracts/product-api/chat/catalogue.ts';
import { useReading } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { useSuggestions } from '../../../parts/suggestions.tsx';
import { skillNameOf } from '../../../rules/skill-names.ts';
import { editDraft, withSkills, type ChatRecord, type Prompt } from '../state/prompts.ts';
import css from './composer.module.css';
import type { Typing } from './typing.ts';

const MAX_MATCHES = 8;
/** The word before the caret, if it begins with "/" and is no path. */
const SKILL_MENTION = /(?<=^|\s)\/([\p{L}\d-]{0,64})$/u;

/** The picker that "/" opens for the member's skills, and the skills that the draft brings along. */
export function useSkillPicker(record: ChatRecord, draft: Prompt, typing: Typing) {
  const { t, locale } = useTexts();
  const skills = useReading('chat.catalog', {}).value?.skills;
  const query = SKILL_MENTION.exec(typing.typed.slice(-66))?.[1];

  const pick = ({ label, ...version }: ChatCatalog['skills'][number]) => {
    const { skillSelections } = withSkills(draft, [PinnedSkillSelectionSchema.parse(version)]);
    const text = typing.typed.replace(SKILL_MENTION, () => `/${skillNameOf(label) || label}`);
    typing.complete(text, { skillSelections });
  };
  const matches = (query === undefined ? [] : (skills ?? []))
    .filter(({ label }) => `-${skillNameOf(label)}`.includes(`-${skillNameOf(query ?? '')}`))
    .toSorted((left, right) => left.label.localeCompare(right.label, locale))
    .slice(0, MAX_MATCHES);
  const suggestions = useSuggestions({
    className: css.mentions,
    label: t('library.kinds.skill'),
    remark: t(skills ? 'skills.picker.none' : 'skills.picker.unavailable'),
    suggestions: matches.map((skill) => ({
      key: skill.libraryBranchId,
      icon: ScrollText,
      text: skill.label,
      pick: () => pick(skill),
    })),
  });
  // Something like "/tmp" that names no skill is ordinary text.
  const isOpen = query === '' || matches.length > 0;

  return {
    picker: isOpen && suggestions.list,
    inputProps: suggestions.inputProps,
    /** A skill that the member has lost since is left out, as the runtime leaves it out. */
    chosen: draft.skillSelections.flatMap(
      ({ libraryBranchId: id }) => skills?.find(({ libraryBranchId }) => libraryBranchId === id) ?? [],
    ),
    remove: (id: string) =>
      editDraft(record, (current) => ({
        ...current,
        skillSelections: current.skillSelections.filter(({ libraryBranchId }) => libraryBranchId !== id),
      })),
    onKeyDown(event: KeyboardEvent): boolean {
      if (!isOpen || event.key !== 'Escape') return suggestions.onKeyDown(event);
      typing.stop();
      return true;
    },
  };
}
