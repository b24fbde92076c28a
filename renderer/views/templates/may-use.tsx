/*
 * Lets an editor decide which resources an agent works with, or merely lists them for a reader.
 * What exists comes from a reading, what is picked comes from the caller's setup, and the
 * component holds no state of its own. Taking a chip off and adding one from the menu both go
 * through choose, which builds a whole new configuration and passes it to onChange. The chips
 * therefore change only when the caller hands back a new setup.
 */
import { Cloud, Plus, ScrollText, X } from 'lucide-react';
import { memo } from 'react';
import { useReading } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton } from '../../parts/button.tsx';
import { Menu, MenuItem, MenuSection } from '../../parts/menu.tsx';
import {
  availableResources,
  missingResources,
  usesResource,
  withResource,
  type Resource,
} from './agent-setup.ts';
import type { TaskContent } from './content.ts';
import css from './templates.module.css';

interface MayUseProps {
  readonly setup: TaskContent['agentConfiguration'];
  readonly editable: boolean;
  readonly onChange?: (change: Pick<TaskContent, 'agentConfiguration'>) => void;
}

const ICONS = { skill: ScrollText, connector: Cloud };

/** The skills and connectors of an agent, as chips. */
export const MayUse = memo(function MayUse({ setup, editable, onChange }: MayUseProps) {
  const { t } = useTexts();
  const { value } = useReading('tasks.agentResources', {});
  // Until the reading has a value both lists stay empty, so no resource is reported as missing
  // merely because the list has not arrived.
  const all = value ? availableResources(value) : [];
  const missing = value ? missingResources(setup, all) : [];
  // Resources from the reading keep their object identity here, which the menu below relies on.
  // Missing ones are copied with a substitute label, so an editor can still see and remove them.
  const chosen = [
    ...all.filter((resource) => usesResource(setup, resource)),
    ...missing.map((resource) => ({ ...resource, label: t(`taskAgent.missing.${resource.kind}`) })),
  ];
  const choose = (resource: Resource, on: boolean) => {
    // Without a value there is nothing to build the new configuration from, so the choice is
    // dropped.
    if (value) onChange?.({ agentConfiguration: withResource(setup, resource, on, value) });
  };
  // A reader sees no empty group, while an editor keeps it because it holds the add button.
  if (!editable && chosen.length === 0) return null;
  return (
    <div className={css.field} role="group" aria-label={t('templates.mayUse')}>
      <span>{t('templates.mayUse')}</span>
      <div className={css.chips}>
        {chosen.map((resource) => {
          const Icon = ICONS[resource.kind];
          return (
            <span key={`${resource.kind}:${resource.id}`} className={css.chip}>
              <Icon size={14} strokeWidth={1.75} aria-hidden="true" />
              <span>{resource.label}</span>
              {editable && (
                <IconButton
                  small
                  label={t('templates.stopUsing', { name: resource.label })}
                  onClick={() => choose(resource, false)}
                >
                  <X size={12} strokeWidth={2} aria-hidden="true" />
                </IconButton>
              )}
            </span>
          );
        })}
        {editable && (
          <Menu
            label={t('templates.addResource')}
            button={
              <IconButton small label={t('templates.addResource')} off={!value}>
                <Plus size={14} strokeWidth={2} aria-hidden="true" />
              </IconButton>
            }
          >
            {(['skill', 'connector'] as const).map((kind) => {
              // The includes test compares by reference, which works because chosen holds the very
              // objects of all. Copying them above would offer resources already picked a second
              // time.
              const others = all.filter((resource) => resource.kind === kind && !chosen.includes(resource));
              return (
                <MenuSection key={kind} label={t(`templates.resources.${kind}`)}>
                  {others.map((resource) => (
                    <MenuItem key={resource.id} icon={ICONS[kind]} onSelect={() => choose(resource, true)}>
                      {resource.label}
                    </MenuItem>
                  ))}
                  {others.length === 0 && (
                    <MenuItem off onSelect={() => undefined}>
                      {t('templates.nothingMore')}
                    </MenuItem>
                  )}
                </MenuSection>
              );
            })}
          </Menu>
        )}
      </div>
    </div>
  );
});
