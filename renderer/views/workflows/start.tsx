/*
 * Offers the workflow templates in a searchable menu and opens a dialog for the one that is
 * picked. The templates come in through useAllPages and get distinct names, which serve both the
 * search and the entries. A pick is held in `chosen`, which decides the dialog beside the menu,
 * and both dialogs end by going to the new workflow.
 */
import { LayoutTemplate, Plus } from 'lucide-react';
import { lazy, Suspense, useState } from 'react';
import { useNavigation } from '../../app/route.tsx';
import { useIsOffline } from '../../data/context.tsx';
import { useAllPages } from '../../data/pages.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Matching } from '../../parts/matching.tsx';
import { MenuItem, MenuLine, MenuLoading, SearchMenu } from '../../parts/menu.tsx';
import menu from '../../parts/menu.module.css';
import { NewItem } from '../boards/new-item.tsx';
import { distinctNames, LIBRARY, type LibraryItem } from '../library/items.ts';
import { useOrigins } from '../library/origins.ts';
import { withVariableLabels } from '../templates/variables.tsx';

/**
 * lazy needs a module with a default export, so the named one is wrapped. The dialog's code is
 * loaded when a template without an icon for items is first chosen.
 */
const StartWorkflow = lazy(async () => ({
  default: (await import('../templates/make-dialog.tsx')).StartWorkflow,
}));

/** Starts a workflow in the current project. `filled` is for an empty view, where it is the way on. */
export function StartFromTemplate({ filled = false }: { readonly filled?: boolean }) {
  const { t } = useTexts();
  const { go } = useNavigation();
  // Being offline turns off the templates, while the entry that leads to the template view stays
  // usable.
  const offline = useIsOffline();
  // A fault is told only while `first` holds. After that the menu keeps the templates it has and
  // says nothing of it.
  const { items: templates, first, fault } = useAllPages(LIBRARY, { componentType: 'workflow_template' });
  // The names are looked up by the template object itself, not by its id, so the lookup has to use
  // the same objects as `templates`.
  const names = distinctNames(templates, ({ title }) => withVariableLabels(title), useOrigins());
  // The whole template is kept, as its entityIcon selects the dialog. The state lives outside the
  // menu's content, so the dialog does not hang on the menu staying open.
  const [chosen, setChosen] = useState<LibraryItem | null>(null);
  const open = (workflowId: string) => go({ view: 'workflows', workflowId });
  const close = () => setChosen(null);
  return (
    <>
      <SearchMenu
        label={t('workflows.start')}
        placement="bottom-end"
        button={
          <Button small={!filled} look={filled ? 'filled' : 'outlined'}>
            <Plus size={14} strokeWidth={2} aria-hidden="true" />
            {t('workflows.start')}
          </Button>
        }
      >
        {(typed) => (
          <>
            <Matching
              typed={typed}
              items={templates}
              nameOf={(template) => names.get(template) ?? ''}
              more="workflows.moreTemplates"
            >
              {(shown) =>
                shown.map((template) => (
                  <MenuItem
                    key={template.id}
                    icon={LayoutTemplate}
                    off={offline}
                    onSelect={() => setChosen(template)}
                  >
                    {names.get(template)}
                  </MenuItem>
                ))
              }
            </Matching>
            {first && (fault ? <p className={menu.none}>{t('tasks.templatesFailed')}</p> : <MenuLoading />)}
            {(first || templates.length > 0) && <MenuLine />}
            <MenuItem icon={LayoutTemplate} onSelect={() => go({ view: 'workflow-templates' })}>
              {t('boards.toTemplates')}
            </MenuItem>
          </>
        )}
      </SearchMenu>
      {chosen &&
        // Only a template with a board has an icon for its items.
        (chosen.entityIcon ? (
          <NewItem branchId={chosen.id} onCreated={open} onClose={close} />
        ) : (
          <Suspense>
            <StartWorkflow branchId={chosen.id} onMade={({ recordId }) => open(recordId)} onClose={close} />
          </Suspense>
        ))}
    </>
  );
}
