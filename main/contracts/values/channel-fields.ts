import { fieldKit } from './field-kit.ts';
import type { Contract } from './record-reader.ts';
import { OPAQUE_ID_PATTERN } from './text-forms.ts';

/** The fields of the two contracts between window and runtime, which differ only in the class of their refusal. */
export function channelFields({ refusal }: Contract) {
  const kit = fieldKit((label) => refusal(`${label} is invalid`));
  const possiblyEmptyString = (value: unknown, label: string, maximum: number): string => {
    const text = kit.text(value, label, maximum, 0);
    if (text.includes('\0')) throw refusal(`${label} is invalid`);
    return text;
  };
  const parseId = (value: unknown, label: string): string => {
    const id = kit.text(possiblyEmptyString(value, label, 128), label, 128);
    if (!OPAQUE_ID_PATTERN.test(id)) throw refusal(`${label} must be an opaque identifier`);
    return id;
  };
  return { ...kit, possiblyEmptyString, parseId };
}
