import { useEffect, useEffectEvent } from 'react';
import { Cell, useCell, useCellValue } from '../../../data/cell.ts';
import { useKept } from '../../../data/kept.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { useChats } from '../state/context.tsx';
import { withoutLostFiles, type ChatRecord, type ReadyPrompt } from '../state/prompts.ts';
import { useModelChoice } from './models.ts';

/** What the member sent before the models were known. */
interface EarlyMessage {
  readonly text: string;
  readonly chatModelId: string | null;
  readonly send: (prompt: ReadyPrompt) => void;
  /** Its box, which sends it otherwise, has left the screen. */
  readonly isAway?: boolean;
}

const useEarlyMessages = () =>
  useKept('early-messages', () => new Cell<ReadonlyMap<ChatRecord, EarlyMessage>>(new Map()));

type EarlyMessages = ReturnType<typeof useEarlyMessages>;

function put(messages: EarlyMessages, record: ChatRecord, message: EarlyMessage | null): void {
  const others = [...messages.get()].filter(([other]) => other !== record);
  messages.set(new Map(message ? [...others, [record, message]] : others));
}

/** The early message of a box: its text, and the way to set it or take it back. */
export function useEarlyMessage(record: ChatRecord) {
  const messages = useEarlyMessages();
  useEffect(() => {
    const move = (isAway: boolean) => {
      const message = messages.get().get(record);
      if (message) put(messages, record, { ...message, isAway });
    };
    move(false);
    return () => move(true);
  }, [messages, record]);
  const setEarly = (message: EarlyMessage | null) => put(messages, record, message);
  return [useCellValue(messages, (all) => all.get(record)?.text ?? null), setEarly] as const;
}

/** Sends them as soon as the models are known, whatever page the member has gone to. */
export function EarlyMessages() {
  const messages = useCell(useEarlyMessages());
  return [...messages].map(
    ([record, message], index) =>
      message.isAway && <AwayMessage key={index} record={record} message={message} />,
  );
}

function AwayMessage({ record, message }: { readonly record: ChatRecord; readonly message: EarlyMessage }) {
  const { t } = useTexts();
  const messages = useEarlyMessages();
  const draft = withoutLostFiles(useCell(record).draft, useChats().fileNames);
  const { choice, isReading } = useModelChoice(draft, message.chatModelId);
  const send = useEffectEvent(() => {
    // Without any model it stays in its box, and does not go out by itself much later.
    put(messages, record, null);
    if (!choice) return;
    message.send({ ...draft, ...choice, text: draft.text.trim() || t('chats.composer.filesOnly') });
  });
  useEffect(() => {
    if (!isReading) send();
  }, [isReading]);
  return null;
}
