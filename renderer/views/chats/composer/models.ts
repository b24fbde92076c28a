import { useEffect, useState } from 'react';
import type { HarnessModelOptions } from '../../../../main/contracts/harness/capabilities.ts';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import {
  hiddenFromModelPicker,
  type ChatModel,
} from '../../../../main/contracts/product-api/chat/catalogue.ts';
import type { ModelId } from '../../../../main/contracts/values/identifiers.ts';
import { useCellValue } from '../../../data/cell.ts';
import { useReading } from '../../../data/context.tsx';
import { useChats } from '../state/context.tsx';
import type { Prompt, ReadyPrompt } from '../state/prompts.ts';

export type ModelChoice = Pick<ReadyPrompt, 'selectedModelId' | 'modelVariant'>;

/** The models on offer, and the one that a draft goes to: its own while that is offered, else its chat's, else the default. */
export function useModelChoice(
  draft: Prompt,
  chatModelId: string | null = null,
): {
  readonly models: readonly ChatModel[];
  /** Null also while they are being read. */
  readonly choice: ModelChoice | null;
  readonly isReading: boolean;
} {
  const catalog = useReading('chat.catalog', {}).value;
  const models = catalog?.models.filter((model) => !hiddenFromModelPicker(model)) ?? [];
  const find = (id: string | null | undefined) => models.find((model) => model.id === id);
  const own = find(draft.selectedModelId);
  const model = own ?? find(chatModelId) ?? find(catalog?.defaultModelId) ?? models[0];
  return {
    models,
    isReading: catalog === undefined,
    choice: model
      ? { selectedModelId: model.id as ModelId, modelVariant: own ? draft.modelVariant : null }
      : null,
  };
}

/** A task's chat or a fork has no draft to name its model, and a chat on a plan can go on with no other kind. */
export function useLastModel({ id }: HarnessSession): string | null {
  return useCellValue(
    useChats().conversation(id).history,
    ({ messages }) => messages.findLast(({ role, modelId }) => role === 'user' && modelId)?.modelId ?? null,
  );
}

/** The levels of reasoning that a model has. */
export function useVariants(modelId: ModelId): readonly string[] {
  const { relay } = useChats();
  const [options, setOptions] = useState<readonly HarnessModelOptions[]>([]);
  useEffect(() => {
    void relay.call('capabilities.get', null).then((read) => {
      if (read.ok) setOptions(read.value.modelOptions ?? []);
    });
  }, [relay]);
  return options.find((option) => option.modelId === modelId)?.variants ?? [];
}
