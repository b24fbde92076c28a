/*
 * Searches for skills on this computer and lists them, each with its own button to import it. A
 * search runs on mount, and the member can start another in a chosen folder; the newest one
 * decides what is listed. Each row runs its import by itself and keeps its own progress and fault,
 * so one failure leaves the others usable. An imported skill goes to `onAdded` while the dialog
 * stays open for more.
 */
import { Check, Search } from 'lucide-react';
import { useCallback, useEffect, useId, useRef, useState } from 'react';
import type { LocalSkillDiscovery } from '../../../../main/contracts/product-api/library/skill-discovery.ts';
import { useRuntime } from '../../../data/context.tsx';
import { settle } from '../../../data/outcome.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { Dialog, DialogActions } from '../../../parts/dialog.tsx';
import { FaultLine } from '../../../parts/fault-line.tsx';
import { Empty, Failure, SkeletonRows } from '../../../parts/states.tsx';
import { CloudButton } from '../../tasks/cloud-button.tsx';
import type { LibraryItem } from '../items.ts';
import library from '../library.module.css';
import { useSkillCommands } from './commands.ts';
import { findingText } from './refusals.ts';
import css from './skills.module.css';

interface FindProps {
  readonly onAdded: (skill: LibraryItem) => void;
  readonly onClose: () => void;
}

/** The skills that other agent tools keep on this computer, or those in a folder of the member's choice. */
export function FindSkills({ onAdded, onClose }: FindProps) {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  // Null until a search has brought a result, then its list or 'failed'. A failed search replaces
  // an earlier list.
  const [found, setFound] = useState<LocalSkillDiscovery | 'failed' | null>(null);
  const [searching, setSearching] = useState(true);
  const latest = useRef(0);
  const search = useCallback(
    async (chooseDirectory: boolean) => {
      // With two searches under way their turns are 1 and 2. If the answer to 1 comes last, 1 no
      // longer equals `latest` and it is dropped; if it comes first, it is dropped too and the
      // button keeps working until 2 is done.
      const turn = (latest.current += 1);
      setSearching(true);
      const outcome = await settle(desktop.product['library.discoverSkills']({ chooseDirectory }));
      if (turn !== latest.current) return;
      setSearching(false);
      // Cancelling the choice of a folder leaves the present list as it was.
      if (!outcome.ok) setFound('failed');
      else if (!outcome.value.cancelled) setFound(outcome.value);
    },
    [desktop],
  );
  // False searches without asking for a folder. `search` is memoized, so this runs again only if
  // `desktop` changes, and not on each render.
  useEffect(() => void search(false), [search]);
  return (
    <Dialog title={t('skills.find.title')} width={640} onClose={onClose}>
      {found === null ? (
        <SkeletonRows count={3} />
      ) : found === 'failed' ? (
        <Failure title={t('skills.find.failed')} onRetry={() => void search(false)} />
      ) : (
        <>
          {found.skills.length === 0 ? (
            <Empty small icon={Search} title={t('skills.find.none')} text={t('skills.find.noneText')} />
          ) : (
            <ul className={css.found}>
              {found.skills.map((skill) => (
                <FoundSkill key={skill.id} skill={skill} onAdded={onAdded} />
              ))}
            </ul>
          )}
          {found.truncated && <p className={library.about}>{t('skills.find.truncated')}</p>}
        </>
      )}
      <DialogActions>
        <Button look="quiet" onClick={onClose}>
          {t('common.close')}
        </Button>
        <Button working={searching} onClick={() => void search(true)}>
          {t('skills.find.choose')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}

interface FoundSkillProps extends Pick<FindProps, 'onAdded'> {
  readonly skill: LocalSkillDiscovery['skills'][number];
}

/**
 * One row of the list. A skill with a known problem is still listed with the reason, but its
 * button is off.
 */
function FoundSkill({ skill: { id, name, description, location, problem }, onAdded }: FoundSkillProps) {
  const { t } = useTexts();
  // The buttons all read alike, so each is described by the name of its skill for screen readers.
  const nameId = useId();
  const { importSkill } = useSkillCommands();
  // Rows are keyed by the skill's id: while the list stays mounted, a skill found again under the
  // same id is still marked as added.
  const [state, setState] = useState<'new' | 'adding' | 'added'>('new');
  const [fault, setFault] = useState<string | null>(null);
  const add = async () => {
    setState('adding');
    // The id serves as the selection, which spares the member the choice of a folder or file.
    const result = await importSkill(id);
    // After a failure or a cancel the button can be pressed again; 'added' turns it off.
    setState(result.kind === 'done' ? 'added' : 'new');
    setFault(result.kind === 'failed' ? result.text : null);
    // A skill that was saved but not read back is marked as added, yet there is nothing to hand
    // on.
    if (result.kind === 'done' && result.skill) onAdded(result.skill);
  };
  return (
    <li>
      <div>
        <b id={nameId}>{name}</b>
        {description && <p>{description}</p>}
        <small>{location}</small>
        {problem !== null && <p className={css.problem}>{findingText(t, problem)}</p>}
        {fault && <FaultLine>{fault}</FaultLine>}
      </div>
      <CloudButton
        small
        aria-describedby={nameId}
        off={problem !== null || state === 'added'}
        working={state === 'adding'}
        onClick={() => void add()}
      >
        {state === 'added' && <Check size={14} strokeWidth={1.75} aria-hidden="true" />}
        {t(state === 'added' ? 'skills.find.added' : 'skills.find.add')}
      </CloudButton>
    </li>
  );
}
