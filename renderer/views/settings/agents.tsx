/*
 * Draws three separate settings sections: switches for chats, the engine with its models, and the
 * agent's permissions. The switches read and write the device settings through one hook. The other
 * two run their action only from a confirmation, whose handler returns null for success or the
 * sentence of a failure. The model section brings together the live engine state, the catalogue
 * reading and the runtime's health.
 */
import { Check } from 'lucide-react';
import { useState } from 'react';
import { hiddenFromModelPicker, type ChatModel } from '../../../main/contracts/product-api/chat/catalogue.ts';
import { MODEL_ROLES } from '../../../main/contracts/work-items/task-constants.ts';
import { useCell } from '../../data/cell.ts';
import { useReading, useRuntime } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Switch } from '../../parts/choices.tsx';
import { Confirmation } from '../../parts/dialog.tsx';
import { ProviderMark } from '../../parts/marks.tsx';
import { Failure, SkeletonRows } from '../../parts/states.tsx';
import { Pill } from '../../parts/status.tsx';
import { useChats } from '../chats/state/context.tsx';
import { resultOf } from '../chats/state/relay.ts';
import { Row, SettingsMissing, useDeviceSettings } from './rows.tsx';
import { SystemPermissions } from './system-permissions.tsx';
import css from './settings.module.css';

/**
 * Each entry holds the setting, the text key of its name and that of its explanation, or null for
 * none. `as const` keeps them literal, so the compiler can check `settings[setting]` and
 * `t(name)`.
 */
const CHAT_SWITCHES = [
  ['showReasoningText', 'chats.settings.reasoningText', 'chats.settings.reasoningTextText'],
  ['showReasoningLevel', 'chats.settings.reasoningLevel', 'chats.settings.reasoningLevelText'],
  ['inlineUi', 'chats.settings.inlineUi', null],
  ['autoCleanup', 'chats.settings.autoCleanup', 'chats.settings.autoCleanupText'],
] as const;

export function ChatSettings() {
  const { t } = useTexts();
  const { settings, apply } = useDeviceSettings();
  if (!settings) return <SettingsMissing />;
  return CHAT_SWITCHES.map(([setting, name, text]) => (
    <Row key={setting} name={t(name)} {...(text && { text: t(text) })}>
      <Switch label={t(name)} on={settings[setting]} onChange={(on) => apply({ [setting]: on })} />
    </Row>
  ));
}

export function ModelSettings() {
  const { t } = useTexts();
  const { desktop, health } = useRuntime();
  // The state becomes part of a text key below, so a new engine state also needs a text under
  // `chats.settings.engineState`.
  const engine = useCell(useChats().engine);
  const { value: catalog, fault, reload } = useReading('chat.catalog', {});
  const [confirming, setConfirming] = useState(false);
  // Undefined until there is a catalogue, which is not the same as an empty list: undefined leads
  // to the failure or the skeleton, an empty list to the text `chats.setup.missing`.
  const models = catalog?.models.filter((model) => !hiddenFromModelPicker(model));
  const restart = async () =>
    (await resultOf(desktop.engine.restart())).ok ? null : t('chats.failures.unknown');
  // The models are tested before the fault, so a fault beside a catalogue that is still there does
  // not hide the list. Health only picks the title of the failure, and must say `false` outright:
  // while it is unknown, the general title is used.
  return (
    <>
      <Row name={t('chats.settings.engine')} text={t(`chats.settings.engineState.${engine}`)}>
        <Button small onClick={() => setConfirming(true)}>
          {t('chats.settings.restart')}
        </Button>
      </Row>
      {models ? (
        <p className={css.remark}>
          {t(models.length > 0 ? 'chats.settings.modelsText' : 'chats.setup.missing')}
        </p>
      ) : fault ? (
        <Failure
          title={t(
            health?.schemaCompatible === false ? 'chats.failures.incompatible' : 'chats.setup.checkFailed',
          )}
          onRetry={reload}
        />
      ) : (
        <SkeletonRows count={3} />
      )}
      {models?.map(({ id, label, providerKey }) => (
        <Row key={id} name={label} icon={<ProviderMark provider={providerKey} />}>
          {id === catalog?.defaultModelId && <Pill icon={Check}>{t('chats.settings.defaultModel')}</Pill>}
        </Row>
      ))}
      {catalog && <ModelRoles models={catalog.models} />}
      {confirming && (
        <Confirmation
          title={t('chats.settings.restartTitle')}
          text={t('chats.settings.restartText')}
          action={t('chats.settings.restart')}
          onConfirm={restart}
          onClose={() => setConfirming(false)}
        />
      )}
    </>
  );
}

/** A task may ask for a role in place of a model. The default one is marked in the list above. */
function ModelRoles({ models }: { readonly models: readonly ChatModel[] }) {
  // The models come from the whole catalogue, so those hidden from the picker count here, though
  // the list above leaves them out.
  const { t } = useTexts();
  return MODEL_ROLES.filter((role) => role !== 'default').map((role) => {
    // A model with several roles counts under each of them, one without roles under none. Two
    // models "A" and "B" give the text "A, B" and the count 2; a role without models gives
    // `false`, for which React draws nothing.
    const labels = models.filter(({ roles }) => roles?.includes(role)).map(({ label }) => label);
    return (
      labels.length > 0 && (
        <Row key={role} name={t(`taskAgent.roles.${role}`)} text={labels.join(', ')}>
          {t('chats.settings.modelCount', { count: labels.length })}
        </Row>
      )
    );
  });
}

export function PermissionSettings() {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  const [confirming, setConfirming] = useState(false);
  const [done, setDone] = useState(false);
  const reset = async () => {
    const { ok } = await resultOf(desktop.permissions.resetAgent());
    // A later reset that fails takes the notice away again, so it speaks of the last attempt.
    setDone(ok);
    return ok ? null : t('chats.failures.unknown');
  };
  // The status paragraph stays in the page even when empty, because screen readers announce a
  // change inside a live region more reliably than a region that arrives together with its text.
  return (
    <>
      <SystemPermissions />
      <Row name={t('chats.settings.agentPermissions')} text={t('chats.settings.agentPermissionsText')}>
        <Button small onClick={() => setConfirming(true)}>
          {t('chats.settings.reset')}
        </Button>
      </Row>
      <p role="status" className={css.remark}>
        {done && t('chats.settings.resetDone')}
      </p>
      {confirming && (
        <Confirmation
          title={t('chats.settings.resetTitle')}
          text={t('chats.settings.resetText')}
          action={t('chats.settings.resetAction')}
          onConfirm={reset}
          onClose={() => setConfirming(false)}
        />
      )}
    </>
  );
}
