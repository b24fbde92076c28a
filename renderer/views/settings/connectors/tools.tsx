/*
 * Lists a connector's tools in a dialog and lets the member set each one to allow, ask or block.
 * The dialog only draws and filters; useToolChoices holds the state. The tools reading is the
 * saved state, a map of wishes lies over it so that a click shows at once, and saves wait for each
 * other in a promise chain. A successful save puts its answer into the reading before its wish is
 * dropped. A failed one drops the wish as well, shows a refusal and loads the reading again.
 */
import { Search } from 'lucide-react';
import { useRef, useState } from 'react';
import type { ConnectorTool } from '../../../../main/contracts/product-api/integrations/connector-tools.ts';
import type { IntegrationView } from '../../../../main/contracts/product-api/integrations/integrations.ts';
import { includesFolded } from '../../../../main/contracts/values/text.ts';
import { useReading, useRuntime } from '../../../data/context.tsx';
import { settle } from '../../../data/outcome.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { Switcher } from '../../../parts/choices.tsx';
import { Dialog, DialogActions, DialogText, Refusal } from '../../../parts/dialog.tsx';
import { SearchField } from '../../../parts/field.tsx';
import { Empty, Failure, SkeletonRows } from '../../../parts/states.tsx';
import { connectorToolLabel } from '../../../rules/connectors.ts';
import { faultText } from './connection.ts';
import css from './connectors.module.css';

/**
 * Allow is offered only for a tool whose defaultAction is 'allow'; the others can be set to ask or
 * block.
 */
const CHOICES = ['allow', 'ask', 'block'] as const;
type Choice = (typeof CHOICES)[number];

/**
 * Compared with the whole list, not with the matches, so the field does not vanish while someone
 * types: 9 tools show no search, 10 show it however few match.
 */
const SEARCH_FROM = 10;
/** A connector may have 2,000 tools; the search finds the rest. */
const MAX_SHOWN = 100;

interface ToolsDialogProps {
  readonly connector: IntegrationView;
  readonly onClose: () => void;
}

/** Every choice is saved at once; one that could not be saved goes back. */
export function ToolsDialog({ connector, onClose }: ToolsDialogProps) {
  const { t } = useTexts();
  const { view, fault, reload, choiceOf, choose, refusal } = useToolChoices(connector);
  const [search, setSearch] = useState('');
  // Stays undefined until there is a view, which keeps loading and failure apart from a search
  // without matches. It runs over the full list, and the cut to MAX_SHOWN comes after it.
  const found = view?.tools.filter(({ name, description }) =>
    includesFolded(`${connectorToolLabel(name)} ${description}`, search),
  );
  return (
    <Dialog title={t('connectors.tools.title', { name: connector.name })} width={680} onClose={onClose}>
      <DialogText>{t('connectors.tools.text')}</DialogText>
      {view && view.tools.length >= SEARCH_FROM && (
        <SearchField label={t('common.search')} value={search} onChange={setSearch} />
      )}
      {!found && !fault && <SkeletonRows count={3} />}
      {!found && fault && (
        <Failure
          title={t('connectors.tools.failed')}
          text={t(fault === 'offline' ? 'connectors.offline' : 'connectors.tools.failedText')}
          onRetry={reload}
        />
      )}
      {found?.length === 0 && <Empty small icon={Search} title={t('connectors.tools.none')} />}
      {found && found.length > 0 && (
        <ul className={css.tools}>
          {found.slice(0, MAX_SHOWN).map((tool) => (
            <li key={tool.name}>
              <div>
                <strong>{connectorToolLabel(tool.name)}</strong>
                <p className={css.quiet}>{tool.description}</p>
                {tool.acts && (
                  <p className={css.quiet}>
                    {t(`connectors.tools.${choiceOf(tool) === 'allow' ? 'actsUnasked' : 'acts'}`)}
                  </p>
                )}
                {tool.defaultAction === 'ask' && (
                  <p className={css.quiet}>{t('connectors.tools.alwaysAsks')}</p>
                )}
              </div>
              <Switcher
                label={connectorToolLabel(tool.name)}
                value={choiceOf(tool)}
                options={CHOICES.filter((choice) => choice !== 'allow' || tool.defaultAction === 'allow').map(
                  (value) => ({ value, label: t(`connectors.tools.${value}`) }),
                )}
                onChange={(choice) => choose(tool, choice)}
              />
            </li>
          ))}
        </ul>
      )}
      {found && found.length > MAX_SHOWN && <p className={css.quiet}>{t('connectors.tools.more')}</p>}
      <Refusal text={refusal} />
      <DialogActions>
        <Button onClick={onClose}>{t('common.close')}</Button>
      </DialogActions>
    </Dialog>
  );
}

function useToolChoices({ id: integrationId, toolCount }: IntegrationView) {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  // The same payload names the reading when it is loaded, looked up and replaced, so a save
  // updates exactly what the dialog shows.
  const payload = { integrationId };
  const { value: view, fault, reload } = useReading('integrations.tools.load', payload);
  const [unsaved, setUnsaved] = useState<ReadonlyMap<string, { readonly choice: Choice }>>(new Map());
  const [refusal, setRefusal] = useState<string | null>(null);
  // Each save names the revision that the one before it made.
  const saves = useRef(Promise.resolve());

  // The tool policy asks before a tool that the organization has not listed, until the member allows it.
  const defaultOf = ({ defaultAction }: ConnectorTool): Choice => (toolCount === 0 ? 'ask' : defaultAction);

  const choose = (tool: ConnectorTool, choice: Choice) => {
    const { name } = tool;
    // A new object for each click, told apart later by identity. After allow, block, allow in
    // quick succession, the end of the first save must not remove the third wish, although both
    // say allow.
    const wish = { choice };
    setRefusal(null);
    setUnsaved((before) => new Map(before).set(name, wish));
    saves.current = saves.current.then(async () => {
      // Looked up when this save's turn comes, not at the click; an earlier save in the chain may
      // have put a newer revision by then.
      const expectedRevision = readings.get('integrations.tools.load', payload).value?.revision ?? 0;
      // Picking the default clears the member's own setting instead of storing a copy of it. With
      // a default of 'ask', choosing ask sends 'default' and choosing block sends 'block'.
      const changes = [{ name, action: choice === defaultOf(tool) ? 'default' : choice } as const];
      const command = { integrationId, expectedRevision, changes };
      // The chain relies on getting an outcome here and not a rejection, because a rejected
      // promise would skip the saves queued behind it.
      const outcome = await settle(desktop.product['integrations.tools.save']({ command }));
      if (outcome.ok) readings.put('integrations.tools.load', payload, outcome.value);
      else {
        setRefusal(`${t('connectors.tools.notSaved')} ${t(faultText(outcome))}`);
        reload();
      }
      // Runs after the reading was replaced, so the switch does not jump back to the old value in
      // between. If a later click already set another wish for this tool, nothing is removed.
      setUnsaved((before) => new Map([...before].filter(([, other]) => other !== wish)));
    });
  };
  // A wish wins over the saved action, and the saved action over the default. A tool saved as
  // 'default' with defaultAction 'allow' shows allow when toolCount is 5, but ask when it is 0.
  const choiceOf = (tool: ConnectorTool): Choice =>
    unsaved.get(tool.name)?.choice ?? (tool.action === 'default' ? defaultOf(tool) : tool.action);
  return { view, fault, reload, choiceOf, choose, refusal };
}
