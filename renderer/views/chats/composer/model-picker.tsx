/*
 * Offers the model of a chat and, where it applies, the reasoning level of that model. Both menus
 * hold no state: they show the given choice and report a complete new one through onChange, which
 * the caller has to store.
 */
import type { ChatModel } from '../../../../main/contracts/product-api/chat/catalogue.ts';
import type { ModelId } from '../../../../main/contracts/values/identifiers.ts';
import { useSettings } from '../../../app/settings.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { ProviderMark } from '../../../parts/marks.tsx';
import { Select } from '../../../parts/menu.tsx';
import { useVariants, type ModelChoice } from './models.ts';

/**
 * Stands for a null variant inside the menu and is turned back into null on change. It must differ
 * from each variant's name, because they share one list.
 */
const DEFAULT_LEVEL = ' ';

interface ModelPickerProps {
  readonly models: readonly ChatModel[];
  readonly choice: ModelChoice;
  readonly onChange: (choice: ModelChoice) => void;
}

export function ModelPicker({ models, choice, onChange }: ModelPickerProps) {
  const { t } = useTexts();
  const { settings } = useSettings();
  // Choosing another model resets the level to null, since the levels are looked up per model.
  return (
    <>
      <Select
        label={t('chats.composer.model')}
        look="quiet"
        value={choice.selectedModelId}
        options={models.map(({ id, label, providerKey }) => ({
          value: id as ModelId,
          label,
          icon: <ProviderMark provider={providerKey} />,
        }))}
        onChange={(selectedModelId) => onChange({ selectedModelId, modelVariant: null })}
      />
      {/* A level that was chosen stays in view, since it still counts. */}
      {(settings?.showReasoningLevel || choice.modelVariant !== null) && (
        <LevelPicker choice={choice} onChange={onChange} />
      )}
    </>
  );
}

function LevelPicker({ choice, onChange }: Omit<ModelPickerProps, 'models'>) {
  const { t } = useTexts();
  const variants = useVariants(choice.selectedModelId);
  // A level that is already set keeps the menu visible even when the model lists none, so the
  // member can return to the default.
  if (variants.length === 0 && choice.modelVariant === null) return null;
  return (
    <Select
      label={t('chats.composer.level')}
      look="quiet"
      value={choice.modelVariant ?? DEFAULT_LEVEL}
      options={[
        { value: DEFAULT_LEVEL, label: t('chats.composer.defaultLevel') },
        ...variants.map((value) => ({ value, label: value })),
      ]}
      onChange={(level) => onChange({ ...choice, modelVariant: level === DEFAULT_LEVEL ? null : level })}
    />
  );
}
